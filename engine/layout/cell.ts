import type { StackCounterAlign, Vector } from '../../src/shared/schema/index.ts'
import { boundsOf, IDENTITY } from '../doc/matrix.ts'
import type { Doc } from '../kernel.ts'
import type { Layer, Node } from '../layer.ts'
import { limited } from './flow.ts'
import type { GridCells } from './gridCells.ts'
import { type Inputs, inputsOf } from './inputs.ts'

export type Kind = 'BOX' | 'TEXT' | 'GROUP' | 'ROW' | 'COLUMN' | 'GRID'

/** Left, top, right, bottom. */
export type Sides = readonly [number, number, number, number]
type Padding = Readonly<Record<'left' | 'top' | 'right' | 'bottom', number>>
const NO_SIDES: Sides = [0, 0, 0, 0]
const NOTHING: Vector = { x: 0, y: 0 }

const NO_LAYERS: readonly Layer[] = []

export const kindOf = (layer: Layer): Kind => kindIn(inputsOf(layer))

function kindIn(inputs: Inputs): Kind {
  const { type } = inputs
  if (type === 'TEXT') return 'TEXT'
  if (type === 'GROUP' || type === 'BOOLEAN_OPERATION' || type === 'TRANSFORM') return 'GROUP'
  if (type !== 'FRAME' && type !== 'SYMBOL' && type !== 'INSTANCE') return 'BOX'
  if (type === 'FRAME' && inputs.resizeToFit) return 'GROUP'
  const mode = inputs.stackMode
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
  /** These texts of components measure otherwise now, though no record changed. */
  remeasure(doc: Doc, texts: Iterable<Node>): void
} = { inside: () => null, placed() {}, remeasure() {} }

/**
 * A layer while its tree is laid out. Sides count in its own space, `y` in the parent's. It is good only until its
 * `Cells` are given back.
 */
export class Cell {
  layer!: Layer
  inputs!: Inputs
  kind: Kind = 'BOX'
  record = NOTHING
  /** The recorded one; `place` gives the final. */
  transform = IDENTITY
  /** Turned or skewed: it takes part with its upright box, which is known only when both sides are. */
  turned = false
  inside: Inside | null = null
  /** Whether what it holds decides its width, its height. */
  hugsWidth = false
  hugsHeight = false
  /** Least and greatest size; 0 for none. */
  min = NOTHING
  max = NOTHING
  /** Its share of free room along a flow that it stands in, and its own alignment across. */
  grow = 0
  self: StackCounterAlign = 'AUTO'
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
  outer = NO_SIDES
  /** Where the top of the upright box goes. */
  y = 0
  /** Wrapped lines: index of the first child of each. */
  lines: number[] | null = null
  grid: GridCells | null = null
  readonly #kids: Cell[] = []
  #hasKids = false
  #flow: readonly Cell[] | null = null
  readonly #padding = { left: 0, top: 0, right: 0, bottom: 0 }
  #hasPadding = false

  constructor(private readonly cells: Cells) {}

  begin(layer: Layer): this {
    const inputs = inputsOf(layer)
    const kind = kindIn(inputs)
    this.layer = layer
    this.inputs = inputs
    this.kind = kind
    this.record = inputs.size ?? NOTHING
    this.transform = inputs.transform ?? IDENTITY
    this.turned = this.transform.m01 !== 0 || this.transform.m10 !== 0
    this.inside = inputs.type === 'INSTANCE' ? instances.inside(layer) : null
    this.min = inputs.minSize?.value ?? NOTHING
    this.max = inputs.maxSize?.value ?? NOTHING
    if (kind === 'BOX') this.hugsWidth = this.hugsHeight = false
    else if (kind === 'TEXT') {
      const resizes = inputs.textAutoResize ?? 'NONE'
      this.hugsHeight = resizes !== 'NONE'
      this.hugsWidth = resizes === 'WIDTH_AND_HEIGHT'
    } else {
      const along = inputs.stackPrimarySizing !== 'FIXED'
      const across = (inputs.stackCounterSizing ?? 'FIXED') !== 'FIXED'
      this.hugsHeight = kind === 'COLUMN' ? along : across
      this.hugsWidth = kind === 'COLUMN' ? across : along
    }
    this.grow = 0
    this.self = 'AUTO'
    this.width = this.height = this.y = 0
    this.naturalWidth = this.naturalHeight = this.tall = -1
    this.fitted = null
    this.settled = false
    this.outer = NO_SIDES
    this.lines = null
    this.grid = null
    this.#hasKids = this.#hasPadding = false
    this.#flow = null
    return this
  }

