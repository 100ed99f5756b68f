/*
 * Checks that texts look the same on devices that lack their fonts, and how layout reacts when
 * fonts arrive late or are replaced. Most cases draw a text on a device that has the font, encode
 * the document with derived glyphs, open the copy on a device without it and compare the two
 * looks. The rest edit on one device and then install, bind or replace a font. Both devices are
 * shared by all tests, so tests that install a font on the bare one each use a family name of
 * their own.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { decodeMessage, type EngineNodeChange, encodeMessage } from '../../src/shared/schema/index.ts'
import { documentOf, layer, type TestEngine } from '../fixture.ts'
import { createFontWithCharacters } from './fixture.ts'
import { createSimulatedDevice } from './simulated-device.ts'

const rich = await createSimulatedDevice('Rare')
const bare = await createSimulatedDevice()

/**
 * The box follows the characters, so a wrong or missing font shows up in the size as well as in
 * the glyphs. Fields in the third argument replace the defaults whole: passing textData drops
 * "Aha".
 */
const text = (family: string, more: object = {}, guid = '1:1', parent = '0:1') =>
  layer(guid, parent, '!', {
    type: 'TEXT',
    fontName: { family, style: 'Regular', postscript: '' },
    fontSize: 20,
    textAutoResize: 'WIDTH_AND_HEIGHT',
    textData: { characters: 'Aha' },
    ...more,
  })

const copyOf = (engine: TestEngine) => engine.encodeDocumentKiwi({ derived: true })

const withFont = (...layers: EngineNodeChange[]) => rich.start(documentOf(...layers))

test('a text keeps its glyphs where its font is missing, until it is edited', () => {
  const engine = withFont(text('Rare', { textDecoration: 'UNDERLINE', textDecorationStyle: 'WAVY' }))
  const original = rich.look(engine, '1:1')
  const copy = copyOf(engine)
  // Outlines are stored once per distinct glyph: "A", "h" and "a" make three blobs.
  expect(decodeMessage(copy).blobs).toHaveLength(3)

  const far = bare.open(copy)
  expect(bare.look(far, '1:1')).toEqual(original)
  // No shaping took place, so the look came from the stored glyphs and not from a substitute font.
  expect(bare.fonts.stats.shapings).toBe(0)
  far.setProps(['1:1'], { textData: { characters: 'Aha, other words' } })
  // The new text has 16 characters and gets one substitute glyph for each. The stored glyphs
  // belong to the old characters and no longer apply.
  expect(bare.look(far, '1:1').glyphs).toHaveLength(16)
  expect(far.readNode('1:1')?.size?.x).toBeGreaterThan(100)
  // Substitutes must not be stored as if they were the real glyphs, so the edited text carries
  // none. Undoing the edit makes the earlier glyphs match again, and they can be passed on to a
  // further copy.
  expect(decodeMessage(copyOf(far)).nodeChanges?.some((node) => node.derivedTextData)).toBe(false)
  far.undo()
  expect(bare.look(far, '1:1')).toEqual(original)
  expect(bare.look(bare.open(copyOf(far)), '1:1')).toEqual(original)
})

// Changing case can change the length: "straße aha" has 10 characters but is shown with 11, as "ß"
// becomes "SS". Glyphs must therefore follow the shown letters, not the typed ones.
test.each([
  ['UPPER', 'straße aha', 'STRASSE AHA'],
  ['LOWER', 'AHA', 'aha'],
  ['TITLE', 'eine straße', 'Eine Straße'],
])(
  'exports of a text in %s have the letters that are shown, also without its font',
  (textCase, characters, shown) => {
    const engine = withFont(text('Rare', { textData: { characters }, textCase }))
    const original = rich.look(engine, '1:1')
    expect(original.characters).toBe(shown)
    expect(bare.look(bare.open(copyOf(engine)), '1:1')).toEqual(original)
  },
)

