/** Test layers of every kind that code is generated for, and a document that contains them. */
import type { CanvasKit } from 'canvaskit-wasm'
import { EngineInstance } from '../engine/instance.ts'
import { createTestRecords, type Drawn, solidPaint } from '../engine/look/fixture.ts'
import { hooks } from '../engine/parts.ts'
import { ViewerDoc, type ViewerEngine } from '../src/renderer/editor/inspect/viewer-doc.ts'
import { rotation } from '../src/shared/geometry/matrix.ts'
import type { Paint } from '../src/shared/schema/index.ts'

/**
 * The hash is 40 hex digits, which picture() decodes to 20 bytes. At 80 by 60 the picture is wider
 * than it is high, so filling the usual 90 by 90 layer and fitting whole inside it give different
 * results.
 */
export const PHOTO = { hash: 'ab'.repeat(20), width: 80, height: 60 }

/**
 * Alpha defaults to 1, so only the colours that should be see-through have to pass a fourth
 * number.
 */
const color = (r: number, g: number, b: number, a = 1) => ({ r, g, b, a })
/**
 * Many layers below refer to this same array rather than to a copy, and ink is shared in the same
 * way. Changing a paint in place would therefore change every layer that uses it; build a new list
 * for a layer that needs a variation.
 */
const blue = [solidPaint(0.2, 0.5, 1)]
export const ink = [solidPaint(0.1, 0.1, 0.2)]
/**
 * Red, yellow and blue are not symmetrical about the middle, so a gradient that runs backwards or
 * is mirrored looks different from the right one. All paints made by gradient() share this array.
 */
const stops = [
  { color: color(1, 0, 0), position: 0 },
  { color: color(1, 1, 0), position: 0.5 },
  { color: color(0, 0, 1), position: 1 },
]
/**
 * Without a second argument the transform is the identity matrix. Opacity, blend mode and
 * visibility are not set here; a layer that needs them spreads the result into a new object, as
 * 'gradient that screens' does.
 */
const gradient = (
  type: Paint['type'],
  transform = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
): Paint => ({
  type,
  stops,
  transform,
})
/**
 * Turns, shrinks and moves at once, with a little skew: the columns (0.6, -0.5) and (0.5, 0.7)
 * have a dot product of -0.05, so they are not quite perpendicular. Code that handles only plain
 * rotation or scaling gives a visibly different gradient.
 */
const slanted = { m00: 0.6, m01: 0.5, m02: -0.1, m10: -0.5, m11: 0.7, m12: 0.4 }
/**
 * The paint holds the hash as bytes, not as the hex string in PHOTO, and each call decodes its own
 * array. The extra fields come last, so they add what a mode needs: a scale for the tiled picture,
 * a transform for the cropped one.
 */
const picture = (imageScaleMode: Paint['imageScaleMode'], more: Partial<Paint> = {}): Paint => ({
  type: 'IMAGE',
  image: { hash: Uint8Array.from(Buffer.from(PHOTO.hash, 'hex')) },
  originalImageWidth: PHOTO.width,
  originalImageHeight: PHOTO.height,
  imageScaleMode,
  ...more,
})
/**
 * The spread is shallow: an override replaces a whole field. shadow({ spread: 4 }) keeps the
 * offset of 3 and 5, but a caller that passes an offset must give both x and y. Passing a type
 * turns the drop shadow into an inner one.
 */
const shadow = (more = {}) => ({
  type: 'DROP_SHADOW' as const,
  offset: { x: 3, y: 5 },
  radius: 8,
  color: color(0, 0, 0, 0.5),
  visible: true,
  ...more,
})
/**
 * The default 'HEIGHT' keeps the width and lets the height follow the lines. No size is set here:
 * a layer directly in LAYERS gets one from its cell, and a nested one can pass w and h. An
 * override of textData replaces the characters too, because the spread is shallow.
 */
export const createTextLayer = (characters: string, overrides: Drawn = {}): Drawn => ({
  type: 'TEXT',
  textData: { characters },
  fontName: { family: 'Inter', style: 'Regular', postscript: '' },
  fontSize: 14,
  fillPaints: ink,
  textAutoResize: 'HEIGHT',
  ...overrides,
})
/**
 * The fill is blue unless overridden, so a frame that should show only its children has to pass an
 * empty fillPaints. Children are listed from back to front, which decides what covers what where
 * they overlap.
 */
