/*
 * Builds one flat list of sample layers on a grid of ten columns, for tests and for comparing
 * renderings. A single counter numbers the cells: each layer takes the next one, so the order of
 * the calls decides where everything lands, and the counter's final value gives the sheet's
 * height. Vector layers refer to their geometry by position in the returned blobs, and brush
 * strokes refer to a brush layer by its id, so layers and blobs have to be used together. The
 * image paints carry only a hash and a size; the pixels have to come from whoever uses the sheet.
 */
import { BLEND_MODE_MENU } from '../../src/shared/design/blend-modes.ts'
import { multiply, rotation, translation } from '../../src/shared/geometry/matrix.ts'
import { encodeNetwork } from '../../src/shared/look/network.ts'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import { type Drawn, solidPaint } from './fixture.ts'

/**
 * The hash and size of the image that the sheet's image paints show. Tests that use the sheet can provide such an
 * image.
 */
export const SHEET_PICTURE = { hash: '5e'.repeat(20), width: 240, height: 160 }

/**
 * Creates layers with an example of every shape, stroke, paint, effect, blend mode and mask. They are used to check how
 * these look, and to compare export formats.
 */
export function createExampleSheet(): {
  layers: Drawn[]
  /**
   * Encoded vector networks. A layer's `vectorNetworkBlob` is an index into this array.
   */
  blobs: Uint8Array[]
  width: number
  height: number
} {
  // These arrays are shared by reference among many layers, so changing one in place would
  // recolour all the cells that use it.
  const blue = [solidPaint(0.2, 0.5, 1)],
    red = [solidPaint(1, 0.3, 0.3)],
    dark = [solidPaint(0.1, 0.1, 0.2)]
  // Ten cells to a row, 120 apart, after a margin of 20. Cell 23, for example, is in column 3 of
  // row 2, at x = 20 + 3 * 120 = 380 and y = 20 + 2 * 120 = 260. Samples are 90 wide by default,
  // which leaves 30 between neighbours.
  const cell = (i: number) => ({ x: 20 + (i % 10) * 120, y: 20 + Math.floor(i / 10) * 120 })
  const L: Drawn[] = []
  let i = 0
  // The name is evaluated before `i++`, so a layer's name and position use the same number. `o` is
  // spread last and overrides any default, including the blue fill: a sample without a fill has to
  // pass an empty `fillPaints`. Nested children don't pass through here, so they get neither a
  // cell nor a default size or paint, and their positions are relative to their parent.
  const add = (o: Drawn) => L.push({ name: `Cell ${i}`, ...cell(i++), w: 90, h: 90, fillPaints: blue, ...o })
  // The region's loop names segments 0 to 3, which close the shape. Segment 4, from a corner to
  // the centre, belongs to no region, so it adds an open line inside a filled shape.
  const heart = encodeNetwork({
    vertices: [
      { x: 0, y: 0, style: 0 },
      { x: 90, y: 0, style: 0 },
      { x: 90, y: 90, style: 0 },
      { x: 0, y: 90, style: 0 },
      { x: 45, y: 45, style: 0 },
    ],
    segments: [
      { a: 0, b: 1, ax: 20, ay: 30, bx: -20, by: 30, style: 0 },
      { a: 1, b: 2, ax: 0, ay: 0, bx: 0, by: 0, style: 0 },
      { a: 2, b: 3, ax: 0, ay: 0, bx: 0, by: 0, style: 0 },
      { a: 3, b: 0, ax: 0, ay: 0, bx: 0, by: 0, style: 0 },
      { a: 0, b: 4, ax: 0, ay: 0, bx: 0, by: 0, style: 0 },
    ],
    regions: [{ evenOdd: false, style: 0, loops: [[0, 1, 2, 3]] }],
  })
  // There are no regions, so this network encloses nothing to fill. With handles taken as offsets
  // from their vertices, the first arch has its control points at y = 45 - 60 = -15 and peaks at
  // (45 - 3 * 15 - 3 * 15 + 45) / 8 = 0. The second mirrors it down to 90, so the wave just fills
  // the height of its cell.
  const wave = encodeNetwork({
    vertices: [
      { x: 0, y: 45, style: 0 },
      { x: 45, y: 45, style: 0 },
      { x: 90, y: 45, style: 0 },
    ],
    segments: [
      { a: 0, b: 1, ax: 15, ay: -60, bx: -15, by: -60, style: 0 },
      { a: 1, b: 2, ax: 15, ay: 60, bx: -15, by: 60, style: 0 },
    ],
    regions: [],
  })
  // `b` is 0 for the heart and 1 for the wave, in the order of the returned `blobs`. The
  // normalized size equals the default size of a cell, so the network's coordinates are also the
  // layer's units.
  const V = (b: number): Drawn => ({
    type: 'VECTOR',
    vectorData: { vectorNetworkBlob: b, normalizedSize: { x: 90, y: 90 } },
  })
  add({})
  add({ cornerRadius: 20 })
  add({ cornerRadius: 30, cornerSmoothing: 1 })
  // The four radii all differ, so corners that got mixed up would show.
  add({
    rectangleCornerRadiiIndependent: true,
    rectangleTopLeftCornerRadius: 40,
    rectangleTopRightCornerRadius: 0,
    rectangleBottomRightCornerRadius: 20,
    rectangleBottomLeftCornerRadius: 10,
    invertedCornerMask: 1,
  })
  add({ type: 'ELLIPSE' })
  add({ type: 'ELLIPSE', arcData: { startingAngle: 0, endingAngle: 4, innerRadius: 0 } })
  // Angles are in radians, as the full turn of `Math.PI * 2` in the next sample shows. From -1 to
  // 3 is a sweep of 4, about 229 degrees, which starts at a negative angle.
  add({ type: 'ELLIPSE', arcData: { startingAngle: -1, endingAngle: 3, innerRadius: 0.6 }, cornerRadius: 6 })
  add({ type: 'ELLIPSE', arcData: { startingAngle: 0, endingAngle: Math.PI * 2, innerRadius: 0.5 } })
  add({ type: 'REGULAR_POLYGON', count: 3 })
  add({ type: 'REGULAR_POLYGON', count: 6, cornerRadius: 10 })
  add({ type: 'STAR', count: 5 })
  add({ type: 'STAR', count: 8, starInnerScale: 0.7, cornerRadius: 5 })
  add({ ...V(0), strokePaints: dark, strokeWeight: 3, strokeAlign: 'CENTER' })
  add({
    ...V(1),
    fillPaints: [],
    strokePaints: dark,
    strokeWeight: 6,
    strokeAlign: 'CENTER',
    strokeCap: 'ROUND',
  })
  add({ type: 'LINE', h: 0, fillPaints: [], strokePaints: dark, strokeWeight: 4, strokeCap: 'ARROW' })
  // At half opacity, caps painted separately over the line would show as darker spots.
  add({
    ...V(1),
    fillPaints: [],
    strokeWeight: 5,
    strokeCap: 'TRIANGLE',
    strokePaints: [solidPaint(0, 0, 0, 0.5)],
  })
  for (const al of ['INSIDE', 'CENTER', 'OUTSIDE'] as const)
    add({ cornerRadius: 15, strokePaints: red, strokeWeight: 8, strokeAlign: al })
  add({ type: 'STAR', strokePaints: red, strokeWeight: 5, strokeAlign: 'INSIDE' })
  add({
    type: 'STAR',
    strokePaints: red,
    strokeWeight: 5,
    strokeAlign: 'OUTSIDE',
    fillPaints: [solidPaint(0, 0, 1, 0.5)],
  })
  // Each side has its own width and the left one has none, so the stroke has to change width
  // around the rounded corners. The bottom width equals the corner radius of 20, which leaves no
  // rounding on the inner edge there.
  add({
    borderStrokeWeightsIndependent: true,
    borderTopWeight: 2,
    borderRightWeight: 10,
    borderBottomWeight: 20,
    borderLeftWeight: 0,
    strokePaints: red,
    cornerRadius: 20,
  })
  add({ strokePaints: red, dashPattern: [10, 5], strokeWeight: 4, cornerRadius: 20 })
  // Dashes of length 0 consist of their round caps alone: dots as wide as the stroke, 6, repeated
  // every 12.
  add({
    type: 'ELLIPSE',
    strokePaints: red,
    strokeWeight: 6,
    dashPattern: [0, 12],
    strokeCap: 'ROUND',
    strokeAlign: 'CENTER',
  })
  // The last stop is fully transparent, so gradients made from these stops also show how colour
  // and opacity fade together.
  const stops = [
    { color: { r: 1, g: 0, b: 0, a: 1 }, position: 0 },
    { color: { r: 1, g: 1, b: 0, a: 1 }, position: 0.5 },
    { color: { r: 0, g: 0, b: 1, a: 0 }, position: 1 },
  ]
  for (const t of ['LINEAR', 'RADIAL', 'ANGULAR', 'DIAMOND'] as const)
    add({ fillPaints: [{ type: `GRADIENT_${t}`, stops }] })
  // The matrix takes (x, y) to (y, 1 - x). That is a quarter turn which maps the unit square onto
  // itself.
  add({
    fillPaints: [
      { type: 'GRADIENT_LINEAR', stops, transform: { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 } },
    ],
  })
  add({ fillPaints: [{ type: 'NOISE', color: { r: 0, g: 0, b: 0, a: 1 }, noiseSize: { x: 2, y: 2 } }] })
  add({ fillPaints: [{ type: 'CUSTOM', customEffectId: { assetRef: { key: 'mesh' } } }] })
  add({ fillPaints: [{ type: 'CUSTOM', customEffectId: { assetRef: { key: 'waves' } } }] })
  // The base for later shadow samples. They spread it into a new object to change the type or the
  // spread, so it has to stay unchanged itself.
  const ds: Effect = {
    type: 'DROP_SHADOW',
    color: { r: 0, g: 0, b: 0, a: 0.5 },
    offset: { x: 4, y: 6 },
    radius: 10,
    spread: 0,
  }
  add({ effects: [ds], cornerRadius: 10 })
  // The fill is translucent and `showShadowBehindNode` is not set, so a shadow that wasn't cut out
  // behind the layer would shine through.
  add({ effects: [{ ...ds, spread: 8 }], fillPaints: [solidPaint(1, 1, 0, 0.4)] })
  add({ effects: [{ ...ds, type: 'INNER_SHADOW' }], type: 'ELLIPSE' })
  add({ effects: [{ ...ds, type: 'INNER_SHADOW' }], type: 'STAR' })
  add({ effects: [ds], fillPaints: [], strokePaints: red, strokeWeight: 4 })
  add({ effects: [{ type: 'FOREGROUND_BLUR', radius: 10 }] })
  // Without offsets, `blurFilter` runs the blur from the top middle of the box to the bottom
  // middle.
  add({ effects: [{ type: 'FOREGROUND_BLUR', radius: 24, startRadius: 0, blurOpType: 'PROGRESSIVE' }] })
  add({
    effects: [
      {
        type: 'NOISE',
        noiseSize: { x: 1, y: 1 },
        color: { r: 0, g: 0, b: 0, a: 1 },
        noiseType: 'MULTITONE',
        opacity: 0.6,
      },
    ],
  })
  // `noiseDisplacementFilter` doubles the radius, so the displacement scale is 24. There is no
  // seed, which counts as 0.
  add({ effects: [{ type: 'GRAIN', radius: 12, noiseSize: { x: 3, y: 3 } }] })
  add({
    effects: [{ type: 'CUSTOM', customEffectId: { assetRef: { key: 'halftone' } } }],
    fillPaints: [{ type: 'GRADIENT_LINEAR', stops }],
  })
  add({ effects: [{ type: 'CUSTOM', customEffectId: { assetRef: { key: 'pixels' } } }], type: 'ELLIPSE' })
  // The child reaches from 50 to 130 in a frame of 90, so it shows whether the frame clips it
  // along its rounded corner.
  add({
    type: 'FRAME',
    fillPaints: [solidPaint(0.9, 0.9, 0.9)],
    cornerRadius: 20,
    children: [{ x: 50, y: 50, w: 80, h: 80, fillPaints: red }],
  })
  // The children overlap between 30 and 60. If the opacity applied to each child instead of the
  // group, red would show through blue there.
  add({
    type: 'FRAME',
    frameMaskDisabled: true,
    resizeToFit: true,
    opacity: 0.5,
    children: [
      { w: 60, h: 60, fillPaints: red },
      { x: 30, y: 30, w: 60, h: 60, fillPaints: blue },
    ],
  })
  for (const op of ['UNION', 'SUBTRACT', 'INTERSECT', 'XOR'] as const)
    add({
      type: 'BOOLEAN_OPERATION',
      booleanOperation: op,
      children: [
        { w: 60, h: 60 },
        { type: 'ELLIPSE', x: 30, y: 30, w: 60, h: 60 },
      ],
    })
  add({
    type: 'FRAME',
    resizeToFit: true,
    children: [
      { type: 'STAR', w: 90, h: 90, mask: true, fillPaints: [solidPaint(0, 0, 0, 1)] },
      { w: 90, h: 90, fillPaints: [{ type: 'GRADIENT_LINEAR', stops }] },
    ],
  })
  // The mask has no paint at all, so only its geometry can reveal the layer above it.
  add({
    type: 'FRAME',
    resizeToFit: true,
    children: [
      { type: 'ELLIPSE', w: 90, h: 90, mask: true, maskType: 'OUTLINE', fillPaints: [] },
      { w: 90, h: 90, fillPaints: red },
    ],
  })
  // Both stops are opaque, so a mask by opacity would hide nothing. Only the change from black to
  // white makes the red fade.
  add({
    type: 'FRAME',
    resizeToFit: true,
    children: [
      {
        w: 90,
        h: 90,
        mask: true,
        maskType: 'LUMINANCE',
        fillPaints: [
          {
            type: 'GRADIENT_LINEAR',
            stops: [
              { color: { r: 0, g: 0, b: 0, a: 1 }, position: 0 },
              { color: { r: 1, g: 1, b: 1, a: 1 }, position: 1 },
            ],
          },
        ],
      },
      { w: 90, h: 90, fillPaints: red },
    ],
  })
  // The pane spans y = 10 to 80 and so crosses the gradient's lower edge at 45, where a blur is
  // easy to see. Its own fill is faint enough not to cover it.
  add({
    type: 'FRAME',
    children: [
      { w: 90, h: 45, fillPaints: [{ type: 'GRADIENT_ANGULAR', stops }] },
      {
        x: 10,
        y: 10,
        w: 70,
        h: 70,
        cornerRadius: 16,
        fillPaints: [solidPaint(1, 1, 1, 0.2)],
        effects: [{ type: 'BACKGROUND_BLUR', radius: 12 }],
      },
    ],
  })
  // With a `bevelSize` of 1, `upgradeGlassEffect` returns this effect as it is and doesn't swap
  // its radii.
  add({
    type: 'FRAME',
    children: [
      { w: 90, h: 90, fillPaints: [{ type: 'CUSTOM', customEffectId: { assetRef: { key: 'dots' } } }] },
      {
        x: 10,
        y: 10,
        w: 70,
        h: 70,
        cornerRadius: 30,
        fillPaints: [],
        effects: [
          {
            type: 'GLASS',
            radius: 2,
            refractionIntensity: 0.8,
            refractionRadius: 20,
            chromaticAberration: 0.5,
            specularAngle: -45,
            specularIntensity: 0.8,
            bevelSize: 1,
          },
        ],
      },
    ],
  })
  add({
    type: 'TEXT',
    textData: { characters: 'Hello world Ångström' },
    fontSize: 18,
    fillPaints: dark,
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
  })
  add({
    type: 'TEXT',
    textData: { characters: 'Ag' },
    fontSize: 60,
    fillPaints: [{ type: 'GRADIENT_LINEAR', stops }],
    strokePaints: dark,
    strokeWeight: 2,
    strokeAlign: 'OUTSIDE',
    effects: [ds],
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
  })
  add({
    type: 'TRANSFORM',
    transformModifiers: [{ type: 'REPEAT', count: 6, repeatType: 'RADIAL', offset: { x: 20, y: 0 } }],
    children: [{ x: 35, w: 20, h: 20, fillPaints: red }],
  })
  add({
    ...V(1),
    fillPaints: [],
    strokePaints: dark,
    strokeWeight: 16,
    variableWidthPoints: [
      { position: 0, ascent: 0, descent: 0 },
      { position: 0.5, ascent: 0.5, descent: 0.5 },
      { position: 1, ascent: 0, descent: 0 },
    ],
  })
  add({
    ...V(1),
    fillPaints: [],
    strokePaints: dark,
    strokeWeight: 3,
    dynamicStrokeSettings: { frequency: 10, wiggle: 6, smoothen: 1 },
  })
  add({
    fillPaints: [
      {
        type: 'PATTERN',
        sourceNodeId: { sessionID: 1, localID: 10 },
        scale: 0.2,
        patternSpacing: { x: 0.2, y: 0.2 },
        patternTileType: 'HORIZONTAL_HEXAGONAL',
      },
    ],
  })
  // `a: 1` has to follow the spread, or the last stop would keep its opacity of 0.
  const opaqueStops = stops.map(({ color, position }) => ({ color: { ...color, a: 1 }, position }))
  // A function, since it has to read `i` for the cell about to be filled. Arguments are evaluated
  // before `add` runs, so `i` isn't incremented yet. The offsets 5 and 20 centre a box of 80 by 50
  // in a cell of 90, and 40 and 25 are half its sides.
  const turned = () => {
    const { x, y } = cell(i)
    return { w: 80, h: 50, transform: multiply(translation(x + 5, y + 20), rotation(0.5, 40, 25)) }
  }
  for (const type of ['GRADIENT_LINEAR', 'GRADIENT_ANGULAR'] as const) {
    add({ ...turned(), fillPaints: [{ type, stops }] })
    add({
      type: 'ELLIPSE',
      strokePaints: [{ type, stops }],
      strokeWeight: 10,
      strokeAlign: 'OUTSIDE',
      fillPaints: [],
    })
  }
  add({ type: 'STAR', fillPaints: [{ type: 'GRADIENT_DIAMOND', stops }] })
  add({ fillPaints: [{ type: 'GRADIENT_RADIAL', stops: opaqueStops, interpolationColorSpace: 'OKLCH' }] })
  // A layer without height gives the gradient a box with no area to be mapped to.
  add({ type: 'LINE', h: 0, strokePaints: [{ type: 'GRADIENT_LINEAR', stops }], strokeWeight: 12 })
  add({ type: 'ELLIPSE', h: 30, strokePaints: red, strokeWeight: 10 })
  add({ cornerRadius: 20, strokePaints: [solidPaint(1, 0, 0, 0.5)], strokeWeight: 12 })
  // With inner points at a quarter of the outer radius, the tips are so sharp that a full miter is
  // about 5.5 times the stroke width. That exceeds the limit of 4 which `drawLine` falls back to,
  // but not the 20 set in the next sample, so the limit decides whether the tips stay pointed.
  const pointed: Drawn = {
    type: 'STAR',
    starInnerScale: 0.25,
    w: 70,
    h: 70,
    strokePaints: dark,
    strokeWeight: 6,
  }
  add({ ...pointed, strokeAlign: 'CENTER', miterLimit: 20 })
  add({ ...pointed, strokeAlign: 'CENTER', strokeJoin: 'ROUND' })
  const bare: Drawn = { ...V(1), fillPaints: [], strokePaints: dark, strokeWeight: 5 }
  for (const strokeCap of ['SQUARE', 'CIRCLE', 'DIAMOND', 'BAR'] as const) add({ ...bare, strokeCap })
  add({ ...bare, pathTrim: { value: { x: 0.2, y: 0.7 } } })
  // The brush layer and both strokes below must use the same id, since that is all that links
  // them.
  const strokeBrush = { sessionID: 1, localID: 9 }
  // `type` comes after the spread, to replace the type that `V` sets. The brush takes up a cell of
  // its own.
  add({ ...V(0), type: 'BRUSH', guid: strokeBrush })
  add({ ...bare, strokeBrush, strokeWeight: 12 })
  add({ ...bare, strokeBrush, strokeWeight: 12, scatterStrokeSettings: { gap: 1.5, angularJitter: 90 } })
  add({ type: 'STAR', effects: [{ ...ds, spread: 10 }] })
  add({
    type: 'TEXT',
    textData: { characters: 'Misty' },
    fontSize: 30,
    textDecoration: 'UNDERLINE',
    effects: [{ type: 'FOREGROUND_BLUR', radius: 2 }],
  })
  // Twenty bytes of 0x5e are the binary form of the hexadecimal hash in `SHEET_PICTURE`. Both have
  // to change together, or a picture provided under that hash wouldn't be found.
  const picture: Paint = {
    type: 'IMAGE',
    image: { hash: new Uint8Array(20).fill(0x5e) },
    originalImageWidth: SHEET_PICTURE.width,
    originalImageHeight: SHEET_PICTURE.height,
  }
  add({ type: 'ELLIPSE', fillPaints: [{ ...picture, imageScaleMode: 'FILL' }] })
  // Turned by 90 degrees, the picture is 160 by 240. Fitted into 90 by 90, it is scaled by 0.375
  // to 60 by 90, so strips remain at the sides.
  add({ fillPaints: [{ ...picture, imageScaleMode: 'FIT', rotation: 90 }] })
  add({ fillPaints: [{ ...picture, imageScaleMode: 'TILE', scale: 0.25 }] })
  add({ fillPaints: [{ ...picture, imageScaleMode: 'FILL', paintFilter: { exposure: 0.4, vibrance: -1 } }] })
  // Opaque, so that blending has a colour to mix with at every point.
  const ground: Paint = { type: 'GRADIENT_LINEAR', stops: opaqueStops }
  add({ fillPaints: [ground, { type: 'GRADIENT_ANGULAR', stops, blendMode: 'DIFFERENCE' }] })
  for (const blendMode of BLEND_MODE_MENU) {
    // A dash in the menu is no blend mode. The number of cells used here follows the menu, so a
    // new mode there moves all later samples.
    if (blendMode === '-' || blendMode === 'NORMAL') continue
    const disc: Drawn = {
      type: 'ELLIPSE',
      x: 5,
      y: 5,
      w: 80,
      h: 80,
      blendMode,
      fillPaints: [solidPaint(0.3, 0.7, 0.6)],
    }
    add({ type: 'FRAME', fillPaints: [ground], children: [disc] })
  }
  add({
    type: 'FRAME',
    frameMaskDisabled: true,
    resizeToFit: true,
    effects: [{ ...ds, type: 'INNER_SHADOW' }],
    children: [
      { type: 'ELLIPSE', w: 60, h: 60, fillPaints: red },
      { x: 30, y: 30, w: 60, h: 60, fillPaints: blue },
    ],
  })
  add({
    type: 'REGULAR_POLYGON',
    count: 5,
    strokePaints: [{ ...picture, imageScaleMode: 'FILL' }],
    strokeWeight: 12,
    strokeAlign: 'CENTER',
  })
  add({
    type: 'TEXT',
    textData: { characters: 'AN' },
    fontSize: 56,
    strokePaints: red,
    strokeWeight: 10,
    strokeAlign: 'OUTSIDE',
  })
  // the group's shadow keeps the ellipse from blending with the frame
  add({
    type: 'FRAME',
    fillPaints: [solidPaint(1, 0.9, 0.3)],
    children: [
      {
        type: 'FRAME',
        frameMaskDisabled: true,
        resizeToFit: true,
        effects: [ds],
        children: [{ type: 'ELLIPSE', w: 70, h: 70, blendMode: 'MULTIPLY', fillPaints: blue }],
      },
    ],
  })

  // `i` is now the number of cells used, and a row that has been started counts in full: 81 to 90
  // cells make 9 rows and a height of 1100. The width is the same sum for ten columns, 10 * 120 +
  // 20, and has to be adapted by hand if `cell` changes. The blobs must stay in this order, as `V`
  // refers to them by index.
  return { layers: L, blobs: [heart, wave], width: 1220, height: Math.ceil(i / 10) * 120 + 20 }
}
