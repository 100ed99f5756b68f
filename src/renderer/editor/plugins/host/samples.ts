/**
 * Provides sample property values and the source of a check that compares a node with them. `READ`
 * is text that runs as plugin code, so it needs a `VALUES` in its own scope. It skips names the
 * node doesn't have, rounds numbers to four decimals, so that 29.99999 passes for 30, and compares
 * the JSON of both sides. The order of keys in these objects therefore matters as much as their
 * values. Several entries share the constants, so changing one affects each property that uses it.
 */
const COLOR = { r: 0.25, g: 0.5, b: 0.75 }
/**
 * Hidden, half opaque and multiplied, so a conversion that drops one of these settings and falls
 * back to a visible, opaque, normal paint shows up as a difference.
 */
const SOLID = {
  type: 'SOLID',
  visible: false,
  opacity: 0.5,
  blendMode: 'MULTIPLY',
  color: COLOR,
  boundVariables: {},
}
/**
 * The transform is a quarter turn that maps (x, y) to (y, 1 - x), so mixed up rows or columns
 * would show. Each stop uses its position as alpha: the first is transparent, the second opaque.
 */
const GRADIENT = {
  type: 'GRADIENT_RADIAL',
  visible: true,
  opacity: 1,
  blendMode: 'NORMAL',
  gradientTransform: [
    [0, 1, 0],
    [-1, 0, 1],
  ],
  gradientStops: [0, 1].map((position) => ({
    position,
    color: { ...COLOR, a: position },
    boundVariables: {},
  })),
}
/**
 * The hash has the form of 40 hexadecimal digits. One filter is positive and the other negative,
 * so a lost sign is noticed.
 */
const IMAGE = {
  type: 'IMAGE',
  visible: true,
  opacity: 1,
  blendMode: 'NORMAL',
  scaleMode: 'TILE',
  imageHash: 'ab'.repeat(20),
  scalingFactor: 0.5,
  filters: { exposure: 0.25, saturation: -0.5 },
}
/**
 * The offset differs between x and y, so that swapped axes are noticed.
 */
const SHADOW = {
  type: 'DROP_SHADOW',
  visible: true,
  color: { ...COLOR, a: 0.5 },
  offset: { x: 1, y: 2 },
  radius: 8,
  spread: 0,
  blendMode: 'SCREEN',
  boundVariables: {},
  showShadowBehindNode: true,
}

/**
 * Test values for the properties of nodes. They all differ from the default values, and are listed in the order in
 * which they have to be written.
 */
export const VALUES: Record<string, unknown> = {
  name: 'Çizim 1',
  visible: false,
  locked: true,
  x: 12.5,
  y: -40,
  rotation: 30,
  fills: [SOLID, GRADIENT, IMAGE],
  strokes: [GRADIENT],
  opacity: 0.25,
  blendMode: 'OVERLAY',
  isMask: true,
  maskType: 'LUMINANCE',
  effects: [SHADOW, { type: 'LAYER_BLUR', visible: true, blurType: 'NORMAL', radius: 4, boundVariables: {} }],
  strokeWeight: 3,
  strokeAlign: 'OUTSIDE',
  strokeJoin: 'BEVEL',
  strokeMiterLimit: 8,
  dashPattern: [4, 2],
  constraints: { horizontal: 'STRETCH', vertical: 'SCALE' },
  cornerRadius: 6,
  cornerSmoothing: 0.5,
  pointCount: 7,
  innerRadius: 0.5,
  clipsContent: false,
  layoutGrids: [
    { pattern: 'GRID', visible: true, color: { ...COLOR, a: 0.5 }, boundVariables: {}, sectionSize: 8 },
  ],
  layoutMode: 'HORIZONTAL',
  layoutWrap: 'WRAP',
  primaryAxisAlignItems: 'CENTER',
  counterAxisAlignItems: 'MAX',
  counterAxisAlignContent: 'SPACE_BETWEEN',
  itemSpacing: 10,
  counterAxisSpacing: 4,
  itemReverseZIndex: true,
  strokesIncludedInLayout: true,
  paddingLeft: 1,
  paddingRight: 2,
  verticalPadding: 5,
  minWidth: 20,
  maxHeight: 400,
  characters: 'Merhaba dünya',
  fontName: { family: 'Inter', style: 'Bold' },
  fontSize: 24,
  lineHeight: { unit: 'PERCENT', value: 150 },
  letterSpacing: { unit: 'PIXELS', value: 1 },
  textCase: 'UPPER',
  textDecoration: 'UNDERLINE',
  textDecorationStyle: 'WAVY',
  textDecorationOffset: { unit: 'PIXELS', value: 2 },
  textDecorationColor: { value: SOLID },
  textDecorationSkipInk: true,
  textWrapStyle: 'BALANCE',
  hyperlink: { type: 'URL', value: 'https://example.com/' },
  textAutoResize: 'HEIGHT',
  textAlignHorizontal: 'RIGHT',
  textAlignVertical: 'BOTTOM',
  paragraphIndent: 3,
  paragraphSpacing: 4,
  maxLines: 2,
  textTruncation: 'ENDING',
  description: 'For lists',
  annotations: [{ label: 'Note', labelMarkdown: 'Note', properties: [{ type: 'WIDTH' }] }],
  backgrounds: [
    { type: 'SOLID', visible: true, opacity: 1, blendMode: 'NORMAL', color: COLOR, boundVariables: {} },
  ],
}

/** Plugin code for tests that lists the properties in which a node differs from `VALUES`. */
export const READ = `
const round = (value) => typeof value === 'number' ? Math.round(value * 1e4) / 1e4
  : Array.isArray(value) ? value.map(round)
  : value && typeof value === 'object' ? Object.fromEntries(Object.entries(value).map(([key, each]) => [key, round(each)]))
  : value
const differences = (node) => Object.entries(VALUES)
  .filter(([name]) => name in node)
  .filter(([name, value]) => JSON.stringify(round(node[name])) !== JSON.stringify(round(value)))
  .map(([name]) => node.type + '.' + name + ' is ' + JSON.stringify(round(node[name])))`