export const createFrame = (children: Drawn[], overrides: Drawn = {}): Drawn => ({
  type: 'FRAME',
  fillPaints: blue,
  children,
  ...overrides,
})
/**
 * As the sizing of an axis, this makes a frame take its size from its children along that axis.
 * The primary and the counter axis are set separately, so a frame that hugs in both directions
 * needs it twice.
 */
export const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
/**
 * Left and top padding have the fields without a side in their names, while right and bottom have
 * their own, so all four are needed for an even 8. A frame 90 wide then has 74 inside. In
 * 'wrapped', two rectangles of 30 with a gap of 6 take 66, and a third would need 102, so it moves
 * to the next line.
 */
export const createAutoLayoutFrame = (
  stackMode: 'HORIZONTAL' | 'VERTICAL',
  children: Drawn[],
  overrides: Drawn = {},
): Drawn =>
  createFrame(children, {
    stackMode,
    stackSpacing: 6,
    stackHorizontalPadding: 8,
    stackVerticalPadding: 8,
    stackPaddingRight: 8,
    stackPaddingBottom: 8,
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'FIXED',
    ...overrides,
  })
/**
 * The fill differs from the blue that createFrame uses, so children stand out from their parent.
 * Position is left out; a child that is not placed by a layout passes x and y or a transform.
 */
export const createRectangle = (w: number, h: number, overrides: Drawn = {}): Drawn => ({
  w,
  h,
  fillPaints: [solidPaint(1, 0.6, 0.2)],
  ...overrides,
})

/**
 * The result depends only on the number, so calling this again with the same number gives an equal
 * id. That is how sizes and cells refer to a track without holding the object. Positions are
 * single characters that rise with the number: 1 gives ')', 2 gives '*' and 11 gives '3', so
 * sorting by position keeps the tracks in order.
 */
const track = (localID: number) => ({
  id: { sessionID: 9, localID },
  position: String.fromCharCode(40 + localID),
})
/**
 * A FIXED value is a length and a FLEX value is a share of what is left. In 'grid', 90 minus the
 * fixed 20 and two gaps of 4 leaves 62, which the shares 1 and 2 divide into about 20.7 and 41.3.
 */
type Sizing = [type: 'FIXED' | 'FLEX', value: number]
/**
 * The order of the tracks and their sizes are two separate lists joined by id, so both must count
 * from the same first number. With first = 11 and two sizings, both lists hold the ids 11 and 12.
 * Minimum and maximum are equal, so a track has one sizing and not a range.
 */
const tracks = (first: number, sizings: Sizing[]) => ({
  list: { entries: sizings.map((_, i) => track(first + i)) },
  sizes: {
    entries: sizings.map(([type, value], i) => ({
      id: track(first + i).id,
      trackSize: { minSizing: { type, value }, maxSizing: { type, value } },
    })),
  },
})
/** Returns a frame with a grid layout: the given columns and two rows. */
function createGridFrame(columns: Sizing[], children: Drawn[], overrides: Drawn = {}): Drawn {
  // Columns are numbered from 1 and rows from 11. The ranges must not meet, as all ids have the
  // same session, so there is room for ten columns.
  const across = tracks(1, columns)
  // In a frame 90 high without padding, the fixed row takes 30 and the gap 6, which leaves 54 for
  // the flexible row. The start at 11 must agree with the 10 that cell() adds to its row.
  const down = tracks(11, [
    ['FIXED', 30],
    ['FLEX', 1],
  ])
  // No padding is set, so a grid that needs it passes all four fields, as 'grid, spanned' does.
  return createFrame(children, {
    stackMode: 'GRID',
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'FIXED',
    gridColumns: across.list,
    gridColumnSizes: across.sizes,
    gridRows: down.list,
    gridRowSizes: down.sizes,
    gridColumnGap: 4,
    gridRowGap: 6,
    ...overrides,
  })
}
/**
 * Columns and rows count from 1, and the anchors are ids, not indexes: cell(3, 2) points to column
 * track 3 and row track 12. Both must exist in the grid that the cell is put in.
 */
