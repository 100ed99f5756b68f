import { type Awaited, READY_TIMEOUT_MS } from '../../src/shared/export/settings.ts'
import { boundsOf, overlaps } from '../../src/shared/geometry/matrix.ts'
import { imageMap } from '../../src/shared/look/image-map.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { roomFor } from '../room.ts'
import {
  isDecoding,
  isFailed,
  onPicture,
  pictureHash,
  pictureOf,
  picturesSize,
  SMALL,
  shrink,
} from './pictures.ts'

/** One picture in one engine. */
interface Use {
  readonly hash: string
  readonly paint: Paint
  /** Layers drawn with it since it last changed, each with the whole picture's longer side in its units */
  readonly layers: Map<Layer, { side: number; rev: number }>
  /** Upper bound for the sides in `layers`, kept so that not every frame has to visit thousands of layers */
  longest: number
  /** Device pixels last asked for; -1 never */
  asked: number
  /** That is still to come */
  waiting: boolean
  /** A small copy is on its way, perhaps ahead of more */
  smallComing: boolean
  /** So many pixels of it stay, however short memory is, until a moment */
  reserved: { side: number; until: number } | null
  /** Since when exports wait for it, and whether one went on without it */
  missed: { since: number; isLeft: boolean } | null
}

interface Demand {
  readonly uses: Map<string, Use>
  /** What the canvas last showed: a box of the page, and its device pixels per unit */
  view: { box: Box; scale: number } | null
  /** Nothing is missing up to this scale, wherever the view goes */
  settled: number
  /** Until then an unfinished canvas doesn't check again for missing images */
  nextCheck: number
}

const demands = new WeakMap<EngineInstance, Demand>()
/** Engines that show pictures; weak, since nobody tells when one goes. */
const watching = new Set<WeakRef<EngineInstance>>()
/** While a thumbnail is drawn: the pictures in it, and their longer sides in its units. */
let noted: Map<Use, number> | null = null

/** A recording serves up to this much nearer than it was made for, and its pictures with it. */
export const NEARER = 1.5
/** A picture is asked for again when it is drawn so much larger than it is held. */
const TOLERANCE = 1.25
/** What decoded pictures may take, in bytes, before they are made as small as they are needed. */
const BUDGET = 512 * 2 ** 20
/** An export asks again and again while it waits; after so long without a word it was given up. */
const RESERVED_MS = 15_000
/** How often an unfinished canvas checks for missing images. It draws more frames anyway, so none is missed. */
const UNFINISHED_CHECK_MS = 100
/** Others take a picture as it is at once, such as one of the screen: that says nothing of what comes. */
const LONG_ENOUGH_MS = READY_TIMEOUT_MS / 2

function demandOf(instance: EngineInstance): Demand {
  let found = demands.get(instance)
  if (!found) {
    demands.set(instance, (found = { uses: new Map(), view: null, settled: -1, nextCheck: 0 }))
    watching.add(new WeakRef(instance))
  }
  return found
}

const originalOf = (paint: Paint): number =>
  Math.max(paint.originalImageWidth ?? 0, paint.originalImageHeight ?? 0)

function hasSmallCopy({ hash, paint }: Use): boolean {
  const small = pictureHash(paint.imageThumbnail?.hash)
  return small !== '' && small !== hash
}

function findUse(instance: EngineInstance, hash: string, paint: Paint): Use {
  const { uses } = demandOf(instance)
  let use = uses.get(hash)
  if (!use) {
    use = {
      hash,
      paint,
      layers: new Map(),
      longest: 0,
      asked: -1,
      waiting: false,
      smallComing: false,
      reserved: null,
      missed: null,
    }
    uses.set(hash, use)
  }
  return use
}

/** The longer side of a whole picture in units of the layer that shows it. */
export function shownSide(layer: Layer, paint: Paint, hash: string): number {
  const { x: w, y: h } = layer.laid.size
  const picture = pictureOf(hash)
  const pixels = originalOf(paint) || Math.max(picture?.width ?? 0, picture?.height ?? 0)
  const { density } = imageMap(paint, w, h, picture)
  return pixels && density > 0 ? pixels / density : Math.max(w, h)
}

