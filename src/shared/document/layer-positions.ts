// Users see the position of a layer on the page, while documents store its position in its parent. One person may move
// a layer while another puts it into a different parent. Such changes can only be combined by means of the position on
// the page.
import { areMatricesEqual, invert, multiply, translateMatrix, translation } from '../geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../geometry/sizing.ts'
import {
  type GuidText,
  guidKey,
  type Matrix,
  type Message,
  type NodeChange,
  nodeFieldName,
  type Vector,
} from '../schema/index.ts'
import { computedFieldsByLayer } from './computed-fields.ts'

const FIELDS = [
  'type',
  'resizeToFit',
  'parentIndex',
  'transform',
  'size',
  'stackMode',
  'stackPositioning',
] as const

/**
 * The latest position of a layer: its parent, transform and size, and the fields that determine whether auto layout
 * positions it.
 */
export interface LayerPosition extends Pick<NodeChange, 'phase' | (typeof FIELDS)[number]> {
  /** Whether only layout has set the position. */
  isLaid?: boolean
  /** Whether only layout has set the size. */
  isSizeLaid?: boolean
  /**
   * How far a group's origin moved because a layer at its edge was moved. Only changes from former builds move the
   * origin.
   */
  fit?: Vector
  /**
   * Set for a layer in a group whose origin moved, if the layer still has the same position relative to the origin.
   * True if a user moved the layer, false if it only moved together with the group's origin.
   */
  isPut?: boolean
}
export type LayerPositions = Map<GuidText, LayerPosition>

/**
 * Returns the position that a change gives to a layer, or null if the change doesn't concern it. Cleared fields are
 * present with the value undefined.
 */
export function positionInChange(change: NodeChange): LayerPosition | null {
  const { phase, clearedFields = [] } = change
  const placing: Record<string, unknown> = phase ? { phase } : {}
  let isEmpty = !phase
  const note = (field: (typeof FIELDS)[number]) => {
    placing[field] = change[field]
    isEmpty = false
  }
  for (const field of FIELDS) if (change[field] != null) note(field)
  for (const id of clearedFields) {
    const name = nodeFieldName(id)
    if (name === 'stackMode' || name === 'stackPositioning') note(name)
  }
  return isEmpty ? null : (placing as LayerPosition)
}

/** Adds the positions in a message to those of earlier changes. A removed layer keeps its last position. */
export function addPositionsFromMessage(positions: LayerPositions, message: Message): LayerPositions {
  const laid = computedFieldsByLayer(message)
  for (const change of message.nodeChanges ?? []) {
    const placing = change.guid && positionInChange(change)
    if (!placing) continue
    const key = guidKey(change.guid!)
    const old = positions.get(key)
    const { phase } = placing
    if (phase === 'CREATED') positions.set(key, placing)
    else if (phase) positions.set(key, { ...old, phase })
    else if (old?.phase !== 'REMOVED') {
      const { fields = [] } = laid.get(key) ?? {}
      const isLaid = fields.includes('transform') && (!old?.transform || old.isLaid)
      const isSizeLaid = fields.includes('size') && (!old?.size || old.isSizeLaid)
      positions.set(key, {
        ...old,
        ...placing,
        ...(placing.transform && { isLaid }),
        ...(placing.size && { isSizeLaid }),
      })
    }
  }
  for (const [key, { fit, put = [], along = [] }] of laid) {
    const group = positions.get(key)
    // If these changes created the group, its origin hasn't moved. If a large step was split into several messages,
    // only the message that contains the group counts.
    if (!fit || group?.phase || !message.nodeChanges?.some(({ guid }) => guid && guidKey(guid) === key))
      continue
    const { x, y } = group?.fit ?? { x: 0, y: 0 }
    positions.set(key, { ...group, fit: { x: x + fit.x, y: y + fit.y } })
    for (const child of along) positions.set(child, { isPut: false, ...positions.get(child) })
    for (const child of put) positions.set(child, { ...positions.get(child), isPut: true })
  }
  return positions
}

/**
 * Maximum number of ancestors to search, in case two layers are inside each other. No real document is nested this
 * deeply.
 */
const MAX_ANCESTORS = 10_000

/**
 * The positions of all layers as one person sees them. They combine the positions in the document with the changes that
 * this person has.
 */
export class PositionView {
  readonly #layers: readonly LayerPositions[]

  /**
   * The first item of `layers` contains the positions in the document, and the others those in later changes. Later
   * changes take precedence.
   */
  constructor(...layers: readonly LayerPositions[]) {
    this.#layers = layers.toReversed()
  }

  /** Returns the position of a layer, or undefined if it is unknown. */
  positionOf(key: GuidText): LayerPosition | undefined {
    let found: LayerPosition | undefined
    for (const layer of this.#layers) {
      const placing = layer.get(key)
      if (!placing) continue
      found = found ? { ...placing, ...found } : placing
      if (placing.phase === 'CREATED') break
    }
    return found
  }

  /** Whether a layer exists and isn't removed. */
  has(key: GuidText): boolean {
    const phase = this.positionOf(key)?.phase
    return phase !== undefined && phase !== 'REMOVED'
  }

