import { parseStyleName } from '../../src/shared/fonts/match.ts'
import { EMPTY_PATH, PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import { splitGraphemes } from '../../src/shared/text-rules.ts'
import type { Shaped } from './harfbuzz.ts'
import { createOutlinedInstance } from './outlined-instance.ts'
import type { Face, FaceInstance } from './text-types.ts'

/** Font size in pixels at which characters are drawn to trace their outlines. */
const EM = 64
/** Space for a character above the baseline, in em. */
const SPACE_ABOVE = 1.3
/** Space for a character below the baseline, in em. */
const SPACE_BELOW = 0.6
/** Space on each side of a character's width, in em. */
const SPACE_BESIDE = 0.2
const HEIGHT = Math.ceil(EM * (SPACE_ABOVE + SPACE_BELOW))
/**
 * Width in pixels of the canvas on which characters are drawn, enough for about thirty. They are drawn together,
 * because reading the pixels back takes the browser as long for one character as for all.
 */
const CANVAS_WIDTH = 3000
/** Scripts in which letters change their form depending on their neighbours. Their words are drawn as a whole. */
const JOINING_SCRIPTS = /[\u0600-\u08ff\u0900-\u0dff\u0f00-\u109f\u1780-\u18af\ufb50-\ufdff\ufe70-\ufefc]/

/** Chinese and Japanese characters, which are one em wide in all fonts. */
const SQUARE = /^[\p{Script=Han}\u3041-\u30ff]$/u

let context: OffscreenCanvasRenderingContext2D | null | undefined

function getMeasuringContext(): OffscreenCanvasRenderingContext2D | null {
  if (context === undefined)
    context =
      typeof OffscreenCanvas === 'undefined'
        ? null
        : new OffscreenCanvas(CANVAS_WIDTH, HEIGHT).getContext('2d', { willReadFrequently: true })
  return context
}

interface Piece {
  text: string
  /** Width in em. */
  advance: number
  outline: PathData | null
}

/**
 * Glyphs for characters that no loaded font has, traced from the browser's own text drawing. The browser can use the
 * device's fonts even where the page can't read their files. The glyphs serve until a font or stored outlines become
 * available.
 */
export class BrowserGlyphs {
  readonly instance: FaceInstance
  readonly #font: string
  readonly #glyphs = new Map<string, number>()
  readonly #pieces: Piece[] = []
  /** Characters that were measured but not traced yet. */
  #unseen = new Set<Piece>()

  private constructor(style: string, metrics: Face) {
    const { weight, italic } = parseStyleName(style)
    this.#font = `${italic ? 'italic ' : ''}${weight} ${EM}px sans-serif`
    this.instance = createOutlinedInstance({ ...metrics, id: -1, style, builtIn: false }, (glyph) =>
      this.#outline(glyph),
    )
  }

  /**
   * Creates the glyphs for a style, or returns null outside browsers. Line heights are taken from the font `metrics`.
   */
  static createForStyle(style: string, metrics: Face): BrowserGlyphs | null {
    return getMeasuringContext() && new BrowserGlyphs(style, metrics)
  }

  shape(text: string, rtl: boolean): Shaped {
    const parts = JOINING_SCRIPTS.test(text)
      ? [...text.matchAll(/\s|\S+/g)].map(({ 0: segment, index }) => ({ segment, index }))
      : [...splitGraphemes(text)]
    if (rtl) parts.reverse()
    const ids = Uint16Array.from(parts, ({ segment }) => this.#glyph(segment))
    const advances = Float32Array.from(ids, (id) => this.#pieces[id].advance)
    return {
      ids,
      advances,
      offsets: null,
      clusters: Uint32Array.from(parts, ({ index }) => index),
      unsafe: null,
      width: advances.reduce((sum, advance) => sum + advance, 0),
    }
  }

  #glyph(text: string): number {
    let glyph = this.#glyphs.get(text)
    if (glyph === undefined) {
      const pen = getMeasuringContext()!
      pen.font = this.#font
      const isBlank = !text.trim()
      // Square characters aren't measured, because measuring is slow: the browser searches for a font for each
      // character
      const advance = SQUARE.test(text) ? 1 : pen.measureText(text).width / EM
      const piece = { text, advance, outline: isBlank ? EMPTY_PATH : null }
      if (!isBlank) this.#unseen.add(piece)
      glyph = this.#pieces.push(piece) - 1
      this.#glyphs.set(text, glyph)
    }
    return glyph
  }

  #outline(glyph: number): PathData {
    const piece = this.#pieces[glyph]
    if (!piece.outline) this.#traceGlyphs(piece)
    return piece.outline ?? EMPTY_PATH
  }

  /** Traces the outline of a character. Also traces others that will be needed soon, as many as fit on the canvas. */
  #traceGlyphs(wanted: Piece) {
    const pen = getMeasuringContext()!
    pen.font = this.#font
    pen.clearRect(0, 0, CANVAS_WIDTH, HEIGHT)
    const placed: { piece: Piece; left: number; width: number }[] = []
    let left = 0
    for (const piece of new Set([wanted, ...this.#unseen])) {
      const width = Math.min(CANVAS_WIDTH, Math.ceil((piece.advance + 2 * SPACE_BESIDE) * EM))
      if (left + width > CANVAS_WIDTH) break
      pen.fillText(piece.text, left + SPACE_BESIDE * EM, SPACE_ABOVE * EM)
      placed.push({ piece, left, width })
      left += width
    }
    const { data } = pen.getImageData(0, 0, left, HEIGHT)
    for (const each of placed) {
      const ink = new Uint8Array(each.width * HEIGHT)
      for (let y = 0, at = 0; y < HEIGHT; y++)
        for (let x = 0; x < each.width; x++) ink[at++] = data[(y * left + each.left + x) * 4 + 3]
      each.piece.outline = traceOutline(ink, each.width)
      this.#unseen.delete(each.piece)
    }
  }
}

/** Sides of a square whose corners are the centres of four neighbouring pixels. */
const [TOP, RIGHT, BOTTOM, LEFT] = [0, 1, 2, 3]
/**
 * Marching squares: pairs of sides through which the outline enters and leaves a square, with the glyph on its right.
 * The index is a bit mask of the covered corners: 1 for the upper left, then clockwise.
 */
const SQUARE_EDGES: readonly (readonly number[])[] = [
  [],
  [TOP, LEFT],
  [RIGHT, TOP],
  [RIGHT, LEFT],
  [BOTTOM, RIGHT],
  [TOP, LEFT, BOTTOM, RIGHT],
  [BOTTOM, TOP],
  [BOTTOM, LEFT],
  [LEFT, BOTTOM],
  [TOP, BOTTOM],
  [RIGHT, TOP, LEFT, BOTTOM],
  [RIGHT, BOTTOM],
  [LEFT, RIGHT],
  [TOP, RIGHT],
  [LEFT, TOP],
  [],
]
/** Alpha value of a half-covered pixel. The outline passes where the coverage has this value. */
const HALF_COVERED = 127.5
/** Maximum distance in pixels between a straight line and the points it replaces. */
const MAX_DEVIATION = 0.08

/**
 * Maps each side of a square to the side where the outline continues, or -1. Even indexes are sides between horizontal
 * neighbours, odd ones between vertical neighbours.
 */
let nextSides = new Int32Array(0)

/**
 * Traces the outline of a drawn character, in em. Interpolates between pixels by their coverage, so that the outline is
 * smooth.
 */
function traceOutline(alphaValues: Uint8Array, width: number): PathData {
  if (nextSides.length < alphaValues.length * 2) nextSides = new Int32Array(alphaValues.length * 2).fill(-1)
  const starts: number[] = []
  for (let y = 0; y < HEIGHT - 1; y++) {
    let left = 0
    for (let x = 0; x < width - 1; x++) {
      const at = y * width + x
      // The highest bit is set if a pixel is covered by at least half
      const right = (alphaValues[at + 1] >> 7) | ((alphaValues[at + width + 1] >> 7) << 1)
      const way = SQUARE_EDGES[(left & 1) | (right << 1) | ((left & 2) << 2)]
      left = right
      if (!way.length) continue
      const sides = [at * 2, at * 2 + 3, (at + width) * 2, at * 2 + 1]
      for (let i = 0; i < way.length; i += 2) {
        nextSides[sides[way[i]]] = sides[way[i + 1]]
        starts.push(sides[way[i]])
      }
    }
  }
  const pointOn = (side: number): [number, number] => {
    const at = side >> 1
    const down = (side & 1) === 1
    const share =
      (HALF_COVERED - alphaValues[at]) / (alphaValues[down ? at + width : at + 1] - alphaValues[at])
    const [x, y] = [(at % width) + 0.5, Math.floor(at / width) + 0.5]
    return down ? [x, y + share] : [x + share, y]
  }
  const pen = new PathBuilder()
  for (const start of starts) {
    if (nextSides[start] < 0) continue
    const loop: [number, number][] = []
    for (let side = start; nextSides[side] >= 0; ) {
      loop.push(pointOn(side))
      const to = nextSides[side]
      nextSides[side] = -1
      side = to
    }
    simplifyOutline(loop).forEach(([x, y], i) => {
      const [left, top] = [x / EM - SPACE_BESIDE, y / EM - SPACE_ABOVE]
      if (i) pen.lineTo(left, top)
      else pen.moveTo(left, top)
    })
    pen.close()
  }
  return pen.path()
}

/** Removes points that are on the straight line between their neighbours, within the tolerance `MAX_DEVIATION`. */
function simplifyOutline(loop: readonly [number, number][]): [number, number][] {
  const kept = [loop[0]]
  let from = 0
  for (let to = 2; to < loop.length; to++) {
    const [ax, ay] = loop[from]
    const [dx, dy] = [loop[to][0] - ax, loop[to][1] - ay]
    const most = MAX_DEVIATION * Math.hypot(dx, dy)
    let at = from + 1
    while (at < to && Math.abs((loop[at][0] - ax) * dy - (loop[at][1] - ay) * dx) <= most) at++
    if (at === to) continue
    from = to - 1
    kept.push(loop[from])
  }
  return kept
}
