import { valueOrDefault } from '../../src/shared/document/index.ts'
import { isFrame, isSizedByContent } from '../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { Matrix, StackCounterAlign, Vector } from '../../src/shared/schema/index.ts'
import { spaceShareAboveLines, spaceShareLeftOfLines } from '../../src/shared/text/free-space.ts'
import type { Doc } from '../doc/doc.ts'
import { type DocNode, MAX_NESTING } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import { clampLength } from './distribute.ts'
import { type Inputs, layoutFieldsOf } from './layout-fields.ts'

export type LayoutKind = 'BOX' | 'TEXT' | 'GROUP' | 'ROW' | 'COLUMN' | 'GRID'

/** Lengths on the four sides of a box: left, top, right, bottom. */
export type SideLengths = readonly [number, number, number, number]
type Padding = Readonly<Record<'left' | 'top' | 'right' | 'bottom', number>>
const NO_SIDES: SideLengths = [0, 0, 0, 0]
const ZERO_SIZE: Vector = { x: 0, y: 0 }

const NO_CELLS: readonly LayoutCell[] = []

export const layoutKindOf = (layer: Layer): LayoutKind => layoutKindFrom(layoutFieldsOf(layer))

function layoutKindFrom(inputs: Inputs): LayoutKind {
  const { type } = inputs
  if (type === 'TEXT') return 'TEXT'
  if (isSizedByContent(inputs)) return 'GROUP'
  if (!isFrame(inputs)) return 'BOX'
  const mode = inputs.stackMode
  return mode === 'HORIZONTAL' ? 'ROW' : mode === 'VERTICAL' ? 'COLUMN' : mode === 'GRID' ? 'GRID' : 'BOX'
}

/**
 * Measures the content of an instance. The content is laid out separately, once for all equal instances. The layout
 * outside needs only its natural size and its baseline.
 */
export interface ContentMeasure {
  width(): number
  height(width: number): number
  baseline(width: number, height: number): number
}

/**
 * The functions by which layout measures and positions the content of instances. `engine/components` replaces these
 * placeholders when the engine starts.
 */
export const instanceLayout: {
  contentMeasureOf(layer: Layer): ContentMeasure | null
  /** Runs after an instance got its position and size. Positions the layers that were added to the instance's slots. */
  placed(layer: Layer): void
  /**
   * Measures texts of components again in all instances, because a font has loaded. Their size may differ now, although
   * no record changed.
   */
  remeasureTexts(doc: Doc, texts: Iterable<DocNode>): void
} = { contentMeasureOf: () => null, placed() {}, remeasureTexts() {} }

/**
 * The state of a layer while the layers around it are laid out. Width and height are in the layer's own coordinates,
 * `y` is in its parent's.
 */
export class LayoutCell {
  readonly layer: Layer
  readonly inputs: Inputs
  readonly kind: LayoutKind
  readonly record: Vector
  /** The stored transform at first. Layout replaces it by the final one. */
  transform: Matrix
  /**
   * Whether the layer is rotated or skewed. Its parent then positions it by its bounding box, which can only be
   * computed when both the width and the height are known.
   */
  readonly isTurned: boolean
  readonly contentMeasure: ContentMeasure | null
  /** Whether the layer's width fits its content. */
  readonly hugsWidth: boolean
  /** Whether the layer's height fits its content. */
  readonly hugsHeight: boolean
  /** Minimum width and height; 0 if there is none. */
  readonly min: Vector
  /** Maximum width and height; 0 if there is none. */
  readonly max: Vector
  /**
   * The layer's share of the free space in its row or column, relative to the shares of its siblings. 0 if it doesn't
   * fill the space.
   */
  grow = 0
  /**
   * The layer's own alignment across the direction of its row or column. `AUTO` means the alignment that the parent
   * sets for all children.
   */
  ownAlignment: StackCounterAlign = 'AUTO'
  width = 0
  height = 0
  naturalWidth = -1
  naturalHeight = -1
  /** The layer's height if it is fixed before the widths are computed; −1 if it follows from the width. */
  fixedHeight = -1
  /** The width of this layer for which its children's widths were last computed. −1 if they must be computed again. */
  childrenWidth = -1
  /** The size of a group, as computed from its children. Null until it has been computed. */
  contentSize: Vector | null = null
  /** Whether width and height are final, so that the parent can't change them. */
  isFinal = false
  /** How far strokes extend beyond the layer's edges, if its parent reserves space for strokes. */
  outerStrokes: SideLengths = NO_SIDES
  /** The top of the layer's bounding box, including strokes that take up space. */
  y = 0
  /** For a row that wraps into several lines: the index of each line's first child. */
  lines: number[] | null = null
  private ownKids: readonly LayoutCell[] | null = null
  private ownFlow: readonly LayoutCell[] | null = null
  private ownPadding: Padding | null = null

