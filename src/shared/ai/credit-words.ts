/*
 * Formats credit amounts, with at most two decimals, and renewal days for the locale that
 * `intlLocale` returns.
 */
import { intlLocale } from '../i18n/index.ts'

export const formatCredits = (credits: number): string =>
  credits.toLocaleString(intlLocale(), { maximumFractionDigits: 2 })

/** When a month's credits begin anew. */
export const resetDate = (time: number): string =>
  new Intl.DateTimeFormat(intlLocale(), { month: 'long', day: 'numeric' }).format(time)