const cell = (column: number, row: number, more: Drawn = {}): Drawn =>
  createRectangle(16, 12, { gridColumnAnchor: track(column).id, gridRowAnchor: track(10 + row).id, ...more })
/**
 * Grows along the main axis and stretches across it. 'limited inside' spreads this and then sets
 * the growth back to 0, to keep only the stretching.
 */
const fills: Drawn = { stackChildPrimaryGrow: 1, stackChildAlignSelf: 'STRETCH' }

/** Returns a text layer in which some parts have their own style. */
function createMixedTextLayer(parts: [words: string, style?: Drawn][], overrides: Drawn = {}): Drawn {
  // The set compares objects by identity, so parts that share a constant such as strong share one
  // style, while two equal literals would become two. Parts without a style add nothing to the
  // list.
  const styles = [...new Set(parts.flatMap(([, style]) => style ?? []))]
  // Gives each character the number of its style, counted from 1, with 0 for the layer's own
  // style. 'mixed words' starts with five zeros for 'From ', three ones for '240', ten zeros for '
  // a night, ' and nine twos for 'breakfast'. Array.from counts code points, which equals the
  // string's length for the plain ASCII words used here.
  const ids = parts.flatMap(([words, style]) =>
    Array.from(words, () => (style ? styles.indexOf(style) + 1 : 0)),
  )
  // The empty string is only a placeholder, since the textData below replaces the one that
  // createTextLayer builds. Each styleID must be the index plus 1, to match the numbers in
  // characterStyleIDs; it is written after the spread so that a style can't override it.
  return createTextLayer('', {
    textData: {
      characters: parts.map(([words]) => words).join(''),
      characterStyleIDs: ids,
      styleOverrideTable: styles.map((style, i) => ({ ...(style as object), styleID: i + 1 })),
    },
    ...overrides,
  })
}
/**
 * Changes only the font, so size and colour still come from the layer.
 */
const strong: Drawn = { fontName: { family: 'Inter', style: 'Bold', postscript: '' } }
/**
 * The size of 20 against the layer's 14 puts two text sizes on one line, which tests line height
 * and baseline as well as colour.
 */
const orange: Drawn = { fillPaints: [solidPaint(0.9, 0.4, 0)], fontSize: 20 }
/**
 * The address is part of the style, so only the characters with this style are linked and not the
 * whole layer.
 */
const link: Drawn = {
  fillPaints: blue,
  textDecoration: 'UNDERLINE',
  hyperlink: { url: 'https://example.com/' },
}
/** Returns the text layer with its paragraphs as list items, each with an indentation level. */
const withListItems = (
  layer: Drawn,
  lineType: 'ORDERED_LIST' | 'UNORDERED_LIST',
  levels: number[],
): Drawn => ({
  ...layer,
  textData: {
    ...layer.textData,
    lines: levels.map((indentationLevel) => ({ lineType, indentationLevel })),
  },
})

/**
 * The box keeps its height whatever the words need. Vertical alignment and cutting by height
 * depend on that: with 'HEIGHT' the box would shrink or grow to the text and leave nothing to
 * align or cut.
 */
const fixedSizeText = (characters: string, more: Drawn): Drawn =>
  createTextLayer(characters, { textAutoResize: 'NONE', ...more })
/**
 * Cuts by number of lines. The layers that are cut by their box leave maxLines out, so their
 * height decides: with lines of 18, a height of 56 holds three whole lines (54), while 64 ends
 * partway through a fourth.
 */
const truncatedAfterLines = (maxLines: number): Drawn => ({ textTruncation: 'ENDING', maxLines })

/**
 * The key becomes the name of the layer's cell, and the order decides its place on the sheet, so a
 * new entry in the middle moves all later ones. A layer that gives no position or size gets 15,
 * 15, 90 and 90 from openTestSheetInViewer. Some transforms rely on that size: 'mirrored' maps x
 * to 90 - x, which keeps the layer in the same square. The levels passed to withListItems need one
 * number per paragraph, such as three for Tents, Boots and Maps.
 */
