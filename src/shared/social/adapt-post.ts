import type { Matrix } from '../geometry/matrix.ts'
import { groupBy } from '../group-by.ts'
import { type AxisProperties, HORIZONTAL, VERTICAL } from './axis-properties.ts'
import type { Insets } from './format-catalogue.ts'
import { findPhotoGroups, placePhotoInGroup } from './photo-groups.ts'

/** Adapts the layers of a social media post to a format of another size. */

/** A layer that takes up at least this fraction of the post's width or height is stretched with the post. */
export const MIN_COVERING_FRACTION = 0.9
/**
 * A layer stays centred if the distance between its centre and the post's is at most this fraction of the post's width
 * or height.
 */
const CENTERED = 0.05
/**
 * Layers that were at least this far apart may move closer together, but not closer than this. As a fraction of the
 * post's width or height.
 */
const KEPT_DISTANCE = 0.05
/** Minimum distance between layers when space is short. As a fraction of the post's width or height. */
const MIN_DISTANCE = 0.02
/** Layers within this distance of an edge count as touching the edge. In the post's units. */
const TOUCH_TOLERANCE = 0.5

export interface LayerBox {
  id: string
  x: number
  y: number
  w: number
  h: number
  isPhoto?: boolean
}
/** A layer's scale factor and position in the new format. */
export interface AdaptedLayer {
  id: string
  scale: number
  x: number
  y: number
  /** New width of a layer that is stretched. Other layers are only scaled. */
  w?: number
  /** New height of a layer that is stretched. */
  h?: number
}
interface Size {
  w: number
  h: number
}

/**
 * Returns a layer's new distance from an edge of the post. The platform's buttons and texts cover a strip along that
 * edge. `oldInset` and `newInset` are the widths of this strip in the old and in the new format.
 */
export function scaleDistanceFromEdge(
  oldDistance: number,
  oldInset: number,
  newInset: number,
  scale: number,
): number {
  if (oldDistance >= oldInset) return newInset + (oldDistance - oldInset) * scale
  if (newInset >= oldInset) return newInset
  return oldInset > 0 ? (oldDistance / oldInset) * newInset : oldDistance * scale
}

/** The post's width or height, in its old and its new format. */
interface AxisAdaptation {
  /** The post's length in the old format. */
  from: number
  /** The post's length in the new format. */
  to: number
  /**
   * Width of the strips at the start and the end that the platform covers with buttons and texts, in the old format.
   */
  old: readonly [number, number]
  /**
   * Width of the strips at the start and the end that the platform covers with buttons and texts, in the new format.
   */
  now: readonly [number, number]
  scale: number
}

const within = (at: number, size: number, [low, high]: readonly [number, number], length: number) =>
  at >= low - TOUCH_TOLERANCE && at + size <= length - high + TOUCH_TOLERANCE

const touchesStart = (at: number) => at <= TOUCH_TOLERANCE
const touchesEnd = (at: number, size: number, length: number) => at + size >= length - TOUCH_TOLERANCE

/**
 * Returns a layer's new position along an axis. A layer in the middle of the post stays there. Any other layer keeps
 * its relation to the edge that is nearer.
 */
function adaptPositionOnAxis(
  oldPosition: number,
  oldSize: number,
  newSize: number,
  { from, to, old, now, scale }: AxisAdaptation,
): number {
  // A layer outside the post isn't visible, and must not become visible.
  if (oldPosition + oldSize <= 0) return oldPosition * scale
  if (oldPosition >= from) return to + (oldPosition - from) * scale
  // Layers such as photos touch an edge on purpose. They stay there, even if the platform's controls cover a part of
  // them.
  if (touchesStart(oldPosition)) return 0
  if (touchesEnd(oldPosition, oldSize, from)) return to - newSize
  const end = from - oldPosition - oldSize
  const off = oldPosition + oldSize / 2 - from / 2
  const next =
    Math.abs(off) <= CENTERED * from
      ? (to - newSize) / 2 + off * scale
      : oldPosition <= end
        ? scaleDistanceFromEdge(oldPosition, old[0], now[0], scale)
        : to - scaleDistanceFromEdge(end, old[1], now[1], scale) - newSize
  // If the layer was clear of the platform's controls, it stays clear of them. Otherwise, if it was completely inside
  // the post, it stays inside.
  for (const [before, after] of [
    [old, now],
    [
      [0, 0],
      [0, 0],
    ],
  ] as const) {
    if (!within(oldPosition, oldSize, before, from) || newSize > to - after[0] - after[1]) continue
    return Math.min(to - after[1] - newSize, Math.max(after[0], next))
  }
  return next
}

