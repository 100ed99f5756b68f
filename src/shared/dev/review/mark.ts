import { isDesign, type Kind } from '../../document/kinds.ts'
import { most } from '../../extremes.ts'
import type { EditInfo, GuidText, PluginData, SectionStatusInfo } from '../../schema/index.ts'
import {
  CHANGE_TRACKED,
  type DevStatus,
  devStatusOf,
  frameStatusForDev,
  frameStatusLabel,
  withStatus,
} from '../statuses.ts'
import type { Translate } from './ready.ts'

/** Marking designs: what is written to each, and what is told about it afterwards. */

export interface MarkTarget {
  id: GuidText
  name: string
  pluginData?: PluginData[]
  sectionStatusInfo?: SectionStatusInfo
  editInfo?: EditInfo
}
/** Designs on a page or in a section on it; `above` are the types around the layer, from its parent to the page. */
export const canBeMarked = (layer: Kind, above: readonly (string | undefined)[]): boolean =>
  isDesign(layer) &&
  above.at(-1) === 'CANVAS' &&
  (above.length === 1 || (above.length === 2 && above[0] === 'SECTION'))

type Marked = Exclude<DevStatus, 'NONE'>

const statusOfOne = ({ sectionStatusInfo }: Pick<MarkTarget, 'sectionStatusInfo'>): Marked | null => {
  const status = devStatusOf(sectionStatusInfo?.status)
  return status === 'BUILD' || status === 'COMPLETED' ? status : null
}

/** The status that all of them have. */
export function commonStatus(targets: readonly Pick<MarkTarget, 'sectionStatusInfo'>[]) {
  const statuses = new Set(targets.map(statusOfOne))
  return statuses.size > 1 ? 'mixed' : ([...statuses][0] ?? null)
}

export interface MarkOptions {
  /** The owner's status, null for none; follows the dev status when absent. */
  workflow?: string | null
  description?: string
  /** The step's name for undo. */
  label?: string
  /** Changes made since were looked through: the design counts as unchanged again. */
  changesDone?: boolean
}
export interface StatusFields {
  pluginData: PluginData[]
  /** Null clears it; absent leaves it. */
  sectionStatusInfo?: SectionStatusInfo | null
}

const LABELS = { BUILD: 'Mark as ready for dev', COMPLETED: 'Mark as completed' } as const

/** What one step writes; `now` in milliseconds. */
export function markWrites(
  targets: readonly MarkTarget[],
  status: Marked | null,
  options: MarkOptions,
  now: number,
): { label: string; workflow: string | null; writes: { id: GuidText; fields: StatusFields }[] } {
  // whatever was edited so far is older, also by the clock of whoever edited it
  const seconds = Math.max(
    Math.floor(now / 1000),
    most(targets.map(({ editInfo }) => editInfo?.lastEditedAt ?? 0)),
  )
  const before = commonStatus(targets)
  const workflow = options.workflow === undefined ? frameStatusForDev(status) : options.workflow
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
    writes: targets.map((target) => ({
      id: target.id,
      fields: {
        pluginData: withStatus(target.pluginData, workflow, seconds),
        ...((status || statusOfOne(target)) && { sectionStatusInfo: info }),
      },
    })),
  }
}

/** The name of the version to compare with later; null where later edits aren't followed. */
export function versionTitle(
  marked: readonly Pick<MarkTarget, 'name'>[],
  workflow: string | null,
  t: Translate,
): string | null {
  if (!marked.length || !workflow || !CHANGE_TRACKED.has(workflow)) return null
  const status = t(frameStatusLabel(workflow))
  const [{ name }, ...others] = marked as readonly [MarkTarget, ...MarkTarget[]]
  return !others.length
    ? t('“{name}” marked {status}', { name: name || t('Untitled'), status })
    : t('{n} designs marked {status}', { n: marked.length, status })
}

export interface DevStatusReport {
  nodeId: GuidText
  nodeName: string
  status: 'READY_FOR_DEV' | 'COMPLETED' | 'NONE'
  kind: 'ready' | 'completed' | 'removed' | 'changed_done'
  changeMessage?: string
}

/** What followers of the file hear. `marked` are the designs as they were, without those whose write was refused. */
export function statusReports(
  marked: readonly MarkTarget[],
  status: Marked | null,
  { description, changesDone }: MarkOptions,
): DevStatusReport[] {
  const [told, kind] =
    status === 'BUILD'
      ? (['READY_FOR_DEV', 'ready'] as const)
      : status === 'COMPLETED'
        ? (['COMPLETED', 'completed'] as const)
        : (['NONE', 'removed'] as const)
  return marked
    .filter((target) => status || statusOfOne(target))
    .map(({ id, name }) => ({
      nodeId: id,
      nodeName: name,
      status: told,
      kind: changesDone && status ? 'changed_done' : kind,
      ...(description && { changeMessage: description }),
    }))
}
