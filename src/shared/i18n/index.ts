/**
 * Translation. Wrap every text that users read in `t`, or in `tp` if it depends on a number. `load-catalogue.ts` loads
 * the translations, and isn't exported here because some bundles must not contain them.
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
