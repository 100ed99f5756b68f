/** The work of layout and text since the module was loaded; `stats()` tells it. */
export const counts = {
  /** Trees that were laid out, and the layers in them. */
  layouts: 0,
  laidLayers: 0,
  /** Texts whose glyphs were gathered, whether shaped for them or known. */
  shapedTexts: 0,
  /** Stretches shaped for texts; titles and badges on the canvas aren't among them. */
  textShapings: 0,
  /** Texts whose glyphs were given their places in a box: only who draws, exports or edits one needs that. */
  placedTexts: 0,
  /** Texts whose letters were outlined for copies of their documents. */
  outlinedTexts: 0,
}
