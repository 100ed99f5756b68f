import { intlLocale } from './runtime.ts'

/** Returns a file size as text in the current language, for example "88 MB". */
export const formatMegabytes = (bytes: number): string =>
  new Intl.NumberFormat(intlLocale(), { style: 'unit', unit: 'megabyte', maximumFractionDigits: 0 }).format(
    bytes / 1e6,
  )
