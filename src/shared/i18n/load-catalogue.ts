import { type Catalogue, hasCatalogue, type Locale, registerCatalogue } from './runtime.ts'

/** Imports the translations of each language. Each is a separate file, which is loaded when it is first needed. */
const IMPORTS: Record<Exclude<Locale, 'en'>, () => Promise<Catalogue>> = {
  tr: async () => (await import('./tr/index.ts')).TR,
}

/** Loads the translations of a language, unless they are loaded already. */
export async function loadCatalogue(locale: Locale): Promise<void> {
  if (locale !== 'en' && !hasCatalogue(locale)) registerCatalogue(locale, await IMPORTS[locale]())
}
