import type { GuidText } from '../../schema/index.ts'
import { FRAME_STATUSES, frameStatusLabel, type ShownDevStatus } from '../statuses.ts'

/** The designs of a file that carry a status, as the "Ready for dev" view lists them. */

export interface MarkedDesign {
  id: GuidText
  name: string
  /** What developers are told. */
  status: ShownDevStatus | null
  /** The owner's own word for it. */
  workflow: string
}
export interface ReadyItem extends MarkedDesign {
  page: GuidText
  pageName: string
  /** Its place in the whole file. */
  order: number
  /** In Unix seconds; 0 when never. */
  editedAt: number
  statusAt: number
}
export interface ReadySource {
  pages: () => readonly { guid: GuidText; name: string }[]
  /** In the order of the Layers panel. */
  statuses: (page: GuidText) => readonly MarkedDesign[]
  /** In the order of the ids. */
  times: (ids: readonly GuidText[]) => readonly ({ editedAt: number; statusAt: number } | null)[]
}

export function readyItems(source: ReadySource): ReadyItem[] {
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

/** English labels, for `t`. */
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

/** The cards of the view; an unknown order counts as "recent". */
export function shownReady(items: readonly ReadyItem[], filter: string, sort: string): ReadyItem[] {
  const compare = (a: ReadyItem, b: ReadyItem) => {
    if (sort === 'pages') return 0
    return sort === 'name' ? NAMES.compare(a.name, b.name) : latest(b) - latest(a)
  }
  return items
    .filter(({ workflow }) => filter === 'all' || workflow === filter)
    .sort((a, b) => compare(a, b) || a.order - b.order)
}

/** What stands in place of the cards when there are none. */
export const emptyReadyText = (filter: string, t: Translate): string =>
  filter === 'all'
    ? t('No designs have a status.')
    : t('No designs are marked “{status}”.', { status: t(frameStatusLabel(filter)) })

export type Translate = (text: string, values?: Record<string, unknown>) => string

/** The left panel's section "Ready for development": what of it shows. */
export function readySection(given: {
  marked: readonly MarkedDesign[]
  /** Of all pages. */
  total: number
  /** Whether they are such that can be marked: `canBeMarked`. */
  selected: readonly { id: GuidText; markable: boolean }[]
  /** The person may mark designs here. */
  marks: boolean
}): { markable: GuidText | null; total: number | null; rows: readonly MarkedDesign[] } | null {
  const { marked, total, selected, marks } = given
  if (!marked.length && !total && !marks) return null
  const [only, ...others] = selected
  const free = only && !others.length && only.markable && !marked.some(({ id }) => id === only.id)
  return { markable: marks && free ? only.id : null, total: total || null, rows: marked }
}

/** The bar above a design in focus. */
export function focusBar(
  { workflow, status }: { workflow: string | null; status: ShownDevStatus | null },
  maySet: boolean,
): { tag: boolean; completes: boolean } {
  return { tag: workflow !== null, completes: maySet && status === 'READY_FOR_DEV' }
}

export interface StatusEntry {
  id: string
  label: string
  disabled?: boolean
  checked?: boolean
}
const ROW = 'status:'

/** A design's status menu. */
export function statusMenu(given: {
  devMode: boolean
  /** Undefined for designs that don't share one. */
  workflow: string | null | undefined
  status: ShownDevStatus | null
  maySet: boolean
}): (StatusEntry | '-')[] {
  const { devMode, workflow, status, maySet } = given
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

/** The status that a row of the menu stands for, null for none; undefined for other entries. */
export const statusOfRow = (id: string): string | null | undefined =>
  id.startsWith(ROW) ? id.slice(ROW.length) || null : undefined

/** The line above a comparison; null for designs without a status. */
export const changedHint = (workflow: string | null, t: Translate): string | null =>
  workflow
    ? t('Edited after it was marked {status}. Its changes are listed below.', {
        status: t(frameStatusLabel(workflow)),
      })
    : null
