/** The page's side of the language: where it comes from, how it changes, how components follow it. */
import { useSyncExternalStore } from 'react'
import type { CommonBridge } from '../../shared/bridge.ts'
import {
  getLocale,
  hasCatalogue,
  type Locale,
  onLocaleChange,
  parseLocale,
  registerCatalogue,
  setLocale,
  t,
} from '../../shared/i18n/index.ts'
import { keep, kept } from '../kept.ts'

export const LOCALE_STORAGE_KEY = 'quorix-locale'

const bridge = () => (window as { quorix?: Partial<CommonBridge> }).quorix

const storedLocale = (): Locale => parseLocale(kept(LOCALE_STORAGE_KEY))

let wanted: Locale = 'en'

/** Makes a language current in this page, loading its texts when they are first needed. */
export async function applyLocale(code: unknown): Promise<void> {
  const locale = parseLocale(code)
  wanted = locale
  if (!hasCatalogue(locale)) {
    const { TR } = await import('../../shared/i18n/tr/index.ts')
    registerCatalogue('tr', TR)
    // another language may have been chosen meanwhile
    if (wanted !== locale) return
  }
  setLocale(locale)
  document.documentElement.lang = locale
}

let started: Promise<void> | undefined

/** Brings the page into the user's language; runs once, later calls wait for the same start. */
export function initLocale(): Promise<void> {
  started ??= start()
  return started
}

async function start(): Promise<void> {
  const follow = (code: unknown) => {
    applyLocale(code).catch((reason) => console.warn('language:', reason))
  }
  const listen = bridge()?.onLocaleChanged
  if (listen) listen(follow)
  else {
    window.addEventListener('storage', (event) => {
      if (event.key === null || event.key === LOCALE_STORAGE_KEY) follow(storedLocale())
    })
  }
  const given = bridge()?.locale
  const locale = given === undefined ? storedLocale() : parseLocale(given)
  // texts that don't load leave the page in English
  if (locale !== 'en') await applyLocale(locale).catch((reason) => console.warn('language:', reason))
}

export async function setLocalePreference(next: unknown): Promise<void> {
  const locale = parseLocale(next)
  // the main process keeps the choice, too, where there is one
  keep(LOCALE_STORAGE_KEY, locale === 'en' ? null : locale)
  await applyLocale(locale)
  if (wanted === locale) await bridge()?.setLocale?.(locale)
}

/** Renders the component again when the language changes. */
export const useLocale = (): Locale => useSyncExternalStore(onLocaleChange, getLocale)

/** `t` for components: the texts follow a change of language. */
export function useT(): typeof t {
  useLocale()
  return t
}
