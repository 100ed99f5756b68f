/**
 * Returns times as text in the current language: when something happened, or how long ago. All times are in
 * milliseconds. The functions differ in how they round.
 */
import { getLocale, intlLocale, t, tp, tx } from './runtime.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** Returns how long ago something happened, rounded to the nearest unit: "3 hours ago", "yesterday", "last month". */
export function timeAgo(then: number | Date, now: number | Date = Date.now()): string {
  const age = Math.max(0, Number(now) - Number(then))
  if (age < 45 * SECOND) return t('just now')
  if (age < 45 * MINUTE) return tp(Math.max(1, Math.round(age / MINUTE)), '{n} minute ago', '{n} minutes ago')
  if (age < 22 * HOUR) return tp(Math.max(1, Math.round(age / HOUR)), '{n} hour ago', '{n} hours ago')
  if (age < 36 * HOUR) return t('yesterday')
  if (age < 26 * DAY) return tp(Math.round(age / DAY), '{n} day ago', '{n} days ago')
  if (age < 45 * DAY) return t('last month')
  if (age < 320 * DAY) return tp(Math.round(age / (30 * DAY)), '{n} month ago', '{n} months ago')
  const years = Math.max(1, Math.round(age / (365 * DAY)))
  return years === 1 ? t('last year') : tp(years, '{n} year ago', '{n} years ago')
}

/**
 * Returns how long ago something happened, in complete units: 59 minutes and 50 seconds are "59 minutes ago". One day,
 * month or year is "yesterday", "last month" or "last year".
 */
export function wholeTimeAgo(then: number, now = Date.now()): string {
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

/**
 * Returns how long ago something happened. Minutes are rounded from seconds, hours from the rounded minutes, and so on.
 */
export function steppedTimeAgo(at: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.round((now - at) / 1000))
  if (seconds < 60) return t('Just now')
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return tp(minutes, '{n} minute ago', '{n} minutes ago')
  const hours = Math.round(minutes / 60)
  if (hours < 24) return tp(hours, '{n} hour ago', '{n} hours ago')
  return tp(Math.round(hours / 24), '{n} day ago', '{n} days ago')
}

/** Returns how long ago something happened, in complete days, months or years. Used in long lists. */
export function daysAgo(ms: number | null, now = Date.now()): string {
  if (ms === null) return tx('ago', 'Never')
  const days = Math.floor((now - ms) / DAY)
  if (days <= 0) return t('Today')
  if (days === 1) return t('Yesterday')
  if (days < 30) return tp(days, '{n} day ago', '{n} days ago')
  const months = Math.floor(days / 30)
  if (months < 12) return tp(months, '{n} month ago', '{n} months ago')
  return tp(Math.max(1, Math.floor(days / 365)), '{n} year ago', '{n} years ago')
}

const AGO = [
  [31_557_600, 'Edited {n} year ago', 'Edited {n} years ago'],
  [2_629_800, 'Edited {n} month ago', 'Edited {n} months ago'],
  [604_800, 'Edited {n} week ago', 'Edited {n} weeks ago'],
  [86_400, 'Edited {n} day ago', 'Edited {n} days ago'],
  [3600, 'Edited {n} hour ago', 'Edited {n} hours ago'],
  [60, 'Edited {n} minute ago', 'Edited {n} minutes ago'],
] as const

/**
 * Returns how long ago a layer was edited, or null if that is unknown. Takes the time of the edit in seconds, but `now`
 * in milliseconds.
 */
export function editedAgo(unixSeconds: number | undefined, now = Date.now()): string | null {
  if (!unixSeconds) return null
  const elapsed = Math.max(0, Math.round(now / 1000 - unixSeconds))
  const unit = AGO.find(([seconds]) => seconds <= elapsed)
  return unit ? tp(Math.floor(elapsed / unit[0]), unit[1], unit[2]) : t('Edited just now')
}

// ---------------------------------------------------------------- dates and times

export const formatDate = (ms: number): string =>
  new Date(ms).toLocaleDateString(intlLocale(), { month: 'short', day: 'numeric', year: 'numeric' })

export const formatDateTime = (ms: number): string =>
  new Date(ms).toLocaleString(intlLocale(), { dateStyle: 'medium', timeStyle: 'short' })

/** Returns the time if it is today, otherwise the date and the time. */
export function versionTime(at: number, now = Date.now()): string {
  const [date, today] = [new Date(at), new Date(now)]
  const time = { hour: 'numeric', minute: '2-digit' } as const
  const isToday = date.toDateString() === today.toDateString()
  const day = { month: 'short', day: 'numeric' } as const
  const year = date.getFullYear() === today.getFullYear() ? {} : ({ year: 'numeric' } as const)
  return new Intl.DateTimeFormat(intlLocale(), isToday ? time : { ...day, ...year, ...time }).format(date)
}

/** Returns the time if it is today, otherwise only the date. */
export function notificationDate(at: number, now: number): string {
  const date = new Date(at)
  const today = new Date(now)
  const format = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(intlLocale(), options).format(date)
  const sameYear = date.getFullYear() === today.getFullYear()
  if (date.toDateString() === today.toDateString()) {
    if (getLocale() !== 'en') return format({ hour: '2-digit', minute: '2-digit' })
    const hours = date.getHours()
    const minutes = String(date.getMinutes()).padStart(2, '0')
    return `${hours % 12 || 12}:${minutes} ${hours < 12 ? 'AM' : 'PM'}`
  }
  const month = getLocale() === 'en' ? 'long' : 'short'
  return format({ month, day: 'numeric', ...(!sameYear && { year: 'numeric' }) })
}
