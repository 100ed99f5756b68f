/**
 * Supplies the drawings for the canvas cursors as SVG fragments, each with its size and hot spot.
 * The path constants and small helpers build the markup once, when the module loads, and the
 * resulting table is plain data. `imageCursor` looks up an entry by name, rotates its body if
 * asked, and passes it to `svgCursor`, which adds the outer `svg` element and encodes it as a data
 * URL.
 */
export interface CursorImage {
  /**
   * Doubles as the viewBox width, so the 2x picture is 64 pixels wide but uses the same path
   * coordinates. Half of it is the x of the rotation centre.
   */
  width: number
  height: number
  /**
   * Measured from the top left in viewBox units. Rotation turns the body but not this point, so an
   * image that gets rotated needs its centre here, or its drawing would swing away from the
   * pointer.
   */
  hot: readonly [x: number, y: number]
  /**
   * SVG markup without the outer element. It may contain raw `#` and quotes, because `svgCursor`
   * percent-encodes the whole picture.
   */
  body: string
}

/** Draws a black line with a white outline, so that the cursor is visible on any background. */
const outlinedLine = (path: string, width = 1.6) =>
  `<g stroke-linecap="round" stroke-linejoin="round" fill="none"><path d="${path}" stroke="#fff" stroke-width="${width + 2}"/><path d="${path}" stroke="#111" stroke-width="${width}"/></g>`
/**
 * `paint-order` puts the stroke beneath the fill, so the outer half of the 1.5 stroke, 0.75, shows
 * as a rim and the black shape keeps its full size.
 */
const filledShape = (path: string) =>
  `<path d="${path}" fill="#111" stroke="#fff" stroke-width="1.5" stroke-linejoin="round" paint-order="stroke"/>`

/**
 * Starts at its tip, 9,6, which the entries using it repeat as their hot spot. Move both together.
 */
const ARROW = 'M9 6l0 16.5 4.2-3.9 2.6 6.1 3-1.3-2.6-5.9 5.8-.4z'
const NIB = 'M8 7l10.2 2.9c1 .3 1.7 1 2 2l1 4.1-5.2 5.2-4.1-1c-1-.3-1.7-1-2-2z'
const HAND =
  'M11 15.5V10.2a1.5 1.5 0 0 1 3 0V14 8.8a1.5 1.5 0 0 1 3 0V14 9.6a1.5 1.5 0 0 1 3 0V15v-3a1.5 1.5 0 0 1 3 0v6c0 4-2.4 6.5-6 6.5-3 0-4.6-1.3-6-3.9L8.3 16.8a1.5 1.5 0 0 1 2.7-1.3z'
/**
 * Shares the hot spot 16,16 with the open hand, so the pointer's position stays put when one
 * replaces the other.
 */
const FIST =
  'M11 16.5v-2.8a1.5 1.5 0 0 1 3 0 1.5 1.5 0 0 1 3-.4 1.5 1.5 0 0 1 3 .4 1.5 1.5 0 0 1 3 .8V18c0 4-2.4 6.5-6 6.5s-6.5-2.5-6.5-5.5c0-1.2.1-2 .5-2.5z'

/** The nib of a fountain pen. */
const PEN =
  filledShape(NIB) +
  '<path d="M8.6 7.6l5.2 5.2" stroke="#fff" stroke-width="1"/><circle cx="14.6" cy="13.6" r="1.5" fill="#fff"/>' +
  outlinedLine('M17.6 22.8l5.2-5.2', 2)

/**
 * Append this after the main shape: later SVG elements paint on top, so the mark's white rim, (3.5
 * - 1.5) / 2 = 1 wide, separates it from what lies below.
 */
const smallMark = (mark: string) => outlinedLine(mark, 1.5)
const cursorImage = (body: string, x: number, y: number): CursorImage => ({
  width: 32,
  height: 32,
  hot: [x, y],
  body,
})

