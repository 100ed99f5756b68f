import { isDesign, type LayerKind } from '../../document/layer-kinds.ts'
import { maxOf } from '../../min-max.ts'
import type { EditInfo, GuidText, PluginData, SectionStatusInfo } from '../../schema/index.ts'
import {
  CHANGE_TRACKED,
  type DevStatus,
  frameStatusLabel,
  ownerStatusForDevStatus,
  readDevStatus,
  withOwnerStatus,
} from '../statuses.ts'
import type { Translate } from './ready.ts'

/**
 * Sets the status of designs. The functions return the fields to store in each design, and the notifications for other
 * people.
 */

export interface MarkTarget {
  id: GuidText
  name: string
  pluginData?: PluginData[]
  sectionStatusInfo?: SectionStatusInfo
  editInfo?: EditInfo
}
/**
 * Whether a layer can have a status. It must be a frame or component directly on the page or in a section on the page.
 * `ancestorTypes` contains the types of the layer's ancestors, from its parent to the page.
 */
export const canHaveDevStatus = (layer: LayerKind, ancestorTypes: readonly (string | undefined)[]): boolean =>
  isDesign(layer) &&
  ancestorTypes.at(-1) === 'CANVAS' &&
  (ancestorTypes.length === 1 || (ancestorTypes.length === 2 && ancestorTypes[0] === 'SECTION'))

type Marked = Exclude<DevStatus, 'NONE'>

const statusOfOne = ({ sectionStatusInfo }: Pick<MarkTarget, 'sectionStatusInfo'>): Marked | null => {
  const status = readDevStatus(sectionStatusInfo?.status)
  return status === 'BUILD' || status === 'COMPLETED' ? status : null
}

/** Returns the status that all designs have, or "mixed" if they differ. */
export function commonDevStatus(targets: readonly Pick<MarkTarget, 'sectionStatusInfo'>[]) {
  const statuses = new Set(targets.map(statusOfOne))
  return statuses.size > 1 ? 'mixed' : ([...statuses][0] ?? null)
}

export interface MarkOptions {
  /**
   * The more detailed status that the file's owner chose, or null for none. If absent, it is derived from the status
   * for developers.
   */
  workflow?: string | null
  description?: string
  /** Name of the undo step. */
  label?: string
  /** Whether the user has reviewed all changes so far. The design then counts as unchanged again. */
  changesDone?: boolean
}
export interface StatusFields {
  pluginData: PluginData[]
  /** Null removes the stored status. If absent, it isn't changed. */
  sectionStatusInfo?: SectionStatusInfo | null
}

const LABELS = { BUILD: 'Mark as ready for dev', COMPLETED: 'Mark as completed' } as const

/** Returns the fields to write for all designs, in a single undo step. `nowMs` is the time in milliseconds. */
export function planStatusWrites(
  designs: readonly MarkTarget[],
  status: Marked | null,
  options: MarkOptions,
  nowMs: number,
): { label: string; workflow: string | null; writes: { id: GuidText; fields: StatusFields }[] } {
  // The time of the status must not be before the last edit, even if that was made on a device whose clock is ahead.
  const seconds = Math.max(
    Math.floor(nowMs / 1000),
    maxOf(designs.map(({ editInfo }) => editInfo?.lastEditedAt ?? 0)),
  )
  const before = commonDevStatus(designs)
  const workflow = options.workflow === undefined ? ownerStatusForDevStatus(status) : options.workflow
  const named = options.changesDone ? 'Done with changes' : options.workflow !== undefined && 'Set status'
  const info: SectionStatusInfo | null = status && {
    status,
    lastUpdateUnixTimestamp: seconds,
    ...(options.description && { description: options.description }),
    ...(before && before !== 'mixed' && { prevStatus: before }),
  }
  return {
    label: options.label ?? (named || (status ? LABELS[status] : 'Remove status')),
    workflow,
    writes: designs.map((target) => ({
      id: target.id,
      fields: {
        pluginData: withOwnerStatus(target.pluginData, workflow, seconds),
        ...((status || statusOfOne(target)) && { sectionStatusInfo: info }),
      },
    })),
  }
}

/**
 * When designs get a status, a version of the file is saved, with which later changes can be compared. Returns the
 * title of this version. Returns null if edits after this status don't count as changes.
 */
export function statusVersionTitle(
  markedDesigns: readonly Pick<MarkTarget, 'name'>[],
  workflow: string | null,
  t: Translate,
): string | null {
  if (!markedDesigns.length || !workflow || !CHANGE_TRACKED.has(workflow)) return null
  const status = t(frameStatusLabel(workflow))
  const [{ name }, ...others] = markedDesigns as readonly [MarkTarget, ...MarkTarget[]]
  return !others.length
    ? t('“{name}” marked {status}', { name: name || t('Untitled'), status })
    : t('{n} designs marked {status}', { n: markedDesigns.length, status })
}

export interface DevStatusReport {
  nodeId: GuidText
  nodeName: string
  status: 'READY_FOR_DEV' | 'COMPLETED' | 'NONE'
  kind: 'ready' | 'completed' | 'removed' | 'changed_done'
  changeMessage?: string
}

/**
 * Returns the notifications for users who follow the file. `markedDesigns` contains the designs with their previous
 * status. Designs whose status couldn't be changed must not be included.
 */
export function createStatusReports(
  markedDesigns: readonly MarkTarget[],
  status: Marked | null,
  { description, changesDone }: MarkOptions,
): DevStatusReport[] {
  const [told, kind] =
    status === 'BUILD'
      ? (['READY_FOR_DEV', 'ready'] as const)
      : status === 'COMPLETED'
        ? (['COMPLETED', 'completed'] as const)
        : (['NONE', 'removed'] as const)
  return markedDesigns
    .filter((target) => status || statusOfOne(target))
    .map(({ id, name }) => ({
      nodeId: id,
      nodeName: name,
      status: told,
      kind: changesDone && status ? 'changed_done' : kind,
      ...(description && { changeMessage: description }),
    }))
}
