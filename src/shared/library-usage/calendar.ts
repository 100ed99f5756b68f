export const DAY = 24 * 60 * 60 * 1000

/** Returns the date in UTC, in the form 2026-12-28. */
export const formatUtcDay = (time: number): string => new Date(time).toISOString().slice(0, 10)
export const formatDay = formatUtcDay
export const parseDay = (day: string): number => Date.parse(`${day}T00:00:00Z`)

const SATURDAY = 6
export const isSaturday = (day: string): boolean => new Date(parseDay(day)).getUTCDay() === SATURDAY

/** Returns the first day of a date's week. Weeks start on Sunday and are identified by this day. */
export function firstDayOfWeek(day: string): string {
  const at = parseDay(day)
  return formatDay(at - new Date(at).getUTCDay() * DAY)
}

export const nextWeek = (week: string): string => formatDay(parseDay(week) + 7 * DAY)
