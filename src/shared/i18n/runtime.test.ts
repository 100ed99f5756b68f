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
  // what has no translation shows in English, and words of JavaScript are words
  expect([t('Empty'), t('Close'), t('constructor')]).toEqual(['Empty', 'Close', 'constructor'])
  expect(tp(1, '{n} file', '{n} files')).toBe('1 dosya')
  expect(tp(1.5, '{n} file', '{n} files')).toBe('1.5 files')
  expect([t('{a} of {b}', { a: 0 }), t('{a}')]).toEqual(['0 of {b}', '{a}'])
  expect(t('{toString}', {})).toBe('{toString}')
})

it('tells of a change once, also to listeners that come and go meanwhile', () => {
  const heard: string[] = []
  const off = onLocaleChange((locale) => {
    heard.push(locale)
    off()
    onLocaleChange((next) => heard.push(`late ${next}`))
  })
  setLocale('tr')
  setLocale('tr')
  setLocale('fr')
  expect(heard).toEqual(['tr', 'late en'])
})

it('keeps every placeholder of a text in its translation', () => {
  const names = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort().join()
  const broken = Object.entries(TR).filter(([text, turkish]) => {
    const [wanted, given] = [names(text), names(turkish)]
    // a counted text may say "1" itself
    return wanted !== given && !(given === '{n}' && wanted === '')
  })
  expect(broken).toEqual([])
})