/**
 * Places a layer together with all layers that start or end at the same coordinate. This keeps a headline and the text
 * under it aligned.
 */
function adaptAlignedPosition(
  layers: readonly LayerBox[],
  { at, size }: { at: number; size: number },
  axis: AxisAdaptation,
  [start, length]: AxisProperties,
): number {
  const free = layers.filter((each) => each[length] < MIN_COVERING_FRACTION * axis.from)
  const lined = (edge: (each: LayerBox) => number, own: number) =>
    Math.max(
      size,
      ...free.flatMap((each) => (Math.abs(edge(each) - own) <= TOUCH_TOLERANCE ? [each[length]] : [])),
    )
  const { scale } = axis
  const longest = lined((each) => each[start], at)
  if (longest > size) return adaptPositionOnAxis(at, longest, longest * scale, axis)
  const before = lined((each) => each[start] + each[length], at + size)
  return adaptPositionOnAxis(at + size - before, before, before * scale, axis) + (before - size) * scale
}

/**
 * Returns the new position of a text that is aligned with the start or end of a wide photo, so that it stays aligned.
 * Returns null if there is no such photo. The photo must almost fill the post's width without touching its edges.
 */
function positionAlignedWithWidePhoto(
  layers: readonly LayerBox[],
  { at, size }: { at: number; size: number },
  { from, to, now, scale }: AxisAdaptation,
): number | null {
  const length = size * scale
  for (const { x, w } of layers) {
    if (w < MIN_COVERING_FRACTION * from || touchesStart(x) || touchesEnd(x, w, from)) continue
    const end = x + w
    const isStart = Math.abs(x - at) <= TOUCH_TOLERANCE
    if (!isStart && Math.abs(end - at - size) > TOUCH_TOLERANCE) continue
    const next = isStart ? (x * to) / from : (end * to) / from - length
    if (within(next, length, now, to)) return next
  }
  return null
}

/**
 * Moves the caption of a photo together with the photo. The caption stays at the same edge or in the middle of the
 * photo.
 */
function placeCaptionOfPhoto(
  captionBox: LayerBox,
  photo: LayerBox,
  adaptedPhoto: AdaptedLayer,
): AdaptedLayer {
  const { scale } = adaptedPhoto
  const { w = photo.w * scale, h = photo.h * scale } = adaptedPhoto
  // A caption that is as wide as its photo stays as wide as the photo.
  const isWide = adaptedPhoto.w !== undefined && captionBox.w >= MIN_COVERING_FRACTION * photo.w
  const size = { w: captionBox.w * (isWide ? w / photo.w : scale), h: captionBox.h * scale }
  const none = [0, 0] as const
  const left = adaptPositionOnAxis(captionBox.x - photo.x, captionBox.w, size.w, {
    from: photo.w,
    to: w,
    old: none,
    now: none,
    scale,
  })
  const top = adaptPositionOnAxis(captionBox.y - photo.y, captionBox.h, size.h, {
    from: photo.h,
    to: h,
    old: none,
    now: none,
    scale,
  })
  return { id: captionBox.id, scale, x: adaptedPhoto.x + left, y: adaptedPhoto.y + top, ...(isWide && size) }
}

