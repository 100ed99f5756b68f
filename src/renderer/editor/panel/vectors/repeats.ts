/*
 * Reads the repeats of a transform group and changes them through engine commands. The rows carry
 * positions in the group's full modifier list, and removing, moving and updating take such a
 * position, so rows have to be read again after the list has changed.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { REPEAT_COUNT_RANGE } from '../../../../shared/look/option-ranges.ts'
import type { IconName } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'

export type Modifier = NonNullable<NodeRecord['transformModifiers']>[number]

export const isTransformGroup = (node: NodeRecord): boolean => node.type === 'TRANSFORM'

export interface RepeatRow {
  /** Index in the group's list of all modifiers, which can also contain other types. */
  index: number
  modifier: Modifier
}
/**
 * The index is taken before other types are dropped, and a modifier without a type counts as a
 * repeat. A list of another type, an untyped one and a 'REPEAT' gives rows with the indices 1 and
 * 2.
 */
export const repeatModifiersOf = (node: NodeRecord): RepeatRow[] =>
  (node.transformModifiers ?? []).flatMap((modifier, index) =>
    (modifier.type ?? 'REPEAT') === 'REPEAT' ? [{ index, modifier }] : [],
  )

/** The types of repeats that can be added, with English labels. */
export const REPEAT_TYPES = [
  { id: 'LINEAR', label: 'Linear repeat', icon: '24.repeat' },
  { id: 'RADIAL', label: 'Radial repeat', icon: '24.refresh' },
] as const satisfies readonly { id: string; label: string; icon: IconName }[]
/**
 * Whatever isn't 'RADIAL', a missing type included, is shown as linear.
 */
const repeatTypeOf = ({ repeatType }: Modifier) => REPEAT_TYPES[repeatType === 'RADIAL' ? 1 : 0]
export const repeatLabel = (modifier: Modifier): string => repeatTypeOf(modifier).label
export const repeatIcon = (modifier: Modifier): IconName => repeatTypeOf(modifier).icon

/**
 * Sent for radial repeats; for other kinds the spread of `false` adds no `count` at all.
 */
const RADIAL_COUNT = 8

export const addRepeat = (ed: EditorController, nodeIds: readonly string[], kind: string): void =>
  void ed.engine.runCommand('ADD_TRANSFORM_MODIFIER', {
    refs: nodeIds,
    modifier: { type: 'REPEAT', repeatType: kind, ...(kind === 'RADIAL' && { count: RADIAL_COUNT }) },
  })

export const removeRepeat = (ed: EditorController, groupId: string, index: number): void =>
  void ed.engine.runCommand('REMOVE_TRANSFORM_MODIFIER', { refs: [groupId], index })

export const moveRepeat = (ed: EditorController, groupId: string, index: number, targetIndex: number): void =>
  void ed.engine.runCommand('MOVE_TRANSFORM_MODIFIER', { refs: [groupId], index, to: targetIndex })

export const applyTransforms = (ed: EditorController, groupIds: readonly string[]): void =>
  void ed.engine.runCommand('APPLY_TRANSFORMS', { refs: groupIds })

export function updateRepeat(
  ed: EditorController,
  groupId: string,
  index: number,
  patch: Modifier,
  info: ChangeInfo = { final: true, source: 'pick' },
): void {
  // Limits the count to the range first and then rounds it, so 2.6 within the range becomes 3. A
  // patch without a count passes unchanged, so that it doesn't gain one.
  const [least, most] = REPEAT_COUNT_RANGE
  const modifier =
    patch.count === undefined
      ? patch
      : { ...patch, count: Math.round(Math.min(most, Math.max(least, patch.count))) }
  // The default `info` marks the change as final, so callers that make a single choice can leave
  // it out.
  ed.edit(
    'Change repeat',
    info,
    () => void ed.engine.runCommand('SET_TRANSFORM_MODIFIER', { refs: [groupId], index, modifier }),
  )
}