  constructor(
    layer: Layer,
    /** The number of ancestors that are laid out together with this layer. */
    readonly depth = 0,
    /** Whether this object is only used to try out a size. Its results are then discarded. */
    readonly isTrial = false,
  ) {
    const inputs = layoutFieldsOf(layer)
    const kind = layoutKindFrom(inputs)
    this.layer = layer
    this.inputs = inputs
    this.kind = kind
    this.record = inputs.size ?? ZERO_SIZE
    this.transform = inputs.transform ?? IDENTITY_MATRIX
    // moving a layer out of a rotated frame and back leaves tiny rounding errors, which are no rotation
    this.isTurned = Math.abs(this.transform.m01) > 1e-9 || Math.abs(this.transform.m10) > 1e-9
    this.contentMeasure = inputs.type === 'INSTANCE' ? instanceLayout.contentMeasureOf(layer) : null
    this.min = inputs.minSize?.value ?? ZERO_SIZE
    this.max = inputs.maxSize?.value ?? ZERO_SIZE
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

  /**
   * Sets the height before the widths are computed. The widths of the layer and its children must then be computed
   * again, as they can depend on the height.
   */
  fixHeight(height: number) {
    if (height === this.fixedHeight) return
    this.fixedHeight = height
    this.naturalWidth = -1
    this.childrenWidth = -1
  }

  /**
   * Whether the layer is nested so deeply that its children are laid out later, in a separate run. Until then, its
   * stored size is used.
   */
  get isLaidOutLater(): boolean {
    return this.depth === MAX_NESTING && !this.contentMeasure && this.layer.children.length > 0
  }

  get childCells(): readonly LayoutCell[] {
    if (this.ownKids) return this.ownKids
    const children = this.contentMeasure || this.depth === MAX_NESTING ? NO_CELLS : this.layer.children
    if (!children.length) return (this.ownKids = NO_CELLS)
    const depth = this.depth + 1
    return (this.ownKids = (children as readonly Layer[]).map(
      (layer) => new LayoutCell(layer, depth, this.isTrial),
    ))
  }

  /** The children that the row, column or grid positions. Hidden and absolutely positioned ones aren't among them. */
  get flowChildren(): readonly LayoutCell[] {
    if (this.ownFlow) return this.ownFlow
    const { childCells } = this
    const flow = childCells.every(takesPartInFlow) ? childCells : childCells.filter(takesPartInFlow)
    const spaced = this.inputs.bordersTakeSpace
    for (const kid of flow) {
      kid.grow = Math.max(0, kid.inputs.stackChildPrimaryGrow ?? 0)
      kid.ownAlignment = kid.inputs.stackChildAlignSelf ?? 'AUTO'
      if (spaced) kid.outerStrokes = strokeExtents(kid.layer, 'OUTSIDE')
    }
    return (this.ownFlow = flow)
  }

  /** The padding on each side, plus the layer's own strokes inside its box if they take up space. */
  get padding(): Padding {
    if (this.ownPadding) return this.ownPadding
    const { inputs } = this
    const stroke = inputs.bordersTakeSpace ? strokeExtents(this.layer, 'INSIDE') : NO_SIDES
    this.ownPadding = {
      left: valueOrDefault(inputs, 'stackHorizontalPadding') + stroke[0],
      top: valueOrDefault(inputs, 'stackVerticalPadding') + stroke[1],
      right: valueOrDefault(inputs, 'stackPaddingRight') + stroke[2],
      bottom: valueOrDefault(inputs, 'stackPaddingBottom') + stroke[3],
    }
    return this.ownPadding
  }

  /** The width of the layer's bounding box, including strokes that take up space. */
  get outerWidth(): number {
    const { m00, m01 } = this.transform
    const own = this.isTurned ? Math.abs(m00) * this.width + Math.abs(m01) * this.height : this.width
    return own + this.outerStrokes[0] + this.outerStrokes[2]
  }
  /** The height of the layer's bounding box, including strokes that take up space. */
  get outerHeight(): number {
    const { m10, m11 } = this.transform
    const own = this.isTurned ? Math.abs(m10) * this.width + Math.abs(m11) * this.height : this.height
    return own + this.outerStrokes[1] + this.outerStrokes[3]
  }

  /** Whether a variable determines the layer's width, height or coordinate. */
  followsVariable(field: 'WIDTH' | 'HEIGHT' | 'X_POSITION' | 'Y_POSITION'): boolean {
    const bound = this.layer.get('parameterConsumptionMap')?.entries
    return !!bound?.some(({ variableField }) => variableField === field)
  }

  /**
   * Moves a text whose box has grown or shrunk with its characters, so that the side to which it is aligned stays in
   * place. Right-aligned text grows to the left, for example.
   */
  keepAlignedSideInPlace() {
    const { record, layer, width, height, transform: m } = this
    if (record === ZERO_SIZE) return
    const more = (hugs: boolean, was: number, is: number) =>
      hugs && Math.abs(is - was) > 0.001 ? is - was : 0
    const [wider, higher] = [more(this.hugsWidth, record.x, width), more(this.hugsHeight, record.y, height)]
    const x = wider && wider * spaceShareLeftOfLines(layer.get('textAlignHorizontal'), layer.get('textData'))
    const y = higher && higher * spaceShareAboveLines(layer.get('textAlignVertical'))
    if (x || y)
      this.transform = { ...m, m02: m.m02 - m.m00 * x - m.m01 * y, m12: m.m12 - m.m10 * x - m.m11 * y }
  }

  /** Returns the width (or height) that keeps the layer's proportions if its other side has this length. */
  proportionalLength(axis: 'x' | 'y', otherLength: number): number {
    const { layer, contentSize } = this
    const record = contentSize ?? this.record
    const [across, own, other] =
      axis === 'x' ? (['y', 'WIDTH', 'HEIGHT'] as const) : (['x', 'HEIGHT', 'WIDTH'] as const)
    if (otherLength === record[across] || !(record[across] > 0) || this.followsVariable(own))
      return record[axis]
    // A variable determines the other side, but layout has given that side another length. So the proportions come from
    // the stored size instead
    const size = (!contentSize && this.followsVariable(other) && layer.node.rec.size) || record
    return (size[axis] * otherLength) / size[across]
  }

  clampSide(axis: 'x' | 'y', sideLength: number): number {
    const { min, max } = this
    return min === ZERO_SIZE && max === ZERO_SIZE
      ? sideLength
      : clampLength(sideLength, { min: min[axis], max: max[axis] })
  }

  /** Moves the layer so that its bounding box, including strokes that take up space, starts at (x, y). */
  moveTo(x: number, y: number) {
    const { m00, m01, m10, m11 } = this.transform
    let dx = 0
    let dy = 0
    if (this.isTurned || m00 < 0 || m11 < 0) {
      const box = transformedBounds({ m00, m01, m02: 0, m10, m11, m12: 0 }, 0, 0, this.width, this.height)
      dx = box.x
      dy = box.y
    }
    const m02 = x + this.outerStrokes[0] - dx
    const m12 = y + this.outerStrokes[1] - dy
    this.y = y
    if (m02 === this.transform.m02 && m12 === this.transform.m12) return
    // Most layers stay where they are. If they keep their matrix object, later comparisons are quick
    const laid = this.layer.laid.transform
    const stays = laid.m02 === m02 && laid.m12 === m12 && laid.m00 === m00 && laid.m11 === m11
    this.transform = stays && laid.m01 === m01 && laid.m10 === m10 ? laid : { m00, m01, m02, m10, m11, m12 }
  }
}

const takesPartInFlow = ({ inputs }: LayoutCell) =>
  inputs.visible !== false && inputs.stackPositioning !== 'ABSOLUTE'

/** Returns how far a layer's visible stroke extends outside its edges, or inside them, on each side. */
function strokeExtents(layer: Layer, part: 'INSIDE' | 'OUTSIDE'): SideLengths {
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