export function adaptLayersToFormat(
  layers: readonly LayerBox[],
  oldSize: Size,
  newSize: Size,
  oldSafeArea: Insets,
  newSafeArea: Insets,
): AdaptedLayer[] {
  // In a format of the same size nothing has to move, unless the platform covers other parts of the post.
  const sides = ['top', 'right', 'bottom', 'left'] as const
  if (
    oldSize.w === newSize.w &&
    oldSize.h === newSize.h &&
    sides.every((side) => oldSafeArea[side] === newSafeArea[side])
  )
    return layers.map(({ id, x, y }) => ({ id, scale: 1, x, y }))
  const sx = newSize.w / Math.max(1, oldSize.w)
  const sy = newSize.h / Math.max(1, oldSize.h)
  const scale = Math.min(sx, sy)
  const across: AxisAdaptation = {
    from: oldSize.w,
    to: newSize.w,
    old: [oldSafeArea.left, oldSafeArea.right],
    now: [newSafeArea.left, newSafeArea.right],
    scale,
  }
  const down: AxisAdaptation = {
    from: oldSize.h,
    to: newSize.h,
    old: [oldSafeArea.top, oldSafeArea.bottom],
    now: [newSafeArea.top, newSafeArea.bottom],
    scale,
  }
  const blocks = findPhotoGroups(layers)
  const inBlocks = new Set(blocks.flatMap(({ members, names }) => [...members, ...names.map(({ at }) => at)]))
  const boxes = [...layers.filter((_, at) => !inBlocks.has(at)), ...blocks]
  const stepOf = ({ id, x, y, w, h }: LayerBox): AdaptedLayer => {
    const isWide = w >= MIN_COVERING_FRACTION * oldSize.w
    if (isWide && h >= MIN_COVERING_FRACTION * oldSize.h)
      return { id, scale: 1, x: x * sx, y: y * sy, w: w * sx, h: h * sy }
    const top = adaptAlignedPosition(boxes, { at: y, size: h }, down, VERTICAL)
    if (isWide) return { id, scale, x: x * sx, y: top, w: w * sx, h: h * scale }
    const left =
      positionAlignedWithWidePhoto(boxes, { at: x, size: w }, across) ??
      adaptAlignedPosition(boxes, { at: x, size: w }, across, HORIZONTAL)
    // A column that reaches from the top edge to the bottom edge still does in the new format.
    if (touchesStart(y) && touchesEnd(y, h, oldSize.h))
      return { id, scale, x: left, y: y * sy, w: w * scale, h: h * sy }
    return { id, scale, x: left, y: top }
  }
  const steps = layers.map(stepOf)
  for (const block of blocks) {
    const step = stepOf(block)
    for (const at of block.members) steps[at] = placePhotoInGroup(block, step, layers[at]!)
    for (const { at, photo } of block.names)
      steps[at] = placeCaptionOfPhoto(layers[at]!, layers[photo]!, steps[photo]!)
  }
  const grounds = groupBy([...layers.keys()], (at) => indexOfBackground(layers, at, oldSize))
  const stayOn = (moved: ReadonlySet<number> = new Set()) => {
    for (const [ground, on] of grounds)
      if (ground >= 0) {
        const pair = [on, ground, moved.has(ground)] as const
        keepLayersOnBackground(layers, steps, pair, across, HORIZONTAL)
        keepLayersOnBackground(layers, steps, pair, down, VERTICAL)
      }
  }
  // Photos in a row or column were moved together. Now move the texts on each photo with it.
  stayOn(inBlocks)
  preventLayerOverlaps(layers, steps, down, VERTICAL)
  preventLayerOverlaps(layers, steps, across, HORIZONTAL)
  stayOn()
  for (const ground of grounds.keys())
    if (ground >= 0) extendPhotoUnderText(layers, steps, ground, grounds, down)
  return steps
}

/**
 * Extends a photo at the top or bottom edge of the post if texts on it would be covered by the platform's controls. The
 * photo grows towards the middle of the post, as far as there is free space, and its texts move with it.
 */
