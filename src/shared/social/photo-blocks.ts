import type { AdaptStep, LayerBox } from './adapt.ts'

/** Photos beside or under each other that make one picture, such as before and after. */

/** In the post's units: edges that lie so close to each other are one line. */
const LINED = 4
/** Photos that make one picture are no further apart than this share of the smaller one. */
const GAP = 0.25

interface Block extends LayerBox {
  /** Where its photos stand in the list of layers. */
  members: readonly number[]
}

const isLined = (a: number, b: number) => Math.abs(a - b) <= LINED

/** Whether `b` goes on where `a` ends, as high as that or as wide. */
function follows(a: LayerBox, b: LayerBox): boolean {
  const isNext = (gap: number, least: number) => gap >= -LINED && gap <= GAP * least
  return (
    (isLined(a.y, b.y) && isLined(a.h, b.h) && isNext(b.x - a.x - a.w, Math.min(a.w, b.w))) ||
    (isLined(a.x, b.x) && isLined(a.w, b.w) && isNext(b.y - a.y - a.h, Math.min(a.h, b.h)))
  )
}

function joined(a: Block, b: Block): Block {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  const [right, bottom] = [Math.max(a.x + a.w, b.x + b.w), Math.max(a.y + a.h, b.y + b.h)]
  return { id: a.id, x, y, w: right - x, h: bottom - y, members: [...a.members, ...b.members] }
}

/** The blocks of two photos or more. */
export function photoBlocks(layers: readonly LayerBox[]): Block[] {
  let blocks: Block[] = layers.flatMap((layer, at) => (layer.isPhoto ? [{ ...layer, members: [at] }] : []))
  const pair = () => {
    for (const a of blocks) for (const b of blocks) if (a !== b && follows(a, b)) return [a, b] as const
    return null
  }
  for (let found = pair(); found; found = pair()) {
    const [a, b] = found
    blocks = [...blocks.filter((each) => each !== a && each !== b), joined(a, b)]
  }
  return blocks.filter(({ members }) => members.length > 1)
}

/** Where a photo goes when its whole block takes a step. */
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
