/**
 * Texts and languages: wrap every text a person reads in `t`, counted ones in `tp`.
 * `TR` (in `./tr/index.ts`) is loaded on its own, when Turkish is first needed.
 */
export {
  type Catalogue,
  getLocale,
  hasCatalogue,
  intlLocale,
  LOCALES,
  type Locale,
  onLocaleChange,
  parseLocale,
  registerCatalogue,
  setLocale,
  t,
  tp,
  tx,
  type Values,
} from './runtime.ts'