export const LAYERS: Record<string, Drawn> = {
  plain: { fillPaints: blue },
  'round corners': { fillPaints: blue, cornerRadius: 20 },
  'own corners': {
    fillPaints: blue,
    rectangleCornerRadiiIndependent: true,
    rectangleTopLeftCornerRadius: 40,
    rectangleBottomRightCornerRadius: 20,
  },
  ellipse: { type: 'ELLIPSE', fillPaints: blue },
  'two fills': { fillPaints: [solidPaint(1, 0, 0), solidPaint(0, 0, 1, 0.4)] },
  linear: { fillPaints: [gradient('GRADIENT_LINEAR')] },
  'linear, slanted': { h: 60, fillPaints: [gradient('GRADIENT_LINEAR', slanted)] },
  radial: { fillPaints: [gradient('GRADIENT_RADIAL')] },
  'radial, wide': { h: 50, fillPaints: [gradient('GRADIENT_RADIAL')] },
  angular: { fillPaints: [gradient('GRADIENT_ANGULAR')] },
  'gradient over colour': { fillPaints: [solidPaint(0, 0.5, 0), gradient('GRADIENT_LINEAR')] },
  'picture, filling': { fillPaints: [picture('FILL')] },
  'picture, whole': { fillPaints: [picture('FIT')] },
  'picture, tiled': { fillPaints: [picture('TILE', { scale: 0.5 })] },
  'picture, cropped': {
    fillPaints: [
      picture('STRETCH', { transform: { m00: 0.5, m01: 0, m02: 0.2, m10: 0, m11: 0.5, m12: 0.1 } }),
    ],
  },
  'inner stroke': {
    fillPaints: blue,
    strokePaints: ink,
    strokeWeight: 6,
    strokeAlign: 'INSIDE',
    cornerRadius: 12,
  },
  'outer stroke': { fillPaints: blue, strokePaints: ink, strokeWeight: 6, strokeAlign: 'OUTSIDE' },
  'centred stroke': { fillPaints: blue, strokePaints: ink, strokeWeight: 6, strokeAlign: 'CENTER' },
  'own sides': {
    fillPaints: blue,
    strokePaints: ink,
    strokeAlign: 'INSIDE',
    borderStrokeWeightsIndependent: true,
    borderTopWeight: 2,
    borderRightWeight: 8,
    borderBottomWeight: 12,
    borderLeftWeight: 0,
  },
  shadow: { fillPaints: blue, effects: [shadow()] },
  'shadow, spread': { fillPaints: blue, cornerRadius: 10, effects: [shadow({ spread: 4 })] },
  'inner shadow': { fillPaints: blue, effects: [shadow({ type: 'INNER_SHADOW' })] },
  blurred: { fillPaints: blue, effects: [{ type: 'FOREGROUND_BLUR', radius: 8, visible: true }] },
  'see-through': { fillPaints: blue, opacity: 0.4 },
  multiplied: { fillPaints: blue, blendMode: 'MULTIPLY' },
  turned: { w: 60, h: 40, fillPaints: blue, transform: { ...rotation(0.5), m02: 20, m12: 40 } },
  mirrored: {
    fillPaints: [gradient('GRADIENT_LINEAR')],
    transform: { m00: -1, m01: 0, m02: 90, m10: 0, m11: 1, m12: 0 },
  },
  clipped: createFrame([createRectangle(60, 60, { x: 50, y: 50, cornerRadius: 10 })], { cornerRadius: 16 }),
  unclipped: createFrame([createRectangle(40, 40, { x: 70, y: 30 })], { frameMaskDisabled: true }),
  'turned in a frame': createFrame([
    createRectangle(50, 30, { transform: { ...rotation(-0.4), m02: 20, m12: 30 } }),
  ]),
  row: createAutoLayoutFrame(
    'HORIZONTAL',
    [createRectangle(20, 20), createRectangle(20, 40), createRectangle(20, 30)],
    { stackCounterAlignItems: 'CENTER' },
  ),
  'column, spread': createAutoLayoutFrame(
    'VERTICAL',
    [createRectangle(30, 15), createRectangle(40, 15), createRectangle(50, 15)],
    {
      stackPrimaryAlignItems: 'SPACE_BETWEEN',
      stackCounterAlignItems: 'MAX',
    },
  ),
  'row that fills': createAutoLayoutFrame('HORIZONTAL', [
    createRectangle(20, 20, { stackChildPrimaryGrow: 1, stackChildAlignSelf: 'STRETCH' }),
    createRectangle(20, 30),
  ]),
  wrapped: createAutoLayoutFrame(
    'HORIZONTAL',
    [createRectangle(30, 20), createRectangle(30, 20), createRectangle(30, 20)],
    {
      stackWrap: 'WRAP',
      stackCounterSpacing: 4,
    },
  ),
  'hugging, in a column': createAutoLayoutFrame('VERTICAL', [
    createAutoLayoutFrame('HORIZONTAL', [createRectangle(10, 10), createRectangle(20, 10)], {
      stackPrimarySizing: HUG,
      stackCounterSizing: HUG,
      fillPaints: ink,
    }),
  ]),
  'bordered row': createAutoLayoutFrame('HORIZONTAL', [createRectangle(20, 20), createRectangle(20, 20)], {
    strokePaints: ink,
    strokeWeight: 4,
    strokeAlign: 'INSIDE',
  }),
  words: createTextLayer('Plan a trip to the north'),
  'words in the middle': createTextLayer('Light on the river', {
    textAlignHorizontal: 'CENTER',
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
    lineHeight: { value: 150, units: 'PERCENT' },
  }),
  'spaced capitals': createTextLayer('Paper cloud', {
    textCase: 'UPPER',
    letterSpacing: { value: 10, units: 'PERCENT' },
    textDecoration: 'UNDERLINE',
  }),
  grid: createGridFrame(
    [
      ['FIXED', 20],
      ['FLEX', 1],
      ['FLEX', 2],
    ],
    [cell(1, 1), cell(2, 1), cell(3, 2), cell(1, 2, fills)],
  ),
  'grid, spanned': createGridFrame(
    [
      ['FLEX', 1],
      ['FLEX', 1],
    ],
    [cell(1, 1, { ...fills, gridColumnSpan: 2 }), cell(2, 2, fills)],
    { stackHorizontalPadding: 8, stackVerticalPadding: 8, stackPaddingRight: 8, stackPaddingBottom: 8 },
  ),
  'mixed words': createMixedTextLayer([
    ['From '],
    ['240', orange],
    [' a night, '],
    ['breakfast', strong],
    [' included'],
  ]),
  'words with a link': createMixedTextLayer([['Ask '], ['the crew', link], [' about '], ['boats', strong]]),
  bullets: withListItems(
    createMixedTextLayer([['Tents\n'], ['Boots', strong], ['\nMaps']]),
    'UNORDERED_LIST',
    [1, 1, 2],
  ),
  numbers: withListItems(
    createMixedTextLayer([['Walk\nRest by '], ['the lake', link]]),
    'ORDERED_LIST',
    [1, 1],
  ),
  'words in colours': createTextLayer('Stone', { fontSize: 32, fillPaints: [gradient('GRADIENT_LINEAR')] }),
  'words in the middle of a box': fixedSizeText('Noon', {
    textAlignVertical: 'CENTER',
    textAlignHorizontal: 'CENTER',
  }),
  'words at the bottom of a box': fixedSizeText('Light on the river', { textAlignVertical: 'BOTTOM' }),
  'a word wider than its box': createTextLayer('By Donaudampfschifffahrt'),
  'words cut after two lines': createTextLayer(
    'Boats that leave before the sun is up',
    truncatedAfterLines(2),
  ),
  'words cut after one line': createTextLayer('Boats that leave early', truncatedAfterLines(1)),
  'words cut by their box': fixedSizeText('Boats that leave before the sun is up, every day but Monday', {
    h: 56,
    textTruncation: 'ENDING',
    lineHeight: { value: 18, units: 'PIXELS' },
  }),
  'words with a shadow': createTextLayer('Stone', { fontSize: 30, effects: [shadow({ radius: 6 })] }),
  'outlined words': createTextLayer('Hob', {
    fontSize: 40,
    strokePaints: [solidPaint(1, 0, 0)],
    strokeWeight: 4,
    strokeAlign: 'OUTSIDE',
  }),
  'shadow of what it holds': createFrame([createRectangle(50, 50, { x: 20, y: 15 })], {
    fillPaints: [],
    effects: [shadow()],
  }),
  'two shadows': {
    fillPaints: blue,
    cornerRadius: 12,
    effects: [
      shadow({ offset: { x: 10, y: 0 }, color: color(1, 0, 0, 1), radius: 2 }),
      shadow({ offset: { x: 5, y: 5 }, color: color(0, 0.6, 0, 1), radius: 2 }),
    ],
  },
  'blurred behind': createFrame(
    [
      createRectangle(30, 90, { x: 30 }),
      {
        y: 20,
        w: 90,
        h: 50,
        fillPaints: [solidPaint(1, 1, 1, 0.3)],
        effects: [{ type: 'BACKGROUND_BLUR', radius: 12, visible: true }],
      },
    ],
    { fillPaints: ink },
  ),
  'multiplied fill': {
    fillPaints: [solidPaint(1, 0.3, 0.3), { ...solidPaint(0.3, 0.3, 1, 0.5), blendMode: 'MULTIPLY' }],
  },
  'gradient that screens': {
    fillPaints: [
      solidPaint(0.2, 0.4, 0.3),
      { ...gradient('GRADIENT_LINEAR'), opacity: 0.7, blendMode: 'SCREEN' },
    ],
  },
  'half a ring': {
    type: 'ELLIPSE',
    fillPaints: blue,
    arcData: { startingAngle: 0, endingAngle: Math.PI, innerRadius: 0.5 },
  },
  star: { type: 'STAR', count: 5, starInnerScale: 0.4, fillPaints: [solidPaint(1, 0.6, 0.2)] },
  'turned in a row': createAutoLayoutFrame('HORIZONTAL', [
    createRectangle(60, 20, { transform: { m00: 0, m01: -1, m02: 20, m10: 1, m11: 0, m12: 0 } }),
    createRectangle(20, 20),
  ]),
  'lying free in a row': createAutoLayoutFrame('HORIZONTAL', [
    createRectangle(20, 20),
    createRectangle(20, 20, { x: 60, y: 60, stackPositioning: 'ABSOLUTE' }),
    createRectangle(20, 20),
  ]),
  'row by its baseline': createAutoLayoutFrame(
    'HORIZONTAL',
    [createTextLayer('Ab', { w: 30, fontSize: 22 }), createTextLayer('cd', { w: 30, fontSize: 12 })],
    { stackCounterAlignItems: 'BASELINE' },
  ),
  'row with room for its border': createAutoLayoutFrame(
    'HORIZONTAL',
    [createRectangle(20, 20), createRectangle(20, 20)],
    {
      strokePaints: ink,
      strokeWeight: 6,
      strokeAlign: 'INSIDE',
      bordersTakeSpace: true,
    },
  ),
  'evenly spread': createAutoLayoutFrame('HORIZONTAL', [createRectangle(10, 20), createRectangle(10, 30)], {
    stackPrimaryAlignItems: 'SPACE_EVENLY_CSS',
    stackCounterAlignItems: 'MAX',
  }),
  'struck words on the right': createTextLayer('BOATS at noon', {
    textCase: 'LOWER',
    textDecoration: 'STRIKETHROUGH',
    textAlignHorizontal: 'RIGHT',
    lineHeight: { value: 22, units: 'PIXELS' },
  }),
  'justified words': createTextLayer('Light on the river and on the paper', {
    textAlignHorizontal: 'JUSTIFIED',
    fontSize: 12,
  }),
  'hidden fill, clear stops': {
    fillPaints: [
      { ...solidPaint(1, 0, 0), visible: false },
      {
        type: 'GRADIENT_LINEAR',
        opacity: 0.8,
        transform: { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 },
        stops: [
          { color: color(0, 0, 0, 0), position: 0.2 },
          { color: color(0, 0.3, 0.2, 1), position: 0.9 },
        ],
      },
    ],
  },
  'inner shadow over layers': createFrame([createRectangle(90, 45, { y: 45 })], {
    effects: [shadow({ type: 'INNER_SHADOW', radius: 12 })],
  }),
  'upside down': {
    fillPaints: [gradient('GRADIENT_LINEAR', slanted)],
    transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: -1, m12: 90 },
  },
  'turned frame that clips': createFrame([createRectangle(60, 60, { x: 40, y: 20 })], {
    w: 60,
    h: 60,
    cornerRadius: 12,
    transform: { ...rotation(0.3), m02: 30, m12: 10 },
  }),
  'mirrored and turned': {
    w: 60,
    h: 40,
    fillPaints: [gradient('GRADIENT_LINEAR')],
    transform: { m00: -0.8, m01: 0.6, m02: 50, m10: 0.6, m11: 0.8, m12: 5 },
  },
  'row with words that fill': createAutoLayoutFrame('HORIZONTAL', [
    createRectangle(16, 16),
    createTextLayer('Rest by the lake', {
      w: 52,
      h: 51,
      fontSize: 12,
      stackChildPrimaryGrow: 1,
      fillPaints: [solidPaint(1, 1, 1)],
    }),
  ]),
  'bordered and plain, sharing a row': createAutoLayoutFrame('HORIZONTAL', [
    createRectangle(20, 40, {
      stackChildPrimaryGrow: 1,
      strokePaints: blue,
      strokeWeight: 8,
      strokeAlign: 'INSIDE',
    }),
    createRectangle(20, 40, { stackChildPrimaryGrow: 1 }),
  ]),
  'limited inside': createAutoLayoutFrame('VERTICAL', [
    createRectangle(74, 20, { ...fills, stackChildPrimaryGrow: 0, maxSize: { value: { x: 40, y: 0 } } }),
    createRectangle(20, 20, { minSize: { value: { x: 50, y: 0 } } }),
  ]),
  'wrapped in the middle': createAutoLayoutFrame(
    'HORIZONTAL',
    [createRectangle(30, 20), createRectangle(30, 20), createRectangle(30, 20)],
    {
      stackWrap: 'WRAP',
      stackPrimaryAlignItems: 'CENTER',
      stackCounterAlignItems: 'CENTER',
      stackCounterSpacing: 4,
    },
  ),
  'ellipse with a rim': {
    type: 'ELLIPSE',
    h: 60,
    fillPaints: blue,
    strokePaints: ink,
    strokeWeight: 5,
    strokeAlign: 'INSIDE',
  },
  'round rim outside': {
    x: 20,
    y: 20,
    w: 70,
    h: 70,
    fillPaints: blue,
    cornerRadius: 16,
    strokePaints: ink,
    strokeWeight: 6,
    strokeAlign: 'OUTSIDE',
  },
  'rim over a clear frame': createFrame([createRectangle(60, 30, { x: 15, y: 30 })], {
    fillPaints: [],
    strokePaints: ink,
    strokeWeight: 3,
    strokeAlign: 'INSIDE',
    effects: [shadow()],
  }),
  'shadow of a clear box': { fillPaints: [solidPaint(0.2, 0.5, 1, 0.4)], effects: [shadow()] },
  'hugging words': createAutoLayoutFrame(
    'VERTICAL',
    [
      createAutoLayoutFrame(
        'HORIZONTAL',
        [
          createTextLayer('Pay', {
            w: 24,
            h: 17,
            textAutoResize: 'WIDTH_AND_HEIGHT',
            fillPaints: [solidPaint(1, 1, 1)],
          }),
        ],
        {
          w: 40,
          h: 33,
          stackPrimarySizing: HUG,
          stackCounterSizing: HUG,
          fillPaints: ink,
          cornerRadius: 8,
        },
      ),
    ],
    { stackPrimaryAlignItems: 'CENTER', stackCounterAlignItems: 'CENTER' },
  ),
  'row whose layers overlap': createAutoLayoutFrame(
    'HORIZONTAL',
    [
      createRectangle(30, 30),
      createRectangle(30, 30, { fillPaints: ink }),
      createRectangle(30, 30, { x: 50, y: 50, stackPositioning: 'ABSOLUTE' }),
      createRectangle(30, 30),
    ],
    { stackSpacing: -10 },
  ),
  'column with a line at its bottom': createAutoLayoutFrame(
    'VERTICAL',
    [createRectangle(20, 20), createRectangle(20, 20)],
    {
      strokePaints: ink,
      strokeAlign: 'INSIDE',
      borderStrokeWeightsIndependent: true,
      borderTopWeight: 0,
      borderRightWeight: 0,
      borderBottomWeight: 6,
      borderLeftWeight: 0,
    },
  ),
  'words cut in the middle of a line': fixedSizeText(
    'Boats that leave before the sun is up, every day but Monday',
    {
      h: 64,
      textTruncation: 'ENDING',
      lineHeight: { value: 18, units: 'PIXELS' },
    },
  ),
  'more corner than side': { h: 40, fillPaints: blue, cornerRadius: 60 },
  'seen through, with its layers': {
    ...createFrame([createRectangle(60, 60, { x: 10, y: 10 }), createRectangle(60, 60, { x: 25, y: 25 })], {
      resizeToFit: true,
      fillPaints: [],
    }),
    opacity: 0.5,
  },
}

