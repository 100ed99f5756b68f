/**
 * The look-up through which every text passes that a person reads. English is in the code itself; a
 * catalogue maps it to another language. Pages, the main process and the store each run this module.
 */

export const LOCALES = [
  { id: 'en', label: 'English' },
  { id: 'tr', label: 'Türkçe' },
] as const

export type Locale = (typeof LOCALES)[number]['id']
/** English text, placeholders included, to its translation. `context|text` translates a text in one place. */
export type Catalogue = Readonly<Record<string, string>>
export type Values = Readonly<Record<string, unknown>>

let locale: Locale = 'en'
let active: Catalogue | undefined
const catalogues = new Map<Locale, Catalogue>()
const listeners = new Set<(locale: Locale) => void>()

/** The text in the current language, with `{name}` replaced by the value of that name. */
export function t(text: string, values?: Values): string {
  return fill(translation(text) ?? text, values)
}

/** A text that means different things in different places: the context's translation wins. */
export function tx(context: string, text: string, values?: Values): string {
  return fill(translation(`${context}|${text}`) ?? translation(text) ?? text, values)
}

/** A counted text; `{n}` is the count. */
export function tp(n: number, one: string, other: string, values?: Values): string {
  return t(n === 1 ? one : other, { n, ...values })
}

// texts such as "constructor" are words, not inherited properties
const translation = (text: string): string | undefined =>
  active && Object.hasOwn(active, text) ? active[text] || undefined : undefined

const fill = (text: string, values?: Values): string =>
  values
    ? text.replace(/\{(\w+)\}/g, (whole, name) =>
        Object.hasOwn(values, name) ? String(values[name]) : whole,
      )
    : text

export const getLocale = (): Locale => locale
/** The tag for formatting numbers and dates and for sorting. */
export const intlLocale = (): string => (locale === 'tr' ? 'tr-TR' : 'en-US')
export const parseLocale = (value: unknown): Locale => (value === 'tr' ? 'tr' : 'en')

export function setLocale(code: unknown): void {
  const next = parseLocale(code)
  active = catalogues.get(next)
  if (next === locale) return
  locale = next
  for (const listener of [...listeners]) listener(next)
}

/** A catalogue of the current language is used at once; nobody is told. */
export function registerCatalogue(code: Locale, catalogue: Catalogue): void {
  catalogues.set(code, catalogue)
  if (code === locale) active = catalogue
}

export const hasCatalogue = (code: Locale): boolean => code === 'en' || catalogues.has(code)

export function onLocaleChange(listener: (locale: Locale) => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
