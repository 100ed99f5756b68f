import type { AdaptStep, LayerBox } from './adapt.ts'
import { ACROSS, type Along, DOWN } from './along.ts'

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
interface Block extends LayerBox {
  /** Indexes of the photos in the list of layers. */
  members: readonly number[]
  names: readonly Name[]
}

/**
 * A text that belongs to a photo, such as a person's name. It is below a photo in a row, or next to a photo in a
 * column.
 */
interface Name {
  /** Index of the text in the list of layers. */
  at: number
  /** Index of the photo in the list of layers. */
  photo: number
}

const isLined = (a: number, b: number) => Math.abs(a - b) <= LINED

/** Whether `b` is directly to the right of `a` with the same height, or directly below `a` with the same width. */
function follows(a: LayerBox, b: LayerBox): boolean {
  const isNext = (gap: number, least: number) => gap >= -LINED && gap <= GAP * least
  return (
    (isLined(a.y, b.y) && isLined(a.h, b.h) && isNext(b.x - a.x - a.w, Math.min(a.w, b.w))) ||
    (isLined(a.x, b.x) && isLined(a.w, b.w) && isNext(b.y - a.y - a.h, Math.min(a.h, b.h)))
  )
}

function around(a: LayerBox, b: LayerBox): LayerBox {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  const [right, bottom] = [Math.max(a.x + a.w, b.x + b.w), Math.max(a.y + a.h, b.y + b.h)]
  return { id: a.id, x, y, w: right - x, h: bottom - y }
}

/** Finds the texts that belong to the photos of a block. Several texts in succession can belong to the same photo. */
function namesIn(layers: readonly LayerBox[], members: readonly number[]): Name[] {
  const names = new Map<number, number>()
  const take = (boxes: readonly LayerBox[], [start, length, beside, breadth]: Along) => {
    const behind = [...boxes.entries()].sort(([, a], [, b]) => a[start] - b[start])
    for (const photo of members) {
      const own = boxes[photo]!
      const isBeside = (at: number) =>
        at !== photo && isLined(boxes[at]![start], own[start]) && isLined(boxes[at]![length], own[length])
      if (!members.some(isBeside)) continue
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
  take(layers, DOWN)
  take(layers, ACROSS)
  // Texts can also be to the left of a column's photos.
  const mirrored = layers.map((each) => ({ ...each, x: -each.x - each.w }))
  take(mirrored, ACROSS)
  return [...names].map(([at, photo]) => ({ at, photo }))
}

/** Returns the groups of two or more photos that belong together, with their texts. */
export function photoBlocks(layers: readonly LayerBox[]): Block[] {
  let blocks = layers.flatMap((layer, at) => (layer.isPhoto ? [{ ...layer, members: [at] }] : []))
  const pair = () => {
    for (const a of blocks) for (const b of blocks) if (a !== b && follows(a, b)) return [a, b] as const
    return null
  }
  for (let found = pair(); found; found = pair()) {
    const [a, b] = found
    const both = { ...around(a, b), members: [...a.members, ...b.members] }
    blocks = [...blocks.filter((each) => each !== a && each !== b), both]
  }
  return blocks
    .filter(({ members }) => members.length > 1)
    .map((block) => {
      const names = namesIn(layers, block.members)
      const box = names.reduce<LayerBox>((all, { at }) => around(all, layers[at]!), block)
      return { ...box, members: block.members, names }
    })
}

/** Returns the new position and size of a photo when its whole block moves to the position in `step`. */
export function stepInBlock(block: LayerBox, step: AdaptStep, { id, x, y, w, h }: LayerBox): AdaptStep {
  const across = step.w === undefined ? step.scale : step.w / block.w
  const down = step.h === undefined ? step.scale : step.h / block.h
  return {
    id,
    scale: step.scale,
    x: step.x + (x - block.x) * across,
    y: step.y + (y - block.y) * down,
    ...(step.w !== undefined && { w: w * across }),
    ...(step.h !== undefined && { h: h * down }),
  }
}
