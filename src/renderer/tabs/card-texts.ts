import type { TabPreviewCard } from '../../shared/bridge.ts'
import { t, tp } from '../../shared/i18n/index.ts'

export function memoryLine({ kind, mb }: NonNullable<TabPreviewCard['memory']>): string {
  const gigabytes = mb >= 1024
  const memory = gigabytes ? (mb / 1024).toFixed(1) : String(Math.round(mb))
  if (kind === 'freed') {
    return gigabytes
      ? t('Offloaded tab: {memory}GB freed up', { memory })
      : t('Offloaded tab: {memory}MB freed up', { memory })
  }
  return gigabytes ? t('Memory usage: {memory}GB', { memory }) : t('Memory usage: {memory}MB', { memory })
}

/** Whole elapsed units; a single day, month or year has a word of its own. */
export function shellTimeAgo(then: number, now = Date.now()): string {
  const seconds = Math.floor(Math.max(0, now - then) / 1000)
  const minutes = Math.floor(seconds / 60)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  const months = Math.floor(days / 30)
  const years = Math.floor(days / 365)
  if (minutes < 1) return tp(seconds, '{n} second ago', '{n} seconds ago')
  if (hours < 1) return tp(minutes, '{n} minute ago', '{n} minutes ago')
  if (days < 1) return tp(hours, '{n} hour ago', '{n} hours ago')
  if (days < 30) return days === 1 ? t('yesterday') : tp(days, '{n} day ago', '{n} days ago')
  if (months < 12) return months === 1 ? t('last month') : tp(months, '{n} month ago', '{n} months ago')
  return years <= 1 ? t('last year') : tp(years, '{n} year ago', '{n} years ago')
}
