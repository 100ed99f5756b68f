import { intlLocale } from '../i18n/index.ts'

export const formatCredits = (credits: number): string =>
  credits.toLocaleString(intlLocale(), { maximumFractionDigits: 2 })

/** Formats the day on which the monthly credits are renewed. */
export const formatRenewalDate = (time: number): string =>
  new Intl.DateTimeFormat(intlLocale(), { month: 'long', day: 'numeric' }).format(time)