function extendPhotoUnderText(
  layers: readonly LayerBox[],
  adaptedLayers: readonly AdaptedLayer[],
  photoIndex: number,
  layerIndexesByBackground: ReadonlyMap<number, readonly number[]>,
  { from, to, old, now, scale }: AxisAdaptation,
): void {
  const [ground, base] = [layers[photoIndex]!, adaptedLayers[photoIndex]!]
  if (base.h === undefined) return
  const above = (at: number): number[] =>
    (layerIndexesByBackground.get(at) ?? []).flatMap((each) => [each, ...above(each)])
  const on = new Set(above(photoIndex))
  const height = (at: number) => adaptedLayers[at]!.h ?? layers[at]!.h * scale
  const isReadable = (at: number) => within(layers[at]!.y, layers[at]!.h, old, from)
  const safe = [...on].filter(isReadable)
  const others = [...layers.keys()].filter(
    (at) => at !== photoIndex && !on.has(at) && layers[at]!.h < MIN_COVERING_FRACTION * from,
  )
  const apart = KEPT_DISTANCE * to
  let by = 0
  if (touchesEnd(ground.y, ground.h, from)) {
    const over = Math.max(0, ...safe.map((at) => adaptedLayers[at]!.y + height(at) - to + now[1]))
    const before = others.filter((at) => layers[at]!.y < ground.y)
    const room = base.y - apart - Math.max(now[0], ...before.map((at) => adaptedLayers[at]!.y + height(at)))
    by = -Math.max(0, Math.min(over, room))
    base.y += by
  } else if (touchesStart(ground.y)) {
    const over = Math.max(0, ...safe.map((at) => now[0] - adaptedLayers[at]!.y))
    const behind = others.filter((at) => layers[at]!.y + layers[at]!.h > ground.y + ground.h)
    const room = Math.min(to - now[1], ...behind.map((at) => adaptedLayers[at]!.y)) - apart - base.y - base.h
    by = Math.max(0, Math.min(over, room))
  }
  base.h += Math.abs(by)
  for (const at of on) adaptedLayers[at]!.y += by
}

/** Returns the index of the photo or shape behind a layer, or -1. Layers that fill the whole post don't count. */
const indexOfBackground = (layers: readonly LayerBox[], at: number, from: Size): number =>
  layers.findLastIndex((ground, under) => {
    if (
      under >= at ||
      (ground.w >= MIN_COVERING_FRACTION * from.w && ground.h >= MIN_COVERING_FRACTION * from.h)
    )
      return false
    const { x, y, w, h } = layers[at]!
    const [right, bottom] = [x + w - ground.x - ground.w, y + h - ground.y - ground.h]
    return (
      x >= ground.x - TOUCH_TOLERANCE &&
      y >= ground.y - TOUCH_TOLERANCE &&
      right <= TOUCH_TOLERANCE &&
      bottom <= TOUCH_TOLERANCE
    )
  })

/**
 * Keeps layers on the photo or shape behind them, because white text may only be readable on a dark photo. If one of
 * the layers would leave the photo, all of them keep their position relative to it.
 */
function keepLayersOnBackground(
  layers: readonly LayerBox[],
  adaptedLayers: readonly AdaptedLayer[],
  [on, under, isMoved]: readonly [on: readonly number[], under: number, isMoved: boolean],
  { from, to, old, now, scale }: AxisAdaptation,
  axisProperties: AxisProperties,
): void {
  const [start, length] = axisProperties
  const [ground, base] = [layers[under]!, adaptedLayers[under]!]
  const room = base[length] ?? ground[length] * base.scale
  const [low, high] = [base[start], base[start] + room]
  const fitting = on
    .map((at) => ({
      box: layers[at]!,
      step: adaptedLayers[at]!,
      size: adaptedLayers[at]![length] ?? layers[at]![length] * scale,
    }))
    .filter(({ size }) => size <= room + TOUCH_TOLERANCE)
  const isOn = ({ step, size }: (typeof fitting)[number]) =>
    step[start] >= low - TOUCH_TOLERANCE && step[start] + size <= high + TOUCH_TOLERANCE
  if (!isMoved && fitting.every(isOn)) return
  const own = { from: ground[length], to: room, old: [0, 0], now: [0, 0], scale } as const
  const boxes = fitting.map(({ box }) => ({ ...box, [start]: box[start] - ground[start] }))
  for (const [at, { step }] of fitting.entries())
    step[start] =
      low +
      adaptAlignedPosition(boxes, { at: boxes[at]![start], size: boxes[at]![length] }, own, axisProperties)
  // Move texts away from the platform's controls, as far as possible without leaving the photo or touching its edge.
  const safe = fitting.filter(({ box }) => within(box[start], box[length], old, from))
  const over = Math.max(0, ...safe.map(({ step, size }) => step[start] + size - to + now[1]))
  const before = Math.max(0, ...safe.map(({ step }) => now[0] - step[start]))
  const edge = KEPT_DISTANCE * room
  const [toStart, toEnd] = [
    Math.min(...fitting.map(({ step }) => step[start] - low - edge)),
    Math.min(...fitting.map(({ step, size }) => high - edge - step[start] - size)),
  ]
  const by = over ? -Math.max(0, Math.min(over, toStart)) : Math.max(0, Math.min(before, toEnd))
  for (const { step } of fitting) step[start] += by
}

