/** The language of a page: finds the user's choice, loads its texts, and renders components again when it changes. */
import { useSyncExternalStore } from 'react'
import type { CommonBridge } from '../../shared/bridge.ts'
import {
  getLocale,
  hasCatalogue,
  type Locale,
  onLocaleChange,
  parseLocale,
  setLocale,
  t,
} from '../../shared/i18n/index.ts'
import { loadCatalogue } from '../../shared/i18n/load-catalogue.ts'
import { readDeviceValue, writeDeviceValue } from '../device-storage.ts'

export const LOCALE_STORAGE_KEY = 'quorix-locale'

const bridge = () => (window as { quorix?: Partial<CommonBridge> }).quorix

const storedLocale = (): Locale => parseLocale(readDeviceValue(LOCALE_STORAGE_KEY))

let requestedLocale: Locale = 'en'

/** Switches the page to a language. Its texts are loaded when they are needed for the first time. */
export async function applyLocale(code: unknown): Promise<void> {
  const locale = parseLocale(code)
  requestedLocale = locale
  if (!hasCatalogue(locale)) {
    await loadCatalogue(locale)
    // the user may have chosen another language while the texts were loading
    if (requestedLocale !== locale) return
  }
  setLocale(locale)
  document.documentElement.lang = locale
}

let started: Promise<void> | undefined

/** Switches the page to the user's language. Only the first call does this; later calls return the same promise. */
export function initLocale(): Promise<void> {
  started ??= loadAndWatchLocale()
  return started
}

async function loadAndWatchLocale(): Promise<void> {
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
  // if the texts can't be loaded, the page stays in English
  if (locale !== 'en') await applyLocale(locale).catch((reason) => console.warn('language:', reason))
}

export async function setLocalePreference(next: unknown): Promise<void> {
  const locale = parseLocale(next)
  // store the choice on this device; in the desktop application, the main process also stores it
  writeDeviceValue(LOCALE_STORAGE_KEY, locale === 'en' ? null : locale)
  await applyLocale(locale)
  if (requestedLocale === locale) await bridge()?.setLocale?.(locale)
}

/** Renders the component again when the language changes. */
export const useLocale = (): Locale => useSyncExternalStore(onLocaleChange, getLocale)

/** Returns the translation function `t` for a component, and renders the component again when the language changes. */
export function useT(): typeof t {
  useLocale()
  return t
}
