import type { Matrix, NodeType, StackCounterAlign, Vector } from '../../src/shared/schema/index.ts'
import { boundsOf } from '../doc/matrix.ts'
import type { Layer } from '../layer.ts'
import { limited } from './flow.ts'

export type Kind = 'BOX' | 'TEXT' | 'GROUP' | 'ROW' | 'COLUMN' | 'GRID'

/** Left, top, right, bottom. */
export type Sides = readonly [number, number, number, number]
const NO_SIDES: Sides = [0, 0, 0, 0]
const NO_LIMIT: Vector = { x: 0, y: 0 }

const GROUPS = new Set<NodeType>(['GROUP', 'BOOLEAN_OPERATION', 'TRANSFORM'])
const FRAMES = new Set<NodeType>(['FRAME', 'SYMBOL', 'INSTANCE'])

export function kindOf(layer: Layer): Kind {
  const type = layer.get('type')
  if (type === 'TEXT') return 'TEXT'
  if (GROUPS.has(type)) return 'GROUP'
  if (!FRAMES.has(type)) return 'BOX'
  if (type === 'FRAME' && layer.get('resizeToFit')) return 'GROUP'
  const mode = layer.get('stackMode')
  return mode === 'HORIZONTAL' ? 'ROW' : mode === 'VERTICAL' ? 'COLUMN' : mode === 'GRID' ? 'GRID' : 'BOX'
}

/**
 * What an instance shows is laid out apart from what lies around it, once for all equal instances. Outside it is one
 * box with a natural size.
 */
export interface Inside {
  width(): number
  height(width: number): number
  baseline(width: number, height: number): number
}

/** `engine/components` fills this in. */
export const instances: {
  inside(layer: Layer): Inside | null
  /** An instance got its box: layers of its own that fill a slot take their places. */
  placed(layer: Layer): void
} = { inside: () => null, placed() {} }

/** A layer while its tree is laid out. Sides count in its own space, `x` and `y` in the parent's. */
export class Cell {
  readonly layer: Layer
  readonly kind: Kind
  readonly record: Vector
  /** The recorded one; `place` gives the final. */
  transform: Matrix
  /** Turned or skewed: it takes part with its upright box, which is known only when both sides are. */
  readonly turned: boolean
  readonly inside: Inside | null
  width = 0
  height = 0
  naturalWidth = -1
  naturalHeight = -1
  /** A height that stands before the widths do; −1 when it follows from them. */
  tall = -1
  /** A group's box as its content makes it. */
  fitted: Vector | null = null
  /** Both sides are final, whatever the parent does. */
  settled = false
  /** Outside its box, where strokes take room. */
  outer: Sides = NO_SIDES
  /** Where the upright box goes. */
  x = 0
  y = 0
  #kids: Cell[] | null = null
  #flow: Cell[] | null = null
  #grow = -1
  #self: StackCounterAlign | null = null
  #limits: { min: Vector; max: Vector } | null = null
  /** Wrapped lines: index of the first child of each. */
  lines: number[] | null = null

  constructor(layer: Layer) {
    this.layer = layer
    this.kind = kindOf(layer)
    this.record = layer.get('size')
    this.transform = layer.get('transform')
    this.inside = layer.get('type') === 'INSTANCE' ? instances.inside(layer) : null
    this.turned = this.transform.m01 !== 0 || this.transform.m10 !== 0
  }

  get kids(): readonly Cell[] {
    this.#kids ??= this.inside ? [] : this.layer.children.map((child) => new Cell(child))
    return this.#kids
  }

  /** Children that the flow or grid places. */
  get flow(): readonly Cell[] {
    this.#flow ??= this.kids.filter(
      ({ layer }) => layer.get('visible') && layer.get('stackPositioning') !== 'ABSOLUTE',
    )
    return this.#flow
  }

  /** The upright box around it, strokes that take room included. */
  get roomX(): number {
    const { m00, m01 } = this.transform
    const own = this.turned ? Math.abs(m00) * this.width + Math.abs(m01) * this.height : this.width
    return own + this.outer[0] + this.outer[2]
  }
  get roomY(): number {
    const { m10, m11 } = this.transform
    const own = this.turned ? Math.abs(m10) * this.width + Math.abs(m11) * this.height : this.height
    return own + this.outer[1] + this.outer[3]
  }

  /** Its share of free room along the flow. */
  get grow(): number {
    if (this.#grow < 0) this.#grow = Math.max(0, this.layer.get('stackChildPrimaryGrow') ?? 0)
    return this.#grow
  }

  /** Its own alignment across the flow. */
  get self(): StackCounterAlign {
    this.#self ??= this.layer.get('stackChildAlignSelf')
    return this.#self
  }

  /** Least and greatest size; 0 for none. */
  get limits(): { min: Vector; max: Vector } {
    this.#limits ??= {
      min: this.layer.get('minSize')?.value ?? NO_LIMIT,
      max: this.layer.get('maxSize')?.value ?? NO_LIMIT,
    }
    return this.#limits
  }

  limit(axis: 'x' | 'y', side: number): number {
    const { min, max } = this.limits
    return min === NO_LIMIT && max === NO_LIMIT ? side : limited(side, { min: min[axis], max: max[axis] })
  }

  /** Moves it so that its upright box, outer strokes included, begins at (x, y). */
  moveTo(x: number, y: number) {
    const { m00, m01, m10, m11 } = this.transform
    let dx = 0
    let dy = 0
    if (this.turned || m00 < 0 || m11 < 0) {
      const box = boundsOf({ m00, m01, m02: 0, m10, m11, m12: 0 }, 0, 0, this.width, this.height)
      dx = box.x
      dy = box.y
    }
    this.transform = { m00, m01, m02: x + this.outer[0] - dx, m10, m11, m12: y + this.outer[1] - dy }
  }
}

/** Paddings with the part of the container's own strokes that takes room inside. */
export function paddingOf({ layer }: Cell): Sides {
  const left = layer.get('stackHorizontalPadding') ?? 0
  const top = layer.get('stackVerticalPadding') ?? 0
  const right = layer.get('stackPaddingRight') ?? left
  const bottom = layer.get('stackPaddingBottom') ?? top
  if (!layer.get('bordersTakeSpace')) return [left, top, right, bottom]
  const [l, t, r, b] = strokeSides(layer, 'INSIDE')
  return [left + l, top + t, right + r, bottom + b]
}

/** How far a layer's visible stroke reaches over its edges, or into its box. */
export function strokeSides(layer: Layer, part: 'INSIDE' | 'OUTSIDE'): Sides {
  if (!layer.get('strokePaints').some((paint) => paint.visible !== false)) return NO_SIDES
  const align = layer.get('strokeAlign') ?? 'INSIDE'
  const share = align === 'CENTER' ? 0.5 : align === part ? 1 : 0
  if (!share) return NO_SIDES
  const weight = layer.get('strokeWeight') ?? 1
  if (!layer.get('borderStrokeWeightsIndependent')) {
    const all = weight * share
    return [all, all, all, all]
  }
  return [
    (layer.get('borderLeftWeight') ?? weight) * share,
    (layer.get('borderTopWeight') ?? weight) * share,
    (layer.get('borderRightWeight') ?? weight) * share,
    (layer.get('borderBottomWeight') ?? weight) * share,
  ]
}
