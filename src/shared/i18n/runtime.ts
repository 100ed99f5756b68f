/**
 * Translates texts for users. The code contains the English texts, and a catalogue maps them to another language.
 * Pages, the main process and the store process each load this module.
 */

/** The languages of the interface. `tag` determines how numbers and dates are formatted. */
export const LOCALES = [
  { id: 'en', label: 'English', tag: 'en-US' },
  { id: 'tr', label: 'Türkçe', tag: 'tr-TR' },
] as const

export type Locale = (typeof LOCALES)[number]['id']
/**
 * Maps English texts, including their placeholders, to translations. A key of the form `context|text` applies only to
 * that context.
 */
export type Catalogue = Readonly<Record<string, string>>
export type Values = Readonly<Record<string, unknown>>

let locale: Locale = 'en'
let active: Catalogue | undefined
const catalogues = new Map<Locale, Catalogue>()
const listeners = new Set<(locale: Locale) => void>()

/** Returns a text in the current language, with each `{name}` replaced by the value of that name. */
export function t(text: string, values?: Values): string {
  return fillPlaceholders(findTranslation(text) ?? text, values)
}

/**
 * Translates a text that has different meanings in different places. If there is no translation for the context, the
 * general one is used.
 */
export function tx(context: string, text: string, values?: Values): string {
  return fillPlaceholders(findTranslation(`${context}|${text}`) ?? findTranslation(text) ?? text, values)
}

/** Translates a text that depends on a number. `{n}` is replaced by the number. */
export function tp(n: number, one: string, other: string, values?: Values): string {
  return t(n === 1 ? one : other, { n, ...values })
}

// `hasOwn`, since a text such as "constructor" would otherwise be found as an inherited property
const findTranslation = (text: string): string | undefined =>
  active && Object.hasOwn(active, text) ? active[text] || undefined : undefined

const fillPlaceholders = (text: string, values?: Values): string =>
  values
    ? text.replace(/\{(\w+)\}/g, (whole, name) =>
        Object.hasOwn(values, name) ? String(values[name]) : whole,
      )
    : text

export const getLocale = (): Locale => locale
/** Returns the language tag for formatting numbers and dates and for sorting. */
export const intlLocale = (): string => LOCALES.find(({ id }) => id === locale)!.tag
export const parseLocale = (value: unknown): Locale => LOCALES.find(({ id }) => id === value)?.id ?? 'en'

export function setLocale(code: unknown): void {
  const next = parseLocale(code)
  active = catalogues.get(next)
  if (next === locale) return
  locale = next
  for (const listener of [...listeners]) listener(next)
}

/**
 * Adds the translations for a language. If it is the current language, they are used from now on, but listeners aren't
 * notified.
 */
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
