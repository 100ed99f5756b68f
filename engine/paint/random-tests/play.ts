import { expandBox } from '../../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../../src/shared/schema/index.ts'
import type { Box } from '../../layer.ts'
import { addEncodedImage } from '../../look/images.ts'
import { texts } from '../../text/texts.ts'
import { clock, HEIGHT, TestStage, WIDTH } from './stage.ts'

/** The name and arguments of an engine call, or of one of the test's own actions in `OWN`. */
export type Call = [name: string, ...args: unknown[]]

/** A recorded test run as plain data, so that it can be printed, shortened and pasted into a test. */
export interface Play {
  layers: EngineNodeChange[]
  /** Lists of calls. A frame is painted after each list. */
  steps: Call[][]
  /**
   * Milliseconds that pass with each reading of the simulated clock. High values simulate a slow computer, which
   * spreads painting over many frames.
   */
  pace?: number
}

/**
 * Number of the current run. Images and fonts are cached across engines, so their names contain this number to be
 * unique.
 */
let run = 0
export const PICTURE = 'picture'
export const FAMILY = 'Late'

const owned = <T>(value: T): T =>
  JSON.parse(JSON.stringify(value), (key, each) => {
    if (key === 'hash' && typeof each === 'string') return createImageHash(each)
    return typeof each === 'string' && each.startsWith(FAMILY) ? `${each} ${run}` : each
  })

function createImageHash(name: string): number[] {
  const hash = new Array(20).fill(7)
  for (let i = 0; i < 8; i++) hash[i] = name.charCodeAt(name.length - 1 - i) || 0
  hash[18] = run >> 8
  hash[19] = run & 255
  return hash
}
const hex = (bytes: number[]) => bytes.map((byte) => byte.toString(16).padStart(2, '0')).join('')

const OWN: Record<string, (stage: TestStage, ...args: never[]) => void> = {
  /**
   * Sets the session number for ids of new layers, so that ids don't change when earlier steps are removed from a run.
   */
  ids: (stage, sessionID: number) => {
    let made = 0
    stage.it.doc.newGuid = () => ({ sessionID, localID: ++made })
  },
  wait: (_, ms: number) => void (clock.now += ms),
  idle: (stage) => stage.idle(),
  paint: (stage) => stage.paintUntilDone(),
  /** Paints a fixed number of frames, which may leave tiles half painted. */
  frames: (stage, count: number) => stage.frames(count),
  blurComes: (stage, name: string) => {
    const color = name.charCodeAt(name.length - 1) * 3
    const rgba = Uint8Array.from({ length: 64 }, (_, i) => (i % 4 === 3 ? 255 : (color + i * 3) & 255))
    stage.call('addImageRgba', hex(createImageHash(name)), 4, 4, rgba)
  },
  pictureComes: (_, name: string) =>
    void addEncodedImage(hex(createImageHash(name)), createCheckeredBitmap(name)),
  pictureFails: (stage, name: string) => stage.call('imageFailed', hex(createImageHash(name))),
  fontComes: (_, family: string) => texts().fonts.bind(`${family} ${run}`, 'Regular', 1),
}

/** Creates a bitmap file of 32 × 24 pixels with a checkered pattern in two colours. */
function createCheckeredBitmap(name: string): Uint8Array {
  const shade = name.charCodeAt(name.length - 1) * 40
  const header = [0x42, 0x4d, ...le(54 + 32 * 24 * 4, 4), ...le(0, 4), ...le(54, 4), ...le(40, 4)]
  header.push(...le(32, 4), ...le(24, 4), ...le(1, 2), ...le(32, 2), ...new Array(24).fill(0))
  const pixels = Array.from({ length: 32 * 24 }, (_, i) =>
    ((i >> 3) + (i >> 8)) % 2 ? [shade & 255, 40, 220, 255] : [255, (shade * 3) & 255, 90, 255],
  )
  return Uint8Array.from([...header, ...pixels.flat()])
}
const le = (value: number, count: number) => Array.from({ length: count }, (_, i) => (value >> (8 * i)) & 255)

export function openStage(play: Play): TestStage {
  run++
  clock.now = 1000
  clock.perLook = play.pace ?? 0.01
  const stage = new TestStage()
  stage.call('load', { type: 'NODE_CHANGES', sessionID: 0, nodeChanges: owned(play.layers) })
  return stage
}

export function perform(stage: TestStage, step: readonly Call[]) {
  performCalls(stage, step)
  stage.paintUntilDone()
}

/** Performs the calls of a step without painting a frame. */
export function performCalls(stage: TestStage, step: readonly Call[]) {
  for (const [name, ...args] of owned(step) as Call[]) {
    const own = OWN[name] as ((stage: TestStage, ...args: unknown[]) => void) | undefined
    if (own) own(stage, ...args)
    else stage.call(name, ...args)
  }
}

export interface Fault {
  step: number
  what: string
  /** The images from the tested engine and from the newly opened one. */
  pictures?: Uint8ClampedArray[]
}

/**
 * Width of the border, in pixels, that isn't compared while the view moves. Blurs near the canvas's edge don't include
 * the layers outside it until the view rests.
 */
const RIM = 50
/**
 * Pixels count as different if a colour channel differs by more than this. Smaller differences come from edge
 * smoothing.
 */
const VISIBLE = 48
/** Images with fewer different pixels than this count as equal. */
const LEAST_PIXELS = 12