/**
 * Leaves a margin of 15 on each side of a layer of 90, as room for shadows, outer strokes and
 * turned corners.
 */
export const CELL = 120
export const COLUMNS = 8
/**
 * Read once, so the sheet's height and the cells use the same list. None of the keys looks like an
 * integer, so Object.entries returns them in the order in which they are written.
 */
const entries = Object.entries(LAYERS)
export const WIDTH = COLUMNS * CELL
/**
 * Rounds up so that a last row that is only partly filled still gets its full height: nine layers
 * would need two rows, or 240.
 */
export const HEIGHT = Math.ceil(entries.length / COLUMNS) * CELL
/** The id of the frame that contains all test layers, each in its own frame. */
export const SHEET = '1:5'

/**
 * Builds one cell per layer, puts the cells in a white frame and leaves the loading to
 * openInViewer. Each call makes a new engine and document.
 */
export function openTestSheetInViewer(kit: CanvasKit): { engine: EngineInstance; doc: ViewerDoc } {
  // Cells fill the sheet row by row: the entry with index 10 goes to column 2 of row 1, at x 240
  // and y 120. Cells have no fill and do not clip, so the white sheet shows through and effects
  // can reach past the cell. The layer is spread after the default position and size, so its own
  // values win, as in 'round rim outside'.
  const cells = entries.map(
    ([name, layer], i): Drawn => ({
      type: 'FRAME',
      name,
      x: (i % COLUMNS) * CELL,
      y: Math.floor(i / COLUMNS) * CELL,
      w: CELL,
      h: CELL,
      fillPaints: [],
      frameMaskDisabled: true,
      children: [{ x: 15, y: 15, w: 90, h: 90, ...layer }],
    }),
  )
  // Must stay equal to SHEET, which is the same id written as session and local number. Otherwise
  // a lookup by SHEET would not find this frame.
  const guid = { sessionID: 1, localID: 5 }
  // The white fill gives see-through, blended and blurred layers a known colour behind them.
  return openInViewer(kit, {
    guid,
    type: 'FRAME',
    w: WIDTH,
    h: HEIGHT,
    fillPaints: [solidPaint(1, 1, 1)],
    children: cells,
  })
}