/**
 * Prevents layers from overlapping after they were moved towards different edges of the post. The layers keep their
 * order and, as far as possible, the distance between them. Layers that touch an edge aren't moved.
 */
function preventLayerOverlaps(
  layers: readonly LayerBox[],
  adaptedLayers: AdaptedLayer[],
  { from, to, now, scale }: AxisAdaptation,
  [start, length, beside, breadth]: AxisProperties,
): void {
  const stands = layers
    .map((box, at) => ({
      box,
      step: adaptedLayers[at]!,
      size: adaptedLayers[at]![length] ?? box[length] * scale,
    }))
    .filter(({ box }) => box[length] < MIN_COVERING_FRACTION * from)
    .sort((a, b) => a.box[start] - b.box[start])
  type Standing = (typeof stands)[number]
  const isFixed = ({ box }: Standing) => touchesStart(box[start]) || touchesEnd(box[start], box[length], from)
  const gap = ({ box: a }: Standing, { box: b }: Standing, apart: number) =>
    a[beside] < b[beside] + b[breadth] &&
    b[beside] < a[beside] + a[breadth] &&
    a[start] + a[length] <= b[start] + TOUCH_TOLERANCE
      ? Math.min(b[start] - a[start] - a[length], apart * from) * scale
      : null
  /**
   * For each layer, the layers that move with it. These are the layers that start at the same coordinate. If there are
   * none, these are the layers that end at the same coordinate.
   */
  const lined = stands.map((one) => {
    const free = stands.filter((each) => !isFixed(each))
    const on = (edge: (each: Standing) => number) =>
      free.filter((each) => Math.abs(edge(each) - edge(one)) <= TOUCH_TOLERANCE)
    const beginning = on(({ box }) => box[start])
    return beginning.length > 1 ? beginning : on(({ box }) => box[start] + box[length])
  })
  const shift = (at: number, by: number) => {
    for (const { step } of lined[at]!) step[start] += by
  }
  const goBehind = (band: number, apart: number) => {
    for (const [at, later] of stands.entries())
      for (const first of stands.slice(0, at)) {
        const room = gap(first, later, apart)
        if (room === null || isFixed(later)) continue
        const left = Math.min(...lined[at]!.map(({ step, size }) => to - band - size - step[start]))
        const behind = first.step[start] + first.size + room
        shift(at, Math.max(0, Math.min(behind - later.step[start], left)))
      }
  }
  goBehind(now[1], KEPT_DISTANCE)
  // If there isn't enough space, move the earlier layers towards the start, even under the platform's controls.
  for (const [at, first] of [...stands.entries()].reverse())
    for (const later of stands.slice(at + 1)) {
      const room = gap(first, later, MIN_DISTANCE)
      if (room === null || isFixed(first)) continue
      const left = Math.min(...lined[at]!.map(({ box, step }) => step[start] - box[start] * scale))
      const before = later.step[start] - first.size - room
      shift(at, Math.min(0, Math.max(before - first.step[start], -Math.max(0, left))))
    }
  // Text that overlaps a photo can't be read at all. Moving it under the platform's controls is better.
  goBehind(0, MIN_DISTANCE)
}

/** Returns the axis-aligned bounds of a layer in its parent's coordinates. */
export function boundsInParent(
  { m00, m01, m02, m10, m11, m12 }: Matrix,
  w: number,
  h: number,
): Omit<LayerBox, 'id'> {
  const xs = [0, w * m00, h * m01, w * m00 + h * m01]
  const ys = [0, w * m10, h * m11, w * m10 + h * m11]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x: x + m02, y: y + m12, w: Math.max(...xs) - x, h: Math.max(...ys) - y }
}
