import { effective } from '../../src/shared/document/index.ts'
import { isFrame, isSizedByContent } from '../../src/shared/document/kinds.ts'
import { boundsOf, IDENTITY } from '../../src/shared/geometry/matrix.ts'
import type { Matrix, StackCounterAlign, Vector } from '../../src/shared/schema/index.ts'
import { directionOfText } from '../../src/shared/text/direction.ts'
import type { Doc } from '../doc/doc.ts'
import { type DocNode, MOST_NESTED } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import { limited } from './flow.ts'
import { type Inputs, inputsOf } from './inputs.ts'

export type Kind = 'BOX' | 'TEXT' | 'GROUP' | 'ROW' | 'COLUMN' | 'GRID'

/** Left, top, right, bottom. */
export type Sides = readonly [number, number, number, number]
type Padding = Readonly<Record<'left' | 'top' | 'right' | 'bottom', number>>
const NO_SIDES: Sides = [0, 0, 0, 0]
const NOTHING: Vector = { x: 0, y: 0 }

const NO_CELLS: readonly Cell[] = []

export const kindOf = (layer: Layer): Kind => kindIn(inputsOf(layer))

function kindIn(inputs: Inputs): Kind {
  const { type } = inputs
  if (type === 'TEXT') return 'TEXT'
  if (isSizedByContent(inputs)) return 'GROUP'
  if (!isFrame(inputs)) return 'BOX'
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
  remeasure(doc: Doc, texts: Iterable<DocNode>): void
} = { inside: () => null, placed() {}, remeasure() {} }

/** A layer while its tree is laid out. Sides count in its own space, `y` in the parent's. */
export class Cell {
  readonly layer: Layer
  readonly inputs: Inputs
  readonly kind: Kind
  readonly record: Vector
  /** The recorded one; `place` gives the final. */
  transform: Matrix
  /** Turned or skewed: it takes part with its upright box, which is known only when both sides are. */
  readonly turned: boolean
  readonly inside: Inside | null
  /** Whether what it holds decides its width, its height. */
  readonly hugsWidth: boolean
  readonly hugsHeight: boolean
  /** Least and greatest size; 0 for none. */
  readonly min: Vector
  readonly max: Vector
  /** Its share of free room along a flow that it stands in, and its own alignment across. */
  grow = 0
  self: StackCounterAlign = 'AUTO'
  width = 0
  height = 0
  naturalWidth = -1
  naturalHeight = -1
  /** A height that stands before the widths do; −1 when it follows from them. */
  tall = -1
  /** The width for which the children's widths were last set. −1 when those may have changed since. */
  childrenWidth = -1
  /** A group's box as its content makes it. */
  fitted: Vector | null = null
  /** Both sides are final, whatever the parent does. */
  settled = false
  /** Outside its box, where strokes take room. */
  outer: Sides = NO_SIDES
  /** Where the top of the upright box goes. */
  y = 0
  /** Wrapped lines: index of the first child of each. */
  lines: number[] | null = null
  private ownKids: readonly Cell[] | null = null
  private ownFlow: readonly Cell[] | null = null
  private ownPadding: Padding | null = null

  constructor(
    layer: Layer,
    /** How many cells lie around it. */
    readonly depth = 0,
    /** Only tried out, at a width that it may not get. */
    readonly isTrial = false,
  ) {
    const inputs = inputsOf(layer)
    const kind = kindIn(inputs)
    this.layer = layer
    this.inputs = inputs
    this.kind = kind
    this.record = inputs.size ?? NOTHING
    this.transform = inputs.transform ?? IDENTITY
    // whoever puts a layer back into a turned frame counts with some last digits
    this.turned = Math.abs(this.transform.m01) > 1e-9 || Math.abs(this.transform.m10) > 1e-9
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
  }

  /** Sets the height to lay out for. A different height may change the children's widths. */
  setTall(height: number) {
    if (height === this.tall) return
    this.tall = height
    this.childrenWidth = -1
  }

  /** Its inside is a piece of its own, which doesn't count around it: the box is the recorded one. */
  get isCut(): boolean {
    return this.depth === MOST_NESTED && !this.inside && this.layer.children.length > 0
  }

  get kids(): readonly Cell[] {
    if (this.ownKids) return this.ownKids
    const children = this.inside || this.depth === MOST_NESTED ? NO_CELLS : this.layer.children
    if (!children.length) return (this.ownKids = NO_CELLS)
    const depth = this.depth + 1
    return (this.ownKids = (children as readonly Layer[]).map(
      (layer) => new Cell(layer, depth, this.isTrial),
    ))
  }

