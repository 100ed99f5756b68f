import { useEffect, useState } from 'react'
import { t, tp } from '../../shared/i18n/index.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** How long ago something happened, to the nearest unit: "3 hours ago", "yesterday", "last month". */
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

/** A text that can change within a minute is looked at every few seconds, an old one once an hour. */
const refreshDelay = (age: number): number => (age < HOUR ? 15 * SECOND : age < DAY ? 5 * MINUTE : HOUR)

/** The current time, taken again when a relative time on show may have changed; `newest` is the latest of them. */
export function useNow(newest?: number | null): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // in a page behind another nobody reads it
    const look = () => document.visibilityState === 'visible' && setNow(Date.now())
    const timer = setTimeout(look, refreshDelay(newest == null ? 0 : now - newest))
    document.addEventListener('visibilitychange', look)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [now, newest])
  return now
}