test("a character with an outline isn't stored as an emoji, even with a variation selector", () => {
  const engine = withFont(text('Rare', { textData: { characters: 'No. 1\uFE0F' } }))
  const letters = decodeMessage(copyOf(engine)).nodeChanges?.flatMap(
    (node) => node.derivedTextData?.glyphs ?? [],
  )
  // Without this check, the next one would also pass if no glyphs had been stored at all.
  expect(letters?.length).toBeGreaterThan(4)
  expect(letters?.flatMap(({ emojiCodePoints }) => emojiCodePoints ?? [])).toEqual([])
})

test('a copy made before a fallback font has loaded has substitute glyphs, the next one the right ones', async () => {
  // The fixed box stays 50 by 50 whichever font draws the heart, so the difference expected below
  // comes from the glyphs.
  const heart = { textData: { characters: '❤\uFE0F' }, textAutoResize: 'NONE', size: { x: 50, y: 50 } }
  const engine = withFont(text('Rare', heart))
  // Encodes a new copy on each call. The second call would still show the substitute if the first
  // had kept its glyphs while the fallback font was awaited.
  const copyElsewhere = () => bare.look(bare.open(copyOf(engine)), '1:1')
  const substitute = rich.look(engine, '1:1')
  expect(copyElsewhere()).toEqual(substitute)
  const { fonts } = rich
  fonts.bind('Noto Color Emoji', 'Regular', fonts.add(await createFontWithCharacters('❤')))
  expect(rich.look(engine, '1:1')).not.toEqual(substitute)
  expect(copyElsewhere()).toEqual(rich.look(engine, '1:1'))
})

test('stored glyphs survive moves and copies without the font, also in the journal, but are never sent', () => {
  const engine = withFont(text('Rare'))
  const original = rich.look(engine, '1:1')
  const far = bare.open(copyOf(engine))
  // Neither opacity nor position affects the glyphs, so the stored ones must stay valid.
  far.setProps(['1:1'], { opacity: 0.5, transform: { m00: 1, m01: 0, m02: 30, m10: 0, m11: 1, m12: 9 } })
  far.setSelection(['1:1'])
  far.command('DUPLICATE')
  const [twin] = far.it.selection
  // Gathers the changes of both the move and the duplication, as either could leak the stored
  // glyphs.
  const sent = far
    .events()
    .flatMap((event) => (event.type === 'DOCUMENT_CHANGED' ? decodeMessage(event.bytes).nodeChanges! : []))
  expect(sent.filter((change) => change.derivedTextData)).toEqual([])

  // Unlike the events, this message asks to keep derived data, so the original and its duplicate
  // can both be drawn after reopening.
  const reopened = bare.open(encodeMessage(far.table.toMessage({ keepDerived: true })))
  expect([bare.look(reopened, '1:1'), bare.look(reopened, twin)]).toEqual([original, original])
  // A new font size makes the stored outlines obsolete, and they are dropped from the table.
  far.setProps(['1:1'], { fontSize: 30 })
  expect(far.table.get('1:1')).not.toHaveProperty('derivedTextData')
})

