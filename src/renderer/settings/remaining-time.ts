/*
 * Turns a duration in milliseconds into a short translated text.
 */
import { t, tp } from '../../shared/i18n/index.ts'

/** Formats a remaining time in its largest unit, rounded down: 71 hours become "2 days". */
export function formatRemainingTime(ms: number): string {
  // A time that has already passed counts as 0 and gives "less than a minute".
  const minutes = Math.floor(Math.max(0, ms) / 60_000)
  if (minutes < 1) return t('less than a minute')
  if (minutes < 60) return tp(minutes, '{n} minute', '{n} minutes')
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return tp(hours, '{n} hour', '{n} hours')
  const days = Math.floor(hours / 24)
  if (days < 30) return tp(days, '{n} day', '{n} days')
  const months = Math.floor(days / 30)
  if (months < 12) return tp(months, '{n} month', '{n} months')
  // 360 days are 12 months of 30 days but less than 365 days, so the minimum of 1 prevents "0
  // years".
  return tp(Math.max(1, Math.floor(days / 365)), '{n} year', '{n} years')
}