/**
 * Describes where two images differ visibly within `visibleArea`, the part that no panel covers. Returns null if they
 * look the same. Edges and text may be shifted by a fraction of a pixel, so a pixel only counts as different if none of
 * the nine pixels around its position in the other image matches it.
 */
export function describePixelDifference(
  a: Uint8ClampedArray,
  b: Uint8ClampedArray,
  visibleArea: Box,
): string | null {
  let [left, top, right, bottom, most, count] = [WIDTH, HEIGHT, 0, 0, 0, 0]
  for (let y = visibleArea.y; y < visibleArea.y + visibleArea.height; y++)
    for (let x = visibleArea.x; x < visibleArea.x + visibleArea.width; x++) {
      const by = apart(a, b, (y * WIDTH + x) * 4, (y * WIDTH + x) * 4)
      if (by <= VISIBLE || (hasSimilarPixelNearby(a, b, x, y) && hasSimilarPixelNearby(b, a, x, y))) continue
      count++
      left = Math.min(left, x)
      top = Math.min(top, y)
      right = Math.max(right, x)
      bottom = Math.max(bottom, y)
      most = Math.max(most, by)
    }
  if (count < LEAST_PIXELS) return null
  return `${count} pixels in ${left},${top} – ${right},${bottom} by up to ${most}`
}

const apart = (a: Uint8ClampedArray, b: Uint8ClampedArray, i: number, j: number): number =>
  Math.max(Math.abs(a[i]! - b[j]!), Math.abs(a[i + 1]! - b[j + 1]!), Math.abs(a[i + 2]! - b[j + 2]!))

function hasSimilarPixelNearby(a: Uint8ClampedArray, b: Uint8ClampedArray, x: number, y: number): boolean {
  for (let row = Math.max(0, y - 1); row <= Math.min(HEIGHT - 1, y + 1); row++)
    for (let column = Math.max(0, x - 1); column <= Math.min(WIDTH - 1, x + 1); column++)
      if (apart(a, b, (y * WIDTH + x) * 4, (row * WIDTH + column) * 4) <= VISIBLE) return true
  return false
}

/**
 * Compares an engine's canvas and layer data with those of a new engine that opens the same document. Returns the first
 * difference, or null.
 */
export function findFault(stage: TestStage, stepIndex: number): Fault | null {
  const { visibleCanvasArea, busy, focus, doc, shownPage } = stage.it
  // a focused layer is only shown alone on the page that contains it; a new engine couldn't focus it while another page
  // is shown
  if (focus && doc.node(focus)?.page !== shownPage) return null
  const shown = stage.canvas.pixels.slice()
  const rested = stage.pixelsAtRest()
  const fault = (
    what: string,
    own: Uint8ClampedArray,
    other: Uint8ClampedArray,
    part = visibleCanvasArea,
  ): Fault | null => {
    const where = describePixelDifference(own, other, part)
    return where ? { step: stepIndex, what: `${what}: ${where}`, pictures: [own, other] } : null
  }
  const inner = expandBox(visibleCanvasArea, -RIM)
  const late = fault('no frame', shown, rested, inner)
  // during a drag the document isn't final, so compare with a full repaint by the same engine instead
  if (busy) return failed(stage, stepIndex) ?? late ?? fault('painted', rested, stage.anew())
  const other = stage.openCopy()
  try {
    const fresh = other.pixelsAtRest()
    const plain = other.renderAsExport()
    return (
      failed(stage, stepIndex) ??
      failed(other, stepIndex) ??
      late ??
      fault('painted', rested, fresh) ??
      (plain && fault('not as painted', fresh, plain, inner)) ??
      findLayerDataFault(stage, other, stepIndex)
    )
  } finally {
    other.end()
  }
}

const failed = ({ failures }: TestStage, step: number): Fault | null =>
  failures.length ? { step, what: `failed: ${failures[0]}` } : null

function findLayerDataFault(stage: TestStage, freshStage: TestStage, stepIndex: number): Fault | null {
  const own = stage.readAllLayers()
  for (const [id, row] of freshStage.readAllLayers())
    if (own.get(id) !== row)
      return { step: stepIndex, what: `read: ${describeFieldDifferences(own.get(id), row)}` }
  return null
}

function describeFieldDifferences(actual: string | undefined, expected: string): string {
  if (!actual) return `${expected.slice(0, 200)} is missing`
  const [a, b] = [JSON.parse(actual), JSON.parse(expected)]
  const fields = [...new Set([...Object.keys(a), ...Object.keys(b)])]
  const text = (value: unknown) => JSON.stringify(value)?.slice(0, 300)
  return `${b.guid} ${fields
    .filter((field) => text(a[field]) !== text(b[field]))
    .map((field) => `${field}: ${text(a[field])} instead of ${text(b[field])}`)
    .join(', ')}`
}

/** Performs a whole run and returns its first fault. With `onlyAfterLastStep`, compares only after the last step. */
export function findFaultInPlay(play: Play, onlyAfterLastStep = false): Fault | null {
  const stage = openStage(play)
  try {
    stage.paintUntilDone()
    for (const [i, step] of play.steps.entries()) {
      const fault = onlyAfterLastStep ? null : findFault(stage, i - 1)
      if (fault) return fault
      perform(stage, step)
    }
    return findFault(stage, play.steps.length - 1)
  } finally {
    stage.end()
  }
}
