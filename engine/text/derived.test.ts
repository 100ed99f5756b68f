/*
 * Runs the text engine in Node to check that letters travel with a document as outlines and that a
 * text's box follows when its font turns up. The font registry is set up once and shared by the
 * tests, so a binding or callback left by one is still there for the next. The first test passes a
 * document through encoding and decoding into a second engine; the others stay within one.
 */
import { readFile } from 'node:fs/promises'
import { beforeAll, expect, test } from 'vitest'
import { decodeMessage, encodeMessage } from '../../src/shared/schema/index.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { startTextInNode } from './fixture.ts'
import { glyphOutline, textLayoutOf, texts } from './texts.ts'

beforeAll(async () => {
  const { fonts } = await startTextInNode()
  const bytes = await readFile(new URL('./faces/InterVariable.ttf', import.meta.url))
  fonts.bind('Only Here', 'Regular', fonts.add(new Uint8Array(bytes)))
})

const text = (family: string) =>
  layer('1:1', '0:1', '!', {
    type: 'TEXT',
    fontName: { family, style: 'Regular', postscript: '' },
    fontSize: 20,
    textAutoResize: 'WIDTH_AND_HEIGHT',
    textData: { characters: 'Aha' },
  })

test('a text keeps its letters where its font is missing, until somebody types', () => {
  const engine = testEngine(documentOf(text('Only Here')))
  const layout = textLayoutOf(engine.it.doc.node('1:1')!)
  const copy = decodeMessage(engine.encodeDocumentKiwi({ derived: true }))
  const record = copy.nodeChanges?.find((node) => node.type === 'TEXT')
  expect(record?.derivedTextData?.glyphs).toHaveLength(3)
  // The same letter is stored once
  expect(copy.blobs).toHaveLength(3)
  // Both engines use the same registry, where 'Only Here' is bound, so only a changed family makes
  // the second engine fall back on the stored outlines.
  if (record?.fontName) record.fontName = { ...record.fontName, family: 'Elsewhere' }

  const far = testEngine()
  far.loadKiwi(encodeMessage(copy))
  const node = far.it.doc.node('1:1')!
  const shown = textLayoutOf(node)
  expect(far.readNode('1:1')?.size).toEqual(engine.readNode('1:1')?.size)
  // Each stored glyph comes back as a run with a single id, while the first layout holds all three
  // in run 0. Positions alternate x and y, so glyph 2 has its x at index 4.
  expect(shown.runs.map((run) => [run.x, glyphOutline(run.instance, run.ids[0])])).toEqual(
    [...layout.runs[0].ids].map((id, i) => [
      layout.runs[0].positions[i * 2],
      glyphOutline(layout.runs[0].instance, id),
    ]),
  )
  far.setProps(['1:1'], { textData: { characters: 'Aha, other words' } })
  expect(textLayoutOf(node).runs[0].instance.outlined).toBeUndefined()
  expect(far.readNode('1:1')?.size?.x).toBeGreaterThan(100)
})

test('texts in the built-in faces carry no letters', () => {
  const engine = testEngine(documentOf(text('Inter')))
  const copy = decodeMessage(engine.encodeDocumentKiwi({ derived: true }))
  expect(copy.nodeChanges?.some((node) => node.derivedTextData)).toBe(false)
  // Rules out that the letters are absent merely because the face was never bound.
  expect(texts().fonts.state('Inter', 'Regular')).toBe('BOUND')
})

test('a font that arrives mends the box of what was typed without it, in the same step', () => {
  const { fonts } = texts()
  const engine = testEngine(documentOf(text('On Its Way')))
  engine.setProps(['1:1'], { textData: { characters: 'Typed before' } })
  const before = engine.readNode('1:1')?.size?.x
  engine.events()
  fonts.onBound = () => engine.it.fontsChanged()
  fonts.bind('On Its Way', 'Regular', 1)
  // The registry outlives this test, so the callback must not keep pointing at this engine.
  fonts.onBound = () => {}
  expect(engine.readNode('1:1')?.size?.x).not.toBe(before)
  expect(engine.events().filter((event) => event.type === 'DOCUMENT_CHANGED')).toHaveLength(1)
  expect(engine.table.get('1:1')?.size).toEqual(engine.readNode('1:1')?.size)
  // The one step is the typing; the new box adds none of its own.
  expect(engine.it.steps.history()).toHaveLength(1)
})