  /** Whether a layer's parent positions it automatically, in a row, a column or a grid. */
  isInFlow(key: GuidText): boolean {
    const [placing, parent] = [this.positionOf(key), this.#parentOf(key)]
    return !!parent && isInFlow(placing as SizingNode, this.positionOf(parent) as SizingNode)
  }

  /** Returns a layer's ancestors, innermost first. Removed ancestors are included. */
  ancestorsOf(key: GuidText): GuidText[] {
    const way = new Set([key])
    for (
      let up = this.#parentOf(key);
      up && !way.has(up) && way.size < MAX_ANCESTORS;
      up = this.#parentOf(up)
    )
      way.add(up)
    way.delete(key)
    return [...way]
  }

  /**
   * Whether a layer is among its ancestors. This happens if one user moves frame A into frame B while another user
   * moves B into A.
   */
  isOwnAncestor(key: GuidText): boolean {
    return this.#parentOf(this.ancestorsOf(key).at(-1) ?? key) === key
  }

  #parentOf(key: GuidText): GuidText | undefined {
    const guid = this.positionOf(key)?.parentIndex?.guid
    return guid && guidKey(guid)
  }

  /**
   * Combines the transforms of nested layers, which are listed from the innermost to the outermost. The result converts
   * a position inside the innermost layer to the coordinate system around the outermost one.
   */
  combineTransforms(ancestors: readonly GuidText[]): Matrix | undefined {
    let space: Matrix | undefined
    for (const key of ancestors) {
      const { transform } = this.positionOf(key) ?? {}
      if (transform) space = space ? multiply(transform, space) : transform
    }
    return space
  }

  /** Returns a layer's transform on its page. */
  pageTransformOf(key: GuidText): Matrix | undefined {
    return this.positionOf(key)?.transform && this.combineTransforms([key, ...this.ancestorsOf(key)])
  }
}

/**
 * Returns the transform that keeps a layer in the same place when its parent changes. `oldPositions` are the positions
 * before, and `newPositions` those after the change. The place is measured relative to the nearest ancestor that both
 * have in common, or else on the page.
 */
export function transformKeepingPosition(
  oldPositions: PositionView,
  newPositions: PositionView,
  key: GuidText,
): Matrix | undefined {
  const place = oldPositions.positionOf(key)?.transform
  const [before, after] = [oldPositions.ancestorsOf(key), newPositions.ancestorsOf(key)]
  if (!place || before[0] === after[0]) return place
  const shared = before.find((each) => after.includes(each))
  const upTo = (around: GuidText[]) => (shared ? around.slice(0, around.indexOf(shared)) : around)
  const [outer, inner] = [
    oldPositions.combineTransforms(upTo(before)),
    newPositions.combineTransforms(upTo(after)),
  ]
  const outside = outer ? multiply(outer, place) : place
  return inner ? multiply(invert(inner), outside) : outside
}

/**
 * Returns a client's positions as if its changes hadn't moved the origin of any group. Positions in a group are then
 * relative to the same point for all clients. `layersInGroups` are the layers in groups whose origin moved.
 */
export function withoutGroupOriginShifts(
  documentPositions: LayerPositions,
  clientPositions: LayerPositions,
  layersInGroups: Iterable<GuidText>,
): LayerPositions {
  const places = new PositionView(documentPositions, clientPositions)
  const result = new Map(clientPositions)
  for (const key of new Set([...clientPositions.keys(), ...layersInGroups])) {
    const placing = places.positionOf(key)
    if (!placing?.transform || placing.phase === 'REMOVED') continue
    const { parentIndex } = placing
    let { transform } = placing
    const [around, own] = [
      parentIndex && clientPositions.get(guidKey(parentIndex.guid))?.fit,
      clientPositions.get(key)?.fit,
    ]
    if (around) transform = translateMatrix(transform, around.x, around.y)
    if (own) transform = multiply(transform, translation(-own.x, -own.y))
    if (transform !== placing.transform) result.set(key, { ...clientPositions.get(key), transform })
  }
  return result
}

/**
 * Whether two transforms are the same except for rounding errors. Records store single precision, and a position on the
 * page is computed from several records.
 */
export const isNearlySameTransform = (a: Matrix, b: Matrix): boolean =>
  areMatricesEqual(a, b) ||
  (hasSameRotation(a, b) && (['m02', 'm12'] as const).every((part) => partDifference(a, b, part) < 0.01))

const hasSameRotation = (a: Matrix, b: Matrix): boolean =>
  (['m00', 'm01', 'm10', 'm11'] as const).every((part) => partDifference(a, b, part) < 1e-4)

const partDifference = (a: Matrix, b: Matrix, part: keyof Matrix) => Math.abs(a[part] - b[part])

/**
 * Whether a layer was moved or rotated on its page. A change of its parent alone doesn't count. In auto layout, only
 * rotation and scale count, since the position follows from the order of the children.
 */
export function hasMovedOnPage(before: PositionView, after: PositionView, key: GuidText): boolean {
  const place = after.pageTransformOf(key)
  if (!place) return false
  const old = before.has(key) && before.pageTransformOf(key)
  return (
    !old ||
    !(
      isNearlySameTransform(old, place) ||
      (isLaidOutBySameParent(before, after, key) && hasSameRotation(old, place))
    )
  )
}

/** Whether a layer has kept its parent, and this parent positions it automatically. */
function isLaidOutBySameParent(before: PositionView, after: PositionView, key: GuidText): boolean {
  const [parent, old] = [after, before].map((places) => places.positionOf(key)?.parentIndex?.guid)
  if (!parent || !old || guidKey(parent) !== guidKey(old)) return false
  return after.isInFlow(key)
}
