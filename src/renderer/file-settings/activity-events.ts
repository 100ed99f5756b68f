import type { ActivityKind } from '../../shared/cloud/activity.ts'
import type { Answer } from '../../shared/cloud/routes.ts'
import { t } from '../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../shared/store/browse.ts'
import type { ActivityEntry } from '../../shared/store/index.ts'

export type ServerPage = Answer<'GET /files/:key/activity'>
/** An event in the file's history, from the service or from this device. */
export interface ActivityEvent {
  id: string
  at: number
  kind: string
  action: string
  actor: string | null
  detail: string | null
  count?: number
  source?: 'local'
}

export const ACTIVITY_PAGE = 30

/**
 * The filters for the list of activity. `kinds` are the types of events from the service that a filter shows, and
 * `local` those from this device. If both are empty, all events are shown.
 */
const FILTERS = {
  all: { label: 'All activity', kinds: [], local: [] },
  edits: { label: 'Edits', kinds: ['created', 'edited', 'merged'], local: ['imported', 'branch'] },
  versions: { label: 'Versions', kinds: ['named', 'restored', 'published'], local: ['version'] },
  sharing: { label: 'Sharing', kinds: ['sharing', 'link', 'viewed'], local: ['preview'] },
  places: { label: 'Moved and deleted', kinds: ['moved', 'trashed'], local: [] },
} as const satisfies Record<
  string,
  { label: string; kinds: readonly ActivityKind[]; local: readonly string[] }
>
export type ActivityFilter = keyof typeof FILTERS
export const ACTIVITY_FILTERS = Object.keys(FILTERS) as ActivityFilter[]
export const filterLabel = (filter: ActivityFilter): string => t(FILTERS[filter].label)
export const serviceKindsOf = (filter: ActivityFilter): readonly ActivityKind[] => FILTERS[filter].kinds

const ACTION_LABEL: Record<string, string> = {
  created: 'Created the file',
  imported: 'Imported the file',
  import: 'Imported the file',
  duplicated: 'Created as a copy',
  edited: 'Edited the file',
  session: 'Edited the file',
  renamed: 'Renamed the file',
  named: 'Saved a version',
  autosave: 'Saved a version automatically',
  publish: 'Published the library',
  'branch-created': 'Created a branch',
  merged: 'Merged a branch',
  updated: 'Updated from the main file',
  restored: 'Restored a version',
  invited: 'Invited somebody',
  removed: 'Removed somebody',
  left: 'Left the file',
  transferred: 'Transferred the ownership',
  link: 'Changed who can open the link',
  'link-password': 'Changed the link’s password',
  'link-settings': 'Changed the link’s settings',
  trashed: 'Moved the file to the trash',
  untrashed: 'Restored the file',
  viewed: 'Viewed the file',
  preview: 'Made a developer preview',
}
export const actionText = ({ action, kind }: ActivityEvent): string =>
  t(ACTION_LABEL[action] ?? ACTION_LABEL[kind] ?? kind)

/**
 * Merges the activity of this device and of the service, newest first. If both say when the file was created, only the
 * service's event is kept.
 */
export function mergeActivity(
  local: readonly ActivityEntry[],
  server: readonly ActivityEvent[],
): ActivityEvent[] {
  const isCreationKnown = server.some(({ kind }) => kind === 'created')
  const own = local.filter(({ kind }) => !(isCreationKnown && kind === 'created'))
  return [...own, ...server].sort((a, b) => b.at - a.at)
}

export function filterActivity(
  events: readonly ActivityEvent[],
  filter: ActivityFilter,
  search: string,
): ActivityEvent[] {
  const wanted = normalizeForSearch(search.trim())
  const kinds: readonly string[] = [...FILTERS[filter].kinds, ...FILTERS[filter].local]
  return events.filter(
    (event) =>
      (filter === 'all' || kinds.includes(event.kind)) &&
      [actionText(event), event.actor, event.detail].some((text) =>
        normalizeForSearch(text ?? '').includes(wanted),
      ),
  )
}
