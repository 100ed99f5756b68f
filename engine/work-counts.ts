/** Counts the work of layout and text since the module was loaded. `stats()` returns these numbers. */
export const workCounts = {
  /** Number of layer trees that were laid out; `laidLayers` counts the layers in them. */
  layouts: 0,
  laidLayers: 0,
  /**
   * Number of times that the glyphs of a text layer were collected, whether they were shaped for it or already cached.
   */
  shapedTexts: 0,
  /**
   * Number of runs of text that were shaped for text layers. Labels drawn over the canvas, such as frame names, don't
   * count.
   */
  textShapings: 0,
  /**
   * Number of times that the glyphs of a text layer were positioned in its box. Only drawing, exporting and editing a
   * text need that.
   */
  placedTexts: 0,
  /**
   * Number of text layers whose glyph outlines were stored in a copy of the document, for devices that lack the font.
   */
  outlinedTexts: 0,
}
