/**
 * Translation. Wrap every text that users read in `t`, or in `tp` if it depends on a number. The Turkish catalogue,
 * `TR` in `./tr/index.ts`, is loaded separately, when it is first needed.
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