/** Remembers that a layer shows a picture, and how large. */
export function noteShown(
  instance: EngineInstance,
  layer: Layer,
  paint: Paint,
  hash: string,
  side: number,
): void {
  if (layer.standsFor) layer = layer.standsFor
  const use = findUse(instance, hash, paint)
  const known = use.layers.get(layer)
  if (!known || side > known.side) demandOf(instance).settled = -1
  // one layer may show a picture twice
  if (known?.rev !== layer.rev || side > known.side) use.layers.set(layer, { side, rev: layer.rev })
  use.longest = Math.max(use.longest, side)
  noted?.set(use, Math.max(side, noted.get(use) ?? 0))
}

function ask(instance: EngineInstance, use: Use, maxDevicePx: number, copySide?: number): void {
  use.waiting = true
  use.asked = maxDevicePx
  if (maxDevicePx <= SMALL && hasSmallCopy(use)) use.smallComing = true
  const thumbnailHash = pictureHash(use.paint.imageThumbnail?.hash)
  const { thumbHash } = use.paint
  instance.raise({
    type: 'REQUEST_IMAGE',
    hash: use.hash,
    maxDevicePx,
    ...(copySide ? { copySide } : {}),
    ...(thumbnailHash ? { thumbnailHash } : {}),
    ...(thumbHash?.length ? { thumbHash: btoa(String.fromCharCode(...thumbHash)) } : {}),
  })
}

/** Whether a picture drawn so many pixels long has to be asked for: once a size, never once a frame. */
function isWanting(use: Use, drawn: number, tolerance = TOLERANCE): boolean {
  if (isFailed(use.hash) || (use.asked >= 0 && drawn <= tolerance * use.asked)) return false
  const held = pictureOf(use.hash)?.held ?? 0
  if (held === 0) return true
  return drawn > tolerance * held && held < (originalOf(use.paint) || Number.POSITIVE_INFINITY)
}

/** Asks for what a view of the canvas lacks. Once a frame: nearly always there is nothing to do. */
export function followDemand(instance: EngineInstance, scale: number, box: Box): void {
  const demand = demandOf(instance)
  demand.view = { box, scale }
  if (demand.settled >= scale) return
  const now = performance.now()
  if (instance.canvas?.unfinished && now < demand.nextCheck) return
  demand.nextCheck = now + UNFINISHED_CHECK_MS
  demand.settled = scale
  for (const use of demand.uses.values()) {
    if (!use.longest || !isWanting(use, Math.ceil(use.longest * scale))) continue
    const drawn = drawnSide(instance, use)
    if (drawn && isWanting(use, drawn))
      ask(instance, use, drawn, instance.canvas?.software ? drawn * NEARER : undefined)
    // what lies outside the view is asked for when it comes into it
    if (drawn < use.longest * scale) demand.settled = -1
  }
}

/** The device pixels at which the canvas shows a picture now; 0 when it is out of sight. */
function drawnSide(instance: EngineInstance, use: Use): number {
  const { view } = demandOf(instance)
  if (!view) return 0
  let most = 0
  for (const [layer, { side }] of use.layers) {
    if (side <= most) continue
    const { x, y } = layer.laid.size
    // what instances share may lie anywhere
    const seen =
      layer.shared ||
      (layer.node.page === instance.page &&
        overlaps(boundsOf(instance.doc.pageMatrix(layer), 0, 0, x, y), view.box))
    if (seen) most = side
  }
  return Math.ceil(most * view.scale)
}

/** Draws a thumbnail with the pictures at hand and asks for those that it lacks at `scale`. */
export function askingForPictures<T>(instance: EngineInstance, scale: number, draw: () => T): T {
  const sides = new Map<Use, number>()
  noted = sides
  try {
    return draw()
  } finally {
    noted = null
    for (const [use, side] of sides) {
      const drawn = Math.ceil(side * scale)
      if (isWanting(use, drawn)) ask(instance, use, drawn)
    }
  }
}

/**
 * Asks for what an export at `scale` needs; answers which pictures it has to wait for. One that didn't come in time is
 * waited for once, not again by each of the exports that follow.
 */