/** The images of the canvas's cursors. In images that can be rotated, the pointer's position is the centre. */
export const CURSOR_IMAGES = {
  'black-ui3': cursorImage(filledShape(ARROW), 9, 6),
  'hand-new-ui3': cursorImage(
    `<path d="${HAND}" fill="#fff" stroke="#111" stroke-width="1.3" stroke-linejoin="round"/>`,
    16,
    16,
  ),
  'hand-press-ui3': cursorImage(
    `<path d="${FIST}" fill="#fff" stroke="#111" stroke-width="1.3" stroke-linejoin="round"/>`,
    16,
    16,
  ),
  'crosshair-ui3': cursorImage(outlinedLine('M16 7v18M7 16h18', 1.2), 16, 16),
  'pen-ui3': cursorImage(PEN, 8, 7),
  'pen-insert-ui3': cursorImage(PEN + smallMark('M26 22v6M23 25h6'), 8, 7),
  'pen-remove-ui3': cursorImage(PEN + smallMark('M23 25h6'), 8, 7),
  'pen-snap-ui3': cursorImage(PEN + smallMark('M26 22.5a2.5 2.5 0 1 0 .1 0'), 8, 7),
  'duplicate-ui3': cursorImage(
    `<path d="M13 9l0 14 3.6-3.3 2.2 5.2 2.6-1.1-2.2-5 4.9-.3z" fill="#fff" stroke="#111" stroke-width="1"/>${filledShape(ARROW)}`,
    9,
    6,
  ),
  'zoom-in-ui3': cursorImage(
    outlinedLine('M14 8a6 6 0 1 0 .1 0M18.5 18.5L24 24M14 11.5v5M11.5 14h5'),
    14,
    14,
  ),
  'zoom-out-ui3': cursorImage(outlinedLine('M14 8a6 6 0 1 0 .1 0M18.5 18.5L24 24M11.5 14h5'), 14, 14),
  'dropper-ui3': cursorImage(
    outlinedLine('M9 23l1.5-4.5 7-7 3 3-7 7L9 23M16.5 9.5l6 6M19.5 12.5l2.5-2.5'),
    9,
    23,
  ),
  'not-allowed-ui3': cursorImage(outlinedLine('M16 8a8 8 0 1 0 .1 0M10.5 10.5l11 11', 2), 16, 16),
  'comments-next-pin-ui3': cursorImage(
    '<path d="M8 24V16a8 8 0 1 1 8 8z" fill="#fff" stroke="#111" stroke-width="1.5"/>',
    8,
    24,
  ),
  'pencil-ui3': cursorImage(outlinedLine('M8 24l1-4.5L20 8.5l3.5 3.5L12.5 23 8 24M17.5 11l3.5 3.5'), 8, 24),
  'bend-ui3': cursorImage(`${filledShape(ARROW)}${smallMark('M20 24c0-4 6-4 6-8')}`, 9, 6),
  'paint-bucket-ui3': cursorImage(
    outlinedLine('M10 16l7-7 7 7-7 7-7-7M10 16h14M8 21c-1 1.6-1.5 2.5 0 2.5s1-1 0-2.5'),
    8,
    23,
  ),
  'cut-open': cursorImage(
    outlinedLine('M9 8l10 13M19 8L9 21M8.5 24a2 2 0 1 0 .1 0M19.5 24a2 2 0 1 0 .1 0'),
    14,
    14,
  ),
  'vector-lasso': cursorImage(
    outlinedLine('M16 8c5 0 8 2 8 5s-3 5-8 5-8-2-8-5 3-5 8-5M11 17c-2 2 0 4 2 3s2 3 0 4'),
    13,
    24,
  ),
  brush: cursorImage(
    outlinedLine('M23 8l-9 9M14 17c-3 0-4 2-4 4s-1 2.5-2 3c4 1 8 0 8-4 0-1.5-1-3-2-3'),
    8,
    24,
  ),
  'text-curve': cursorImage(
    outlinedLine('M12 8c2 0 4 .5 4 2v10c0 1.5-2 2-4 2M20 8c-2 0-4 .5-4 2M20 22c-2 0-4-.5-4-2'),
    16,
    15,
  ),
  'resize-ui3': cursorImage(outlinedLine('M7 16h18M11 12l-4 4 4 4M21 12l4 4-4 4'), 16, 16),
  // Drawn for the top right corner of a layer, and rotated for the other corners.
  'rotate-ui3': cursorImage(outlinedLine('M10 11a11 11 0 0 1 11 11M13 8l-3 3 3 3M18 19l3 3 3-3'), 16, 16),
  'resize-padding-ui3': cursorImage(outlinedLine('M16 9v14M12.5 13l-3 3 3 3M19.5 13l3 3-3 3'), 16, 16),
} satisfies Record<string, CursorImage>

/**
 * `satisfies` checks the entries but keeps their literal keys, so this is a union of exact names
 * and a misspelt one fails to compile.
 */
export type CursorImageName = keyof typeof CURSOR_IMAGES
