import type { NodeRecord } from '../../../../../engine/index.ts'
import { isAutoLayoutMode, isGroup, isLayer } from '../../../../shared/document/layer-kinds.ts'
import type { IconName } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/**
 * How a layer reacts on one axis when its frame is resized. `MIN` keeps the distance to the left or top edge, `MAX` to
 * the right or bottom edge.
 */
export type Constraint = 'MIN' | 'MAX' | 'STRETCH' | 'CENTER' | 'SCALE'
export type Side = 'min' | 'max' | 'center'

const CONSTRAINTS: readonly string[] = ['MIN', 'MAX', 'STRETCH', 'CENTER', 'SCALE'] satisfies Constraint[]

/** Returns a supported constraint. Older files contain other kinds, which count as `MIN`. */
export const normalizeConstraint = (value: string | undefined): Constraint =>
  value !== undefined && CONSTRAINTS.includes(value) ? (value as Constraint) : 'MIN'

export const CONSTRAINT_OPTIONS: Record<'x' | 'y', readonly { value: Constraint; label: string }[]> = {
  x: [
    { value: 'MIN', label: 'Left' },
    { value: 'MAX', label: 'Right' },
    { value: 'STRETCH', label: 'Left and right' },
    { value: 'CENTER', label: 'Center' },
    { value: 'SCALE', label: 'Scale' },
  ],
  y: [
    { value: 'MIN', label: 'Top' },
    { value: 'MAX', label: 'Bottom' },
    { value: 'STRETCH', label: 'Top and bottom' },
    { value: 'CENTER', label: 'Center' },
    { value: 'SCALE', label: 'Scale' },
  ],
}

export const CONSTRAINT_ICONS: Record<'x' | 'y', Readonly<Record<Constraint, IconName>>> = {
  x: {
    MIN: '24.align.left',
    MAX: '24.align.right',
    STRETCH: '24.al.width-fixed',
    CENTER: '24.align.center',
    SCALE: '24.al.width-fill',
  },
  y: {
    MIN: '24.align.top',
    MAX: '24.align.bottom',
    STRETCH: '24.al.height-fixed',
    CENTER: '24.align.middle',
    SCALE: '24.al.height-fill',
  },
}

const PINNED_SIDES: Record<Constraint, readonly Side[]> = {
  MIN: ['min'],
  MAX: ['max'],
  STRETCH: ['min', 'max'],
  CENTER: ['center'],
  SCALE: [],
}
export const pinnedSides = (constraint: Constraint): readonly Side[] => PINNED_SIDES[constraint]

/**
 * Returns the constraint after a click on a side in the constraints diagram. If `keepOtherSide` is set, the click adds
 * or removes this side. Otherwise it replaces the pinned sides.
 */
export function constraintAfterClick(current: Constraint, side: Side, keepOtherSide: boolean): Constraint {
  if (side === 'center') return current === 'CENTER' ? 'SCALE' : 'CENTER'
  if (!keepOtherSide) return side === 'min' ? 'MIN' : 'MAX'
  const pins = new Set(PINNED_SIDES[current])
  pins.delete('center')
  if (!pins.delete(side)) pins.add(side)
  if (pins.size === 2) return 'STRETCH'
  return pins.has('min') ? 'MIN' : pins.has('max') ? 'MAX' : 'SCALE'
}

export interface Ancestor {
  type: string
  stackMode?: string
  group: boolean
}

/**
 * Whether a layer has constraints. `ancestors` contains its ancestors, starting with its parent, and `isAbsolute` says
 * whether the layer ignores auto layout.
 */
function supportsConstraints(ancestors: readonly Ancestor[], isAbsolute: boolean): boolean {
  const [parent] = ancestors
  if (!parent || !isLayer(parent.type)) return false
  if (!parent.group && isAutoLayoutMode(parent.stackMode) && !isAbsolute) return false
  const holder = ancestors.find(({ group }) => !group)
  return holder !== undefined && isLayer(holder.type)
}

const MAX_DEPTH = 64

export const ignoresAutoLayout = (node: NodeRecord): boolean => node.stackPositioning === 'ABSOLUTE'

export function doAllSupportConstraints(
  ed: Pick<EditorController, 'store'>,
  nodes: readonly NodeRecord[],
): boolean {
  // siblings have the same ancestors, so look these up only once per parent
  const holders = new Map<string | undefined, Ancestor[]>()
  return nodes.every((node) => {
    const parent = node.parentIndex?.guid
    let chain = holders.get(parent)
    if (!chain) holders.set(parent, (chain = groupsAndFrameAround(ed, node)))
    return supportsConstraints(chain, ignoresAutoLayout(node))
  })
}

function groupsAndFrameAround({ store }: Pick<EditorController, 'store'>, node: NodeRecord): Ancestor[] {
  const chain: Ancestor[] = []
  let up = node.parentIndex?.guid ? store.readNode(node.parentIndex.guid) : null
  while (up && chain.length < MAX_DEPTH) {
    const group = isGroup(up)
    chain.push({ type: up.type, stackMode: up.stackMode, group })
    if (!group) break
    up = up.parentIndex?.guid ? store.readNode(up.parentIndex.guid) : null
  }
  return chain
}