  /** Children that the flow or grid places. */
  get flow(): readonly Cell[] {
    if (this.ownFlow) return this.ownFlow
    const { kids } = this
    const flow = kids.every(flows) ? kids : kids.filter(flows)
    const spaced = this.inputs.bordersTakeSpace
    for (const kid of flow) {
      kid.grow = Math.max(0, kid.inputs.stackChildPrimaryGrow ?? 0)
      kid.self = kid.inputs.stackChildAlignSelf ?? 'AUTO'
      if (spaced) kid.outer = strokeSides(kid.layer, 'OUTSIDE')
    }
    return (this.ownFlow = flow)
  }

  /** With the part of its own strokes that takes room inside. */
  get padding(): Padding {
    if (this.ownPadding) return this.ownPadding
    const { inputs } = this
    const stroke = inputs.bordersTakeSpace ? strokeSides(this.layer, 'INSIDE') : NO_SIDES
    this.ownPadding = {
      left: effective(inputs, 'stackHorizontalPadding') + stroke[0],
      top: effective(inputs, 'stackVerticalPadding') + stroke[1],
      right: effective(inputs, 'stackPaddingRight') + stroke[2],
      bottom: effective(inputs, 'stackPaddingBottom') + stroke[3],
    }
    return this.ownPadding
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

  /** Whether a variable gives it a side or a place. */
  isBound(field: 'WIDTH' | 'HEIGHT' | 'X_POSITION' | 'Y_POSITION'): boolean {
    const bound = this.layer.get('parameterConsumptionMap')?.entries
    return !!bound?.some(({ variableField }) => variableField === field)
  }

  /** A text as large as its words grows away from the side on which they stand. */
  keepSide() {
    const { record, layer, width, height, transform: m } = this
    if (record === NOTHING) return
    const more = (hugs: boolean, was: number, is: number) =>
      hugs && Math.abs(is - was) > 0.001 ? is - was : 0
    const [wider, higher] = [more(this.hugsWidth, record.x, width), more(this.hugsHeight, record.y, height)]
    const x = wider && wider * shareAcross(layer)
    const y = higher && higher * shareDown(layer)
    if (x || y)
      this.transform = { ...m, m02: m.m02 - m.m00 * x - m.m01 * y, m12: m.m12 - m.m10 * x - m.m11 * y }
  }

  /** One side in proportion to the other's length. */
  proportional(axis: 'x' | 'y', length: number): number {
    const { layer, fitted } = this
    const record = fitted ?? this.record
    const [across, own, other] =
      axis === 'x' ? (['y', 'WIDTH', 'HEIGHT'] as const) : (['x', 'HEIGHT', 'WIDTH'] as const)
    if (length === record[across] || !(record[across] > 0) || this.isBound(own)) return record[axis]
    // a variable's size that something overrules doesn't belong to the recorded other side
    const size = (!fitted && this.isBound(other) && layer.node.rec.size) || record
    return (size[axis] * length) / size[across]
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

/** Which part of the free room lies before a text's lines. */
function shareAcross(text: Layer): number {
  const align = text.get('textAlignHorizontal') ?? 'LEFT'
  if (align === 'JUSTIFIED') return directionOfText(text.get('textData')) === 'RTL' ? 1 : 0
  return align === 'CENTER' ? 0.5 : align === 'RIGHT' ? 1 : 0
}
/** Which part of it lies above them. */
export function shareDown(text: Layer): number {
  const align = text.get('textAlignVertical')
  return align === 'CENTER' ? 0.5 : align === 'BOTTOM' ? 1 : 0
}

const flows = ({ inputs }: Cell) => inputs.visible !== false && inputs.stackPositioning !== 'ABSOLUTE'

/** How far a layer's visible stroke reaches over its edges, or into its box. */
function strokeSides(layer: Layer, part: 'INSIDE' | 'OUTSIDE'): Sides {
  if (!layer.get('strokePaints').some((paint) => paint.visible !== false)) return NO_SIDES
  const align = layer.get('strokeAlign')
  const share = align === 'CENTER' ? 0.5 : align === part ? 1 : 0
  if (!share) return NO_SIDES
  const weight = layer.get('strokeWeight')
  if (!layer.get('borderStrokeWeightsIndependent')) {
    const all = weight * share
    return [all, all, all, all]
  }
  return [
    layer.get('borderLeftWeight') * share,
    layer.get('borderTopWeight') * share,
    layer.get('borderRightWeight') * share,
    layer.get('borderBottomWeight') * share,
  ]
}
