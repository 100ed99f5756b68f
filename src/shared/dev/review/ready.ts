import type { GuidText } from '../../schema/index.ts'
import { FRAME_STATUSES, frameStatusLabel, type ShownDevStatus } from '../statuses.ts'

/** Lists the designs of a file that have a status, for the "Ready for dev" view. */

export interface MarkedDesign {
  id: GuidText
  name: string
  /** The status that developers see. */
  status: ShownDevStatus | null
  /** The more detailed status that the file's owner chose. */
  workflow: string
}
export interface ReadyItem extends MarkedDesign {
  page: GuidText
  pageName: string
  /** Position of the design in the list of all designs in the file. */
  order: number
  /** Time of the last edit in Unix seconds, or 0 if unknown. */
  editedAt: number
  /** Time when the status was set in Unix seconds, or 0 if unknown. */
  statusAt: number
}
export interface ReadySource {
  pages: () => readonly { guid: GuidText; name: string }[]
  /** Returns the designs of a page in the order of the Layers panel. */
  statuses: (page: GuidText) => readonly MarkedDesign[]
  /** Returns when designs were last edited and when they got their status, in the order of `ids`. */
  times: (ids: readonly GuidText[]) => readonly ({ editedAt: number; statusAt: number } | null)[]
}

export function listDesignsWithStatus(source: ReadySource): ReadyItem[] {
  const items: ReadyItem[] = []
  for (const { guid: page, name: pageName } of source.pages()) {
    const designs = source.statuses(page).filter(({ workflow }) => workflow)
    const times = designs.length ? source.times(designs.map(({ id }) => id)) : []
    designs.forEach((design, i) => {
      const { editedAt = 0, statusAt = 0 } = times[i] ?? {}
      items.push({ ...design, page, pageName, order: items.length, editedAt, statusAt })
    })
  }
  return items
}

/** The statuses by which the view can be filtered. Labels are English texts to translate with `t`. */
export const READY_FILTERS: readonly { value: string; label: string }[] = [
  { value: 'all', label: 'All' },
  ...FRAME_STATUSES.map(({ id, label }) => ({ value: id, label })),
]
export const READY_SORTS = [
  { value: 'recent', label: 'Recent activity' },
  { value: 'pages', label: 'Pages' },
  { value: 'name', label: 'Name (A-Z)' },
] as const

const NAMES = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })
const latest = ({ editedAt, statusAt }: ReadyItem) => Math.max(editedAt, statusAt)

/** Returns the designs to show in the view. An unknown sort order is treated as "recent". */
export function filterAndSortDesigns(
  items: readonly ReadyItem[],
  statusFilter: string,
  sortOrder: string,
): ReadyItem[] {
  const compare = (a: ReadyItem, b: ReadyItem) => {
    if (sortOrder === 'pages') return 0
    return sortOrder === 'name' ? NAMES.compare(a.name, b.name) : latest(b) - latest(a)
  }
  return items
    .filter(({ workflow }) => statusFilter === 'all' || workflow === statusFilter)
    .sort((a, b) => compare(a, b) || a.order - b.order)
}

/** Returns the text that the view shows if no design matches the filter. */
export const noDesignsMessage = (statusFilter: string, t: Translate): string =>
  statusFilter === 'all'
    ? t('No designs have a status.')
    : t('No designs are marked “{status}”.', { status: t(frameStatusLabel(statusFilter)) })

export type Translate = (text: string, values?: Record<string, unknown>) => string

/** Returns the contents of the section "Ready for development" in the left panel, or null if the section is hidden. */
export function readyForDevSectionContents(state: {
  marked: readonly MarkedDesign[]
  /** Number of designs with a status on all pages. */
  total: number
  /** The selected layers, and whether each of them can have a status. */
  selected: readonly { id: GuidText; markable: boolean }[]
  /** Whether the user may set the status of designs. */
  marks: boolean
}): { markable: GuidText | null; total: number | null; rows: readonly MarkedDesign[] } | null {
  const { marked, total, selected, marks } = state
  if (!marked.length && !total && !marks) return null
  const [only, ...others] = selected
  const free = only && !others.length && only.markable && !marked.some(({ id }) => id === only.id)
  return { markable: marks && free ? only.id : null, total: total || null, rows: marked }
}

/**
 * Returns whether the bar above a design shows its status, and whether it has a button to mark the design as completed.
 */
export function focusBarContents(
  { workflow, status }: { workflow: string | null; status: ShownDevStatus | null },
  canSetStatus: boolean,
): { tag: boolean; completes: boolean } {
  return { tag: workflow !== null, completes: canSetStatus && status === 'READY_FOR_DEV' }
}

export interface StatusEntry {
  id: string
  label: string
  disabled?: boolean
  checked?: boolean
}
const ROW = 'status:'

/** Returns the entries of the menu for a design's status. */
export function createStatusMenu(state: {
  devMode: boolean
  /** Undefined if several designs with different statuses are selected. */
  workflow: string | null | undefined
  status: ShownDevStatus | null
  maySet: boolean
}): (StatusEntry | '-')[] {
  const { devMode, workflow, status, maySet } = state
  const entries: (StatusEntry | '-')[] = []
  if (!devMode && workflow === 'ready-to-dev')
    entries.push(
      { id: 'dev', label: 'Open in Dev Mode' },
      { id: 'link', label: 'Copy link', disabled: true },
      '-',
    )
  if (devMode && status)
    entries.push(
      { id: 'focus', label: 'Show in focus view' },
      { id: 'compare', label: 'Compare changes' },
      '-',
    )
  const rows = [...FRAME_STATUSES.map(({ id, label }) => ({ id, label })), { id: '', label: 'No status' }]
  const row = ({ id, label }: { id: string; label: string }): StatusEntry => ({
    id: ROW + id,
    label,
    checked: workflow !== undefined && id === (workflow ?? ''),
    disabled: !maySet,
  })
  return [...entries, ...rows.map(row)]
}

/** Returns the status that a menu entry sets, or null for "No status". Returns undefined for all other entries. */
export const statusOfMenuEntry = (id: string): string | null | undefined =>
  id.startsWith(ROW) ? id.slice(ROW.length) || null : undefined

/** Returns the explanation above the comparison of two versions, or null for designs without a status. */
export const comparisonHint = (ownerStatus: string | null, t: Translate): string | null =>
  ownerStatus
    ? t('Edited after it was marked {status}. Its changes are listed below.', {
        status: t(frameStatusLabel(ownerStatus)),
      })
    : null
