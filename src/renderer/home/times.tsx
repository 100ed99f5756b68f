import { intlLocale } from '../../shared/i18n/index.ts'
import { timeAgo } from '../../shared/i18n/times.ts'
import type { BrowseSort } from '../../shared/store/index.ts'
import { useNow, useT } from '../design/index.ts'
import { dateColumn, type HomeItem } from './items.ts'

/** The time that the list is sorted by; folders keep no time of being viewed. */
export function itemTime(item: HomeItem, { key }: BrowseSort): number | undefined {
  const field = dateColumn(key).value
  if (item.kind === 'file') return item.file[field] ?? undefined
  return field === 'lastViewedAt' ? undefined : (item.folder[field] ?? undefined)
}

const PHRASES = {
  lastViewedAt: 'Viewed {time}',
  createdAt: 'Created {time}',
  trashedAt: 'Deleted {time}',
  updatedAt: 'Edited {time}',
}

interface ItemTimeProps {
  item: HomeItem
  sort: BrowseSort
  place?: string
  /** The time alone, for a column that says which. */
  bare?: boolean
}

/** "Edited 3 hours ago", kept true while it is on the screen. */
export function ItemTime({ item, sort, place, bare = false }: ItemTimeProps) {
  const t = useT()
  const field = dateColumn(sort.key).value
  const own = itemTime(item, sort)
  const at = own ?? (item.kind === 'file' ? item.file : item.folder).updatedAt
  const time = timeAgo(at, Math.max(useNow(at), at))
  if (bare) return capitalised(time)
  const phrase = capitalised(t(PHRASES[own === undefined ? 'updatedAt' : field], { time }))
  return place ? `${phrase} · ${place}` : phrase
}

const capitalised = (text: string) => text.charAt(0).toLocaleUpperCase(intlLocale()) + text.slice(1)
