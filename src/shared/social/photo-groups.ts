import type { AdaptedLayer, LayerBox } from './adapt-post.ts'
import { type AxisProperties, HORIZONTAL, VERTICAL } from './axis-properties.ts'

/**
 * Finds neighbouring photos in a post that belong together, such as "before" and "after". Each group of them is called
 * a block.
 */

/** Edges within this distance of each other count as aligned. In the post's units. */
const LINED = 4
/** Largest distance between photos that belong together, as a fraction of the smaller photo's length. */
const GAP = 0.25

/** Largest distance between a photo and its caption, as a fraction of the photo's length. */
const NAME_GAP = 0.125

/** A group of photos with their captions. `x`, `y`, `w` and `h` are the bounds of the whole group. */
interface PhotoGroup extends LayerBox {
  /** Indexes of the photos in the list of layers. */
  members: readonly number[]
  names: readonly PhotoCaption[]
}

/**
 * A text that belongs to a photo, such as a person's name. It is below a photo in a row, or next to a photo in a
 * column.
 */
interface PhotoCaption {
  /** Index of the text in the list of layers. */
  at: number
  /** Index of the photo in the list of layers. */
  photo: number
}

const isAligned = (a: number, b: number) => Math.abs(a - b) <= LINED

/** Whether `b` is directly to the right of `a` with the same height, or directly below `a` with the same width. */
function isNextPhoto(a: LayerBox, b: LayerBox): boolean {
  const isNext = (gap: number, least: number) => gap >= -LINED && gap <= GAP * least
  return (
    (isAligned(a.y, b.y) && isAligned(a.h, b.h) && isNext(b.x - a.x - a.w, Math.min(a.w, b.w))) ||
    (isAligned(a.x, b.x) && isAligned(a.w, b.w) && isNext(b.y - a.y - a.h, Math.min(a.h, b.h)))
  )
}

function boundsOfBoth(a: LayerBox, b: LayerBox): LayerBox {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  const [right, bottom] = [Math.max(a.x + a.w, b.x + b.w), Math.max(a.y + a.h, b.y + b.h)]
  return { id: a.id, x, y, w: right - x, h: bottom - y }
}

/** Finds the texts that belong to the photos of a block. Several texts in succession can belong to the same photo. */
function findCaptions(layers: readonly LayerBox[], photoIndexes: readonly number[]): PhotoCaption[] {
  const names = new Map<number, number>()
  const take = (boxes: readonly LayerBox[], [start, length, beside, breadth]: AxisProperties) => {
    const behind = [...boxes.entries()].sort(([, a], [, b]) => a[start] - b[start])
    for (const photo of photoIndexes) {
      const own = boxes[photo]!
      const isBeside = (at: number) =>
        at !== photo && isAligned(boxes[at]![start], own[start]) && isAligned(boxes[at]![length], own[length])
      if (!photoIndexes.some(isBeside)) continue
      let end = own[start] + own[length]
      for (const [at, each] of behind) {
        const gap = each[start] - end
        const isWithin =
          each[beside] >= own[beside] - LINED &&
          each[beside] + each[breadth] <= own[beside] + own[breadth] + LINED
        if (each.isPhoto || names.has(at) || !isWithin || gap < 0 || gap > NAME_GAP * own[length]) continue
        names.set(at, photo)
        end = each[start] + each[length]
      }
    }
  }
  take(layers, VERTICAL)
  take(layers, HORIZONTAL)
  // Texts can also be to the left of a column's photos.
  const mirrored = layers.map((each) => ({ ...each, x: -each.x - each.w }))
  take(mirrored, HORIZONTAL)
  return [...names].map(([at, photo]) => ({ at, photo }))
}

/** Returns the groups of two or more photos that belong together, with their texts. */
export function findPhotoGroups(layers: readonly LayerBox[]): PhotoGroup[] {
  let blocks = layers.flatMap((layer, at) => (layer.isPhoto ? [{ ...layer, members: [at] }] : []))
  const pair = () => {
    for (const a of blocks) for (const b of blocks) if (a !== b && isNextPhoto(a, b)) return [a, b] as const
    return null
  }
  for (let found = pair(); found; found = pair()) {
    const [a, b] = found
    const both = { ...boundsOfBoth(a, b), members: [...a.members, ...b.members] }
    blocks = [...blocks.filter((each) => each !== a && each !== b), both]
  }
  return blocks
    .filter(({ members }) => members.length > 1)
    .map((block) => {
      const names = findCaptions(layers, block.members)
      const box = names.reduce<LayerBox>((all, { at }) => boundsOfBoth(all, layers[at]!), block)
      return { ...box, members: block.members, names }
    })
}

/** Returns the new position and size of a photo when its whole block moves to the position in `groupStep`. */
export function placePhotoInGroup(
  group: LayerBox,
  groupStep: AdaptedLayer,
  { id, x, y, w, h }: LayerBox,
): AdaptedLayer {
  const across = groupStep.w === undefined ? groupStep.scale : groupStep.w / group.w
  const down = groupStep.h === undefined ? groupStep.scale : groupStep.h / group.h
  return {
    id,
    scale: groupStep.scale,
    x: groupStep.x + (x - group.x) * across,
    y: groupStep.y + (y - group.y) * down,
    ...(groupStep.w !== undefined && { w: w * across }),
    ...(groupStep.h !== undefined && { h: h * down }),
  }
}
