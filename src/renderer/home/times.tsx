import { intlLocale } from '../../shared/i18n/index.ts'
import { timeAgo } from '../../shared/i18n/times.ts'
import type { BrowseSort } from '../../shared/store/index.ts'
import { useNow, useT } from '../design/index.ts'
import { dateColumn, type HomeItem } from './items.ts'

/**
 * Returns the date by which the list is sorted. If it is sorted by name, this is the date of the last edit. Returns
 * undefined if the item has no such date: nothing records when a folder was last viewed.
 */
export function sortDateOf(item: HomeItem, { key }: BrowseSort): number | undefined {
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
  /**
   * Shows only the time, without a word such as "Edited". For table columns, whose heading says what the time means.
   */
  bare?: boolean
}

/** Shows a text such as "Edited 3 hours ago", and updates it as time passes. */
export function ItemTime({ item, sort, place: placeName, bare: showsOnlyTime = false }: ItemTimeProps) {
  const t = useT()
  const field = dateColumn(sort.key).value
  const own = sortDateOf(item, sort)
  const at = own ?? (item.kind === 'file' ? item.file : item.folder).updatedAt
  const time = timeAgo(at, Math.max(useNow(at), at))
  if (showsOnlyTime) return capitalise(time)
  const phrase = capitalise(t(PHRASES[own === undefined ? 'updatedAt' : field], { time }))
  return placeName ? `${phrase} · ${placeName}` : phrase
}

const capitalise = (text: string) => text.charAt(0).toLocaleUpperCase(intlLocale()) + text.slice(1)
