/*
 * Checks which capital "i" gets when a text is set to upper case, dotted as in Turkish or plain.
 * Expected words are laid out as labels, and their glyph ids are compared with those of the layer,
 * whose stored characters stay in lower case. The first test varies the neighbouring texts and the
 * interface language, the second covers an override inside an instance.
 */
import { afterEach, beforeAll, expect, test } from 'vitest'
import { setLocale } from '../../src/shared/i18n/index.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { startTextInNode } from './fixture.ts'
import { specForLabel } from './text-spec.ts'
import { layOutLabel, textLayoutOf } from './texts.ts'

beforeAll(startTextInNode)
// The locale is shared by the whole module, so a test that leaves it on "tr" could change the next
// one.
afterEach(() => setLocale('en'))

const text = (guid: string, parent: string, characters: string) =>
  layer(guid, parent, '!', { type: 'TEXT', textData: { characters }, textAutoResize: 'WIDTH_AND_HEIGHT' })
const lettersOf = (engine: TestEngine, ref: string) =>
  textLayoutOf(engine.it.doc.layer(ref)!).runs.flatMap(({ ids }) => [...ids])
const glyphs = (characters: string) =>
  layOutLabel(specForLabel(characters)).runs.flatMap(({ ids }) => [...ids])

/**
 * Its 46 letters exceed `ENOUGH_LETTERS` (40), so the search ends at the frame and neither page
 * nor locale counts.
 */
const ENGLISH = 'Sign in with the address that you have given to your bank'
// "Büyük indirim başladı" has 2 Turkish letters (ş, ı) among 19, above the share of 1 in 20.
test.each([
  ['beside a Turkish text', 'Büyük indirim başladı', '', 'en', 'İNDİRİMLİ'],
  ['on an English screen of a Turkish page', ENGLISH, 'Büyük indirim başladı', 'en', 'INDIRIMLI'],
  ['where little is written, in a Turkish interface', 'Ok', '', 'tr', 'İNDİRİMLİ'],
  ['among English texts, whoever writes', ENGLISH, '', 'tr', 'INDIRIMLI'],
])('capitals of a text that doesn’t tell its language: %s', (_, beside, elsewhere, locale, shown) => {
  const file = documentOf(
    layer('1:1', '0:1', '!', { type: 'FRAME' }),
    text('1:2', '1:1', beside),
    text('1:3', '1:1', 'indirimli'),
    text('1:4', '0:1', elsewhere),
  )
  const engine = testEngine(file)
  setLocale(locale as 'en')
  // The locale must be set before this write, which decides the language and stores it.
  engine.setProps(['1:3'], { textCase: 'UPPER' })
  expect(lettersOf(engine, '1:3')).toEqual(glyphs(shown))
  // The result must not depend on the language of the other user's interface
  setLocale(locale === 'tr' ? 'en' : 'tr')
  const other = testEngine()
  other.loadKiwi(engine.encodeDocumentKiwi())
  expect(lettersOf(other, '1:3')).toEqual(glyphs(shown))
})

test('the language is also stored in an instance, and undoing the case change removes it', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      text('1:2', '1:1', 'indirimli'),
      layer('1:3', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      text('1:4', '0:1', 'Büyük indirim başladı'),
    ),
  )
  engine.setProps(['I1:3;1:2'], { textCase: 'UPPER' })
  expect(lettersOf(engine, 'I1:3;1:2')).toEqual(glyphs('İNDİRİMLİ'))
  expect(lettersOf(engine, '1:2')).toEqual(glyphs('indirimli'))
  engine.undo()
  // Empty overrides mean that one undo took back both the case and the language.
  expect(engine.readNode('1:3')?.symbolData?.symbolOverrides ?? []).toEqual([])
})