export function pendingPictures(
  instance: EngineInstance,
  paints: Iterable<readonly [Layer, Paint]>,
  scale: number,
): Awaited {
  const sides = new Map<Use, number>()
  for (const [layer, paint] of paints) {
    const hash = pictureHash(paint.image?.hash)
    if (!hash) continue
    const use = findUse(instance, hash, paint)
    sides.set(use, Math.max(shownSide(layer, paint, hash), sides.get(use) ?? 0))
  }
  const awaited = { coming: 0, decoding: 0 }
  const now = performance.now()
  for (const [use, side] of sides) {
    // a small copy has lost detail to its compression, which shows unless it is drawn much smaller still
    const needed = Math.ceil(side * scale) * (hasSmallCopy(use) ? 2 : 1)
    if (!use.reserved || use.reserved.until < now) use.missed = null
    use.reserved = { side: needed, until: now + RESERVED_MS }
    if (isWanting(use, needed, 1)) ask(instance, use, needed)
    const enough = Math.min(needed, originalOf(use.paint) || needed)
    const isMissing = use.waiting && (pictureOf(use.hash)?.held ?? 0) < enough
    use.missed = isMissing ? (use.missed ?? { since: now, isLeft: false }) : null
    if (!use.missed || use.missed.isLeft) continue
    awaited.coming++
    if (isDecoding(use.hash)) awaited.decoding++
  }
  return awaited
}

/** An export goes on without what it waited for long enough. */
export function leavePictures(instance: EngineInstance, paints: Iterable<readonly [Layer, Paint]>): void {
  const { uses } = demandOf(instance)
  const now = performance.now()
  for (const [, paint] of paints) {
    const missed = uses.get(pictureHash(paint.image?.hash))?.missed
    if (missed && now - missed.since >= LONG_ENOUGH_MS) missed.isLeft = true
  }
}

/** Whether an export draws a picture from a small copy, since it waited for the whole one long enough. */
export function isLeftSmall(instance: EngineInstance, hash: string): boolean {
  const use = demandOf(instance).uses.get(hash)
  return use?.waiting === true && use.missed?.isLeft === true
}

/** Makes pictures as small as they are needed, those that came first before the others, until all fit. */
function keepWithinBudget(instances: readonly EngineInstance[], newest: string): void {
  let over = picturesSize() - roomFor(BUDGET)
  if (over <= 0) return
  const now = performance.now()
  for (const hash of new Set(instances.flatMap((instance) => [...demandOf(instance).uses.keys()]))) {
    const picture = pictureOf(hash)
    if (!picture || picture.held <= SMALL || hash === newest) continue
    const uses = instances.flatMap((instance) => {
      const use = demandOf(instance).uses.get(hash)
      return use ? { instance, use } : []
    })
    let side = SMALL
    for (const { instance, use } of uses) {
      const reserved = use.reserved && use.reserved.until > now ? use.reserved.side : 0
      // not drawn yet since it came: it is needed as large as it was asked for
      const drawn = use.layers.size ? drawnSide(instance, use) : use.asked
      side = Math.max(side, reserved, Math.ceil(drawn * TOLERANCE))
    }
    if (side * TOLERANCE >= picture.held) continue
    for (const { use } of uses) use.asked = -1
    void shrink(hash, side).catch(() => {})
    over -= picture.width * picture.height * 4
    if (over <= 0) return
  }
}

/** Draws the layers of a picture anew when it comes, gets better or fails. */
onPicture((hash, came) => {
  const instances: EngineInstance[] = []
  for (const ref of watching) {
    const instance = ref.deref()
    if (instance) instances.push(instance)
    else watching.delete(ref)
  }
  for (const instance of instances) {
    const demand = demandOf(instance)
    const use = demand.uses.get(hash)
    if (!use) continue
    demand.settled = -1
    if (came !== 0) {
      const ahead = came !== null && came <= SMALL && use.smallComing && use.asked > SMALL
      use.waiting &&= ahead
      use.smallComing = false
    }
    for (const layer of use.layers.keys()) instance.doc.refresh(layer)
    use.layers.clear()
    use.longest = 0
    instance.redraw()
  }
  if (came) keepWithinBudget(instances, hash)
})
