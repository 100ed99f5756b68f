import type { EditInfo, PluginData, SectionStatusInfo } from '../schema/index.ts'

/**
 * The detailed statuses that a file's owner can give to a design. Each design also has a simpler status for developers,
 * the dev status. If a design has both, the owner's status is shown.
 */
export const FRAME_STATUSES = [
  { id: 'in-progress', label: 'In progress', color: '#0d99ff' },
  { id: 'in-review', label: 'In review', color: '#9747ff' },
  { id: 'ready-to-dev', label: 'Ready for dev', color: '#14ae5c' },
  { id: 'completed', label: 'Completed', color: '#007be5' },
  { id: 'cancelled', label: 'Cancelled', color: '#757575' },
] as const
export type FrameStatus = (typeof FRAME_STATUSES)[number]['id']
export type DevStatus = 'NONE' | 'BUILD' | 'COMPLETED'
export type ShownDevStatus = 'READY_FOR_DEV' | 'COMPLETED' | 'CHANGED'

export const frameStatusLabel = (id: string): string =>
  FRAME_STATUSES.find((status) => status.id === id)?.label ?? id

/** Returns how a status is shown: its name, its colour, and whether the design was changed after it got this status. */
export const statusAppearance = (statusId: string, devStatus: ShownDevStatus | null) => ({
  label: frameStatusLabel(statusId),
  color: FRAME_STATUSES.find((status) => status.id === statusId)?.color ?? '#757575',
  changed: devStatus === 'CHANGED' && CHANGE_TRACKED.has(statusId),
})

const STANDS_FOR: Readonly<Partial<Record<string, FrameStatus>>> = {
  BUILD: 'ready-to-dev',
  COMPLETED: 'completed',
}
export const ownerStatusForDevStatus = (status: string | null | undefined): FrameStatus | null =>
  STANDS_FOR[status ?? 'NONE'] ?? null
export const devStatusForOwnerStatus = (status: string | null): DevStatus =>
  status === 'ready-to-dev' ? 'BUILD' : status === 'completed' ? 'COMPLETED' : 'NONE'

/** Statuses after which edits count as changes of a finished design. */
export const CHANGE_TRACKED: ReadonlySet<string> = new Set<FrameStatus>(['ready-to-dev', 'completed'])

// These texts are stored in documents, so they must not be changed.
export const WORKFLOW_PLUGIN_ID = 'quorix.workflow'
export const WORKFLOW_KEY = 'status'
const WORKFLOW_SINCE_KEY = 'since'
const WORKFLOW_VERSION_KEY = 'version'

type Entries = readonly PluginData[] | undefined
const valueOf = (entries: Entries, key: string) =>
  entries?.find((entry) => entry.pluginID === WORKFLOW_PLUGIN_ID && entry.key === key)?.value

/** Returns the dev status from its stored form. Older documents store it as a number. */
export function readDevStatus(stored: unknown): string | null {
  if (stored === 1) return 'BUILD'
  if (stored === 2) return 'COMPLETED'
  return typeof stored === 'string' ? stored : null
}

export function statusOf(node: {
  sectionStatusInfo?: SectionStatusInfo
  editInfo?: EditInfo
}): ShownDevStatus | null {
  const status = readDevStatus(node.sectionStatusInfo?.status)
  if (status !== 'BUILD' && status !== 'COMPLETED') return null
  const since = node.sectionStatusInfo?.lastUpdateUnixTimestamp ?? 0
  if ((node.editInfo?.lastEditedAt ?? 0) > since) return 'CHANGED'
  return status === 'BUILD' ? 'READY_FOR_DEV' : 'COMPLETED'
}

/** Returns the owner's status of a design. If there is none, it is derived from the dev status. */
export const statusIn = (entries: Entries, devStatus: string | null): string | null =>
  valueOf(entries, WORKFLOW_KEY) || ownerStatusForDevStatus(devStatus)

/** Returns the time when the status was set, in Unix seconds. */
export function statusTimestamp(pluginData: Entries, info: SectionStatusInfo | undefined): number | null {
  const stored = valueOf(pluginData, WORKFLOW_SINCE_KEY)?.trim()
  const since = stored ? Number(stored) : Number.NaN
  if (Number.isFinite(since)) return since
  const status = readDevStatus(info?.status)
  return status && status !== 'NONE' ? (info?.lastUpdateUnixTimestamp ?? null) : null
}

/** Returns the id of the version of the file that was saved when the design got its status. */
export const statusVersionId = (entries: Entries): string | null =>
  valueOf(entries, WORKFLOW_VERSION_KEY) || null

const without = (entries: Entries, keys: readonly string[]): PluginData[] =>
  (entries ?? []).filter(({ pluginID, key = '' }) => pluginID !== WORKFLOW_PLUGIN_ID || !keys.includes(key))

export const setStatusVersion = (entries: Entries, id: string): PluginData[] => [
  ...without(entries, [WORKFLOW_VERSION_KEY]),
  { pluginID: WORKFLOW_PLUGIN_ID, key: WORKFLOW_VERSION_KEY, value: id },
]

/** Returns the plugin data with the owner's new status, or without a status if it is null. */
export function withOwnerStatus(
  pluginData: Entries,
  status: string | null,
  since?: number | null,
): PluginData[] {
  const kept = without(pluginData, [WORKFLOW_KEY, WORKFLOW_SINCE_KEY, WORKFLOW_VERSION_KEY])
  if (!status) return kept
  const own = (key: string, value: string) => kept.push({ pluginID: WORKFLOW_PLUGIN_ID, key, value })
  own(WORKFLOW_KEY, status)
  if (since != null && CHANGE_TRACKED.has(status)) own(WORKFLOW_SINCE_KEY, String(since))
  return kept
}
