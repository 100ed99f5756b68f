import type { AdaptedLayer, LayerBox } from './adapt-post.ts'
import { type AxisProperties, HORIZONTAL, VERTICAL } from './axis-properties.ts'

/** Finds neighbouring photos in a post that belong together, such as "before" and "after". */

/** Edges within this distance of each other count as aligned. In the post's units. */
const LINED = 4
/** Largest distance between photos that belong together, as a fraction of the smaller photo's width or height. */
const GAP = 0.25

/** Largest distance between a photo and its caption, as a fraction of the photo's width or height. */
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

/**
 * Whether `candidate` is directly to the right of `photo` with the same height, or directly below `photo` with the same
 * width.
 */
function isNextInGrid(photo: LayerBox, candidate: LayerBox): boolean {
  const isNext = (gap: number, least: number) => gap >= -LINED && gap <= GAP * least
  return (
    (isAligned(photo.y, candidate.y) &&
      isAligned(photo.h, candidate.h) &&
      isNext(candidate.x - photo.x - photo.w, Math.min(photo.w, candidate.w))) ||
    (isAligned(photo.x, candidate.x) &&
      isAligned(photo.w, candidate.w) &&
      isNext(candidate.y - photo.y - photo.h, Math.min(photo.h, candidate.h)))
  )
}

function unionBounds(a: LayerBox, b: LayerBox): LayerBox {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  const [right, bottom] = [Math.max(a.x + a.w, b.x + b.w), Math.max(a.y + a.h, b.y + b.h)]
  return { id: a.id, x, y, w: right - x, h: bottom - y }
}

/** Finds the captions of a group of photos. Several texts in succession can belong to the same photo. */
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
  // In a column of photos, the captions can also be to the left. Mirror the layers to find these too.
  const mirrored = layers.map((each) => ({ ...each, x: -each.x - each.w }))
  take(mirrored, HORIZONTAL)
  return [...names].map(([at, photo]) => ({ at, photo }))
}

/** Returns the groups of two or more photos that belong together, with their texts. */
export function findPhotoGroups(layers: readonly LayerBox[]): PhotoGroup[] {
  let blocks = layers.flatMap((layer, at) => (layer.isPhoto ? [{ ...layer, members: [at] }] : []))
  const pair = () => {
    for (const a of blocks) for (const b of blocks) if (a !== b && isNextInGrid(a, b)) return [a, b] as const
    return null
  }
  for (let found = pair(); found; found = pair()) {
    const [a, b] = found
    const both = { ...unionBounds(a, b), members: [...a.members, ...b.members] }
    blocks = [...blocks.filter((each) => each !== a && each !== b), both]
  }
  return blocks
    .filter(({ members }) => members.length > 1)
    .map((block) => {
      const names = findCaptions(layers, block.members)
      const box = names.reduce<LayerBox>((all, { at }) => unionBounds(all, layers[at]!), block)
      return { ...box, members: block.members, names }
    })
}

/** Returns the new position and size of a photo when its whole group moves to the position in `adaptedGroup`. */
export function placePhotoInGroup(
  group: LayerBox,
  adaptedGroup: AdaptedLayer,
  { id, x, y, w, h }: LayerBox,
): AdaptedLayer {
  const across = adaptedGroup.w === undefined ? adaptedGroup.scale : adaptedGroup.w / group.w
  const down = adaptedGroup.h === undefined ? adaptedGroup.scale : adaptedGroup.h / group.h
  return {
    id,
    scale: adaptedGroup.scale,
    x: adaptedGroup.x + (x - group.x) * across,
    y: adaptedGroup.y + (y - group.y) * down,
    ...(adaptedGroup.w !== undefined && { w: w * across }),
    ...(adaptedGroup.h !== undefined && { h: h * down }),
  }
}