  get kids(): readonly Cell[] {
    const kids = this.#kids
    if (this.#hasKids) return kids
    this.#hasKids = true
    const children: readonly Layer[] = this.inside ? NO_LAYERS : this.layer.children
    kids.length = children.length
    for (let i = 0; i < children.length; i++) kids[i] = this.cells.of(children[i]!)
    return kids
  }

  /** Children that the flow or grid places. */
  get flow(): readonly Cell[] {
    if (this.#flow) return this.#flow
    const { kids } = this
    const flow = kids.every(flows) ? kids : kids.filter(flows)
    const spaced = this.inputs.bordersTakeSpace
    for (const kid of flow) {
      kid.grow = Math.max(0, kid.inputs.stackChildPrimaryGrow ?? 0)
      kid.self = kid.inputs.stackChildAlignSelf ?? 'AUTO'
      if (spaced) kid.outer = strokeSides(kid.layer, 'OUTSIDE')
    }
    return (this.#flow = flow)
  }

  /** With the part of its own strokes that takes room inside. */
  get padding(): Padding {
    const padding = this.#padding
    if (this.#hasPadding) return padding
    this.#hasPadding = true
    const { inputs } = this
    const left = inputs.stackHorizontalPadding ?? 0
    const top = inputs.stackVerticalPadding ?? 0
    const stroke = inputs.bordersTakeSpace ? strokeSides(this.layer, 'INSIDE') : NO_SIDES
    padding.left = left + stroke[0]
    padding.top = top + stroke[1]
    padding.right = (inputs.stackPaddingRight ?? left) + stroke[2]
    padding.bottom = (inputs.stackPaddingBottom ?? top) + stroke[3]
    return padding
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

  limit(axis: 'x' | 'y', side: number): number {
    const { min, max } = this
    return min === NOTHING && max === NOTHING ? side : limited(side, { min: min[axis], max: max[axis] })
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
    const m02 = x + this.outer[0] - dx
    const m12 = y + this.outer[1] - dy
    this.y = y
    if (m02 === this.transform.m02 && m12 === this.transform.m12) return
    // most layers stay where they are, and whoever gets the same matrix again needn't compare it
    const laid = this.layer.laid.transform
    const stays = laid.m02 === m02 && laid.m12 === m12 && laid.m00 === m00 && laid.m11 === m11
    this.transform = stays && laid.m01 === m01 && laid.m10 === m10 ? laid : { m00, m01, m02, m10, m11, m12 }
  }
}

/** Larger trees are rare, and their cells would keep much memory. */
const MOST_KEPT = 4096

/**
 * Each layout of a tree takes its cells from here and gives them back. A step over a thousand layers lays out as many
 * trees, and making new cells for each costs more than laying them out.
 */
export class Cells {
  readonly #made: Cell[] = []
  #taken = 0

  /** The cell of one layer, for good. */
  static readonly one = (layer: Layer): Cell => new Cells().of(layer)

  of(layer: Layer): Cell {
    const at = this.#taken
    if (at === MOST_KEPT) return new Cell(this).begin(layer)
    this.#taken++
    return (this.#made[at] ??= new Cell(this)).begin(layer)
  }

  /** Gives back what `use` takes. One layout may start another. */
  lend<T>(layer: Layer, use: (cell: Cell) => T): T {
    const before = this.#taken
    try {
      return use(this.of(layer))
    } finally {
      this.#taken = before
    }
  }
}

const flows = ({ inputs }: Cell) => inputs.visible !== false && inputs.stackPositioning !== 'ABSOLUTE'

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
