/*
 * Checks translation lookup, placeholder filling and change notices against a small catalogue,
 * then compares the placeholders of the real Turkish one. The language is state of the runtime
 * module, so it goes back to English after each test.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { onLocaleChange, registerCatalogue, setLocale, t, tp, tx } from './runtime.ts'
import { TR } from './tr/index.ts'

beforeEach(() =>
  registerCatalogue('tr', { Open: 'Aç', 'state|Open': 'Açık', Empty: '', '{n} file': '{n} dosya' }),
)
afterEach(() => setLocale('en'))

it('translates, by context where there is one, and fills placeholders', () => {
  setLocale('tr')
  expect([t('Open'), tx('state', 'Open'), tx('verb', 'Open')]).toEqual(['Aç', 'Açık', 'Aç'])
  // A text without a translation stays English, and "constructor" is treated as a text, not as an inherited property.
  expect([t('Empty'), t('Close'), t('constructor')]).toEqual(['Empty', 'Close', 'constructor'])
  expect(tp(1, '{n} file', '{n} files')).toBe('1 dosya')
  // Only exactly 1 takes the singular. The plural isn't in this small catalogue, so the English
  // text is filled instead.
  expect(tp(1.5, '{n} file', '{n} files')).toBe('1.5 files')
  expect([t('{a} of {b}', { a: 0 }), t('{a}')]).toEqual(['0 of {b}', '{a}'])
  expect(t('{toString}', {})).toBe('{toString}')
})

it('notifies listeners of a change once, even if some are added or removed meanwhile', () => {
  const heard: string[] = []
  const off = onLocaleChange((locale) => {
    heard.push(locale)
    off()
    onLocaleChange((next) => heard.push(`late ${next}`))
  })
  setLocale('tr')
  setLocale('tr')
  // An unknown code falls back to English, which is a change from Turkish. Only the listener added
  // during the first notice is left to hear it.
  setLocale('fr')
  expect(heard).toEqual(['tr', 'late en'])
})

it('keeps every placeholder of a text in its translation', () => {
  // Duplicates are dropped and names sorted, so a translation may repeat or reorder placeholders.
  const names = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort().join()
  const broken = Object.entries(TR).filter(([text, turkish]) => {
    const [wanted, given] = [names(text), names(turkish)]
    // the singular may contain "1" instead of the placeholder
    return wanted !== given && !(given === '{n}' && wanted === '')
  })
  expect(broken).toEqual([])
})