/** Opens a document with one layer and its children. `doc` is the interface through which Dev Mode reads it. */
export function openInViewer(kit: CanvasKit, layer: Drawn): { engine: EngineInstance; doc: ViewerDoc } {
  const engine = new EngineInstance({ sessionID: 1, theme: 'LIGHT', wire: 'kiwi' }, kit)
  // The layer is the only root; its children come along nested inside it. The document is filled
  // before the reset on the next line, which is meant to follow a load.
  engine.doc.load(createTestRecords([layer]), [])
  engine.resetAfterLoad(null)
  // The functions in hooks.calls take the engine as their first argument, but ViewerDoc calls them
  // without it. Each wrapper keeps the name and passes this engine, so documents opened side by
  // side do not mix. The casts are needed because Object.fromEntries loses the separate
  // signatures; as a result the compiler does not check that every ViewerEngine method is present.
  // The functions run without their object as this.
  const calls = Object.fromEntries(
    Object.entries(hooks.calls).map(([name, call]) => [
      name,
      (...args: unknown[]) => (call as Function)(engine, ...args),
    ]),
  ) as unknown as ViewerEngine
  // The document reads through the same engine that is returned beside it, so a caller can use
  // both on the same content. Nothing here releases the engine; that is left to the caller.
  return { engine, doc: new ViewerDoc(calls) }
}
