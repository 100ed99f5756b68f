/*
 * Turns two millisecond timestamps into a short translated phrase by trying ever larger units; a
 * `then` that lies in the future reads as "Just now".
 */
import { t, tp } from '../../shared/i18n/index.ts'

/** How long ago something happened, in whole elapsed units: for logs and lists of activity. */
export function timeAgo(then: number, now: number): string {
  const seconds = Math.max(0, Math.round((now - then) / 1000))
  if (seconds < 60) return t('Just now')
  const minutes = Math.floor(seconds / 60)
  if (minutes < 60) return tp(minutes, '{n} minute ago', '{n} minutes ago')
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return tp(hours, '{n} hour ago', '{n} hours ago')
  const days = Math.floor(hours / 24)
  if (days < 30) return tp(days, '{n} day ago', '{n} days ago')
  const months = Math.floor(days / 30)
  if (months < 12) return tp(months, '{n} month ago', '{n} months ago')
  // At 360 to 364 days, `months` is already 12 while `days / 365` rounds down to 0, so `Math.max`
  // makes it 1 year.
  return tp(Math.max(1, Math.floor(days / 365)), '{n} year ago', '{n} years ago')
}