test('an instance stores the glyphs of its overridden text and ignores those of an older style', () => {
  const engine = withFont(
    layer('1:5', '0:1', '!', {
      type: 'SYMBOL',
      stackMode: 'HORIZONTAL',
      stackCounterSizing: 'RESIZE_TO_FIT',
    }),
    text('Rare', {}, '1:1', '1:5'),
    ...['1:6', '1:7'].map((guid) =>
      layer(guid, '0:1', '#', { type: 'INSTANCE', symbolData: { symbolID: '1:5' } }),
    ),
    text('Rare', { styleType: 'TEXT', fontSize: 31 }, '1:8', '0:2'),
    text('Rare', { styleIdForText: { guid: '1:8' } }, '1:9'),
  )
  // Only the second instance gets words of its own. The first shows the same text as its symbol.
  engine.setProps(['I1:7;1:1'], { textData: { characters: 'Words of its own' } })
  const refs = ['I1:6;1:1', 'I1:7;1:1', '1:9']
  const original = refs.map((ref) => rich.look(engine, ref))
  const copy = copyOf(engine)
  const carriers = decodeMessage(copy).nodeChanges?.filter((node) => node.derivedSymbolData)
  // An instance stores glyphs just for texts whose source differs from that of the symbol's text.
  // So 1:7 carries some, while 1:6 relies on those of 1:1.
  expect(carriers?.map(({ guid }) => guid?.localID)).toEqual([7])

  // The copy goes through the bare device twice, which shows that a device without the font passes
  // stored glyphs on unchanged.
  const far = bare.open(copyOf(bare.open(copy)))
  expect(refs.map((ref) => bare.look(far, ref))).toEqual(original)
  expect(far.readNode('1:7')?.size).toEqual(original[1].size)
  // The text itself isn't touched, only its style. Size 12 instead of 31 shows that the stored
  // glyphs were recognised as outdated.
  far.setProps(['1:8'], { fontSize: 12 })
  expect(bare.look(far, '1:9').glyphs[0].size).toBe(12)
  far.setProps(['I1:6;1:1'], { textData: { characters: 'Typed without the font' } })
  expect(far.readNode('1:6')?.size?.x).toBeGreaterThan(150)
})

test('texts in the built-in fonts store no glyphs', async () => {
  // Plain Latin in a bundled family is dismissed before any layout. The Cyrillic letters take the
  // text past that shortcut.
  const engine = withFont(text('Inter', { textData: { characters: 'Aha → Привет' } }))
  const { fonts } = rich
  const bytes = await readFile(new URL('./faces/InterVariable.ttf', import.meta.url))
  fonts.bind('Inter', 'Regular', fonts.add(new Uint8Array(bytes)))
  expect(decodeMessage(copyOf(engine)).nodeChanges?.some((node) => node.derivedTextData)).toBe(false)
})

test('loading a font corrects the size of text typed without it, in the same undo step', () => {
  const engine = bare.start(documentOf(text('On Its Way')))
  engine.setProps(['1:1'], { textData: { characters: 'Typed before' } })
  const before = engine.readNode('1:1')?.size?.x
  // Discards the events of typing, so that the count below covers only the font's arrival.
  engine.events()
  bare.install('On Its Way')
  expect(engine.readNode('1:1')?.size?.x).not.toBe(before)
  expect(engine.events().filter((event) => event.type === 'DOCUMENT_CHANGED')).toHaveLength(1)
  expect(engine.table.get('1:1')?.size).toEqual(engine.readNode('1:1')?.size)
  // Still one step: the corrected size joined the typing, so a single undo reverts both.
  expect(engine.it.steps.history()).toHaveLength(1)
})

test('a font that loads during an undo step is applied after the step', () => {
  const engine = bare.start(documentOf(text('Late'), layer('1:2', '0:1', '#')))
  engine.setProps(['1:1'], { textData: { characters: 'Typed before' } })
  engine.txnBegin('Drag')
  // The open step changes another layer, so a new size of the text can come only from the font.
  engine.setProps(['1:2'], { opacity: 0.5 })
  bare.install('Late')
  engine.txnCommit()
  expect(engine.table.get('1:1')?.size).toEqual(engine.readNode('1:1')?.size)
})

test('replacing a font includes the overrides of instances', () => {
  const engine = withFont(
    layer('1:5', '0:1', '!', { type: 'SYMBOL' }),
    text('Inter', {}, '1:1', '1:5'),
    layer('1:6', '0:1', '#', { type: 'INSTANCE', symbolData: { symbolID: '1:5' } }),
  )
  const [from, to] = ['Gone', 'Rare'].map((family) => ({ family, style: 'Regular' }))
  // The symbol's own text stays in Inter, so "Gone" occurs nowhere but in this override.
  engine.setProps(['I1:6;1:1'], { fontName: { ...from, postscript: '' } })
  expect(engine.documentFonts()).toContainEqual(from)
  engine.command('REPLACE_FONTS', { fonts: [{ from, to }] })
  expect(engine.readNode('I1:6;1:1')?.fontName).toMatchObject(to)
})

test('instances use a font that loads after the file was opened, without changing the document', () => {
  const engine = bare.start(
    documentOf(
      layer('1:5', '0:1', '!', {
        type: 'SYMBOL',
        stackMode: 'HORIZONTAL',
        stackCounterSizing: 'RESIZE_TO_FIT',
      }),
      text('Slow', {}, '1:1', '1:5'),
      layer('1:6', '0:1', '#', { type: 'INSTANCE', symbolData: { symbolID: '1:5' } }),
    ),
  )
  const guess = engine.readNode('1:6')?.size
  bare.install('Slow')
  expect(engine.readNode('1:6')?.size).not.toEqual(guess)
  expect(engine.readNode('1:6')?.size).toEqual(engine.readNode('1:5')?.size)
  expect(bare.look(engine, 'I1:6;1:1')).toEqual(bare.look(engine, '1:1'))
  // Nobody edited the text here, so the new sizes are only laid out, not written. Otherwise,
  // merely opening a file would change it.
  expect(engine.events().filter((event) => event.type === 'DOCUMENT_CHANGED')).toEqual([])
})

test('a text whose font comes from a variable mode fits its box without that font, which is reported missing', () => {
  const engine = bare.start(documentOf(layer('1:2', '0:1', '#'), text('Gone', {}, '1:1', '1:2')))
  const make = (...args: Parameters<typeof engine.runCommand>) => engine.runCommand(...args).created
  const [collection] = make('CREATE_VARIABLE_COLLECTION', {})
  const [mode] = make('ADD_VARIABLE_MODE', { collection })
  // Creates a variable with one value for the default mode and another for the added mode, then
  // binds it to the text.
  const bind = (target: string, type: string, value: unknown, other: unknown) => {
    const [variable] = make('CREATE_VARIABLE', { collection, type, value })
    make('SET_VARIABLE_VALUE', { variable, mode, value: other })
    make('BIND_VARIABLE', { refs: ['1:1'], target, variable })
  }
  bind('FONT_FAMILY', 'STRING', 'Gone', 'Far')
  bind('FONT_SIZE', 'FLOAT', 20, 40)
  expect(engine.readNode('1:1')!.size).toEqual({ x: 37, y: 24 })
  // The mode is set on the parent, and the text inherits it. Family and size switch together, to
  // "Far" at 40, and the box grows from 37 by 24 to 69 by 49.
  make('SET_VARIABLE_MODE', { refs: ['1:2'], collection, mode })
  expect(engine.readNode('1:1')!.size).toEqual({ x: 69, y: 49 })
  expect(engine.documentFonts().map(({ family }) => family)).toEqual(['Far', 'Gone'])
})

test("reading a document's fonts in several calls finds all, including those of a text changed meanwhile", () => {
  const engine = bare.start(documentOf(text('Early'), text('Late', {}, '1:2')))
  // With an argument of 0, a call does a small part of the work and returns null until the list is
  // complete.
  const next = () => engine.documentFontsNext(0)
  expect(next()).toBeNull()
  let rest = next()
  while (!rest) rest = next()
  expect(rest).toEqual(engine.documentFonts())
  expect(rest.map(({ family }) => family)).toEqual(['Early', 'Late'])

  // The first four calls read the pages and the first text
  for (let read = 0; read < 4; read++) expect(next()).toBeNull()
  // The first text has already been read as "Early". The result must list "Other" in its place, so
  // a changed text has to be read again.
  engine.setProps(['1:1'], { fontName: { family: 'Other', style: 'Regular', postscript: '' } })
  for (rest = next(); !rest; ) rest = next()
  expect(rest.map(({ family }) => family)).toEqual(['Other', 'Late'])
})
