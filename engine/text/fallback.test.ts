/*
 * Checks which font each piece of a text ends up in when its own font lacks the characters. Most
 * tests build a device from a map of family names to the letters those fonts contain, then lay out
 * strings and compare the family reported for each run. Layout and font loading alternate: a
 * layout asks for families, the helper binds them or marks them missing, and the text is laid out
 * again until nothing more is asked. Fonts stay loaded between calls on the same device, so the
 * order of calls within a test matters. The last test instead measures layers in whole documents.
 */
import { expect, test, vi } from 'vitest'
import { characterOfFallbackFamily } from '../../src/shared/fonts/fallback-family.ts'
import { documentOf, layer } from '../fixture.ts'
import type { Fields } from '../layer.ts'
import { createFontWithCharacters } from './fixture.ts'
import { createSimulatedDevice } from './simulated-device.ts'

const charOf = (codePoint: number) => String.fromCodePoint(codePoint)

/** Simulates an offline device that has these font families in addition to the built-in one. */
async function computerWith(installed: Record<string, string>) {
  // The layout modules are imported only after this reset, so each device starts with fresh module
  // state and no fonts left over from an earlier one.
  vi.resetModules()
  const { startTextInNode } = await import('./fixture.ts')
  const { specForLabel } = await import('./text-spec.ts')
  const { layOutLabel } = await import('./texts.ts')
  const { fonts } = await startTextInNode()
  const faces = new Map<string, number>()
  // Adding a font yields a face id but binds it to no family; that happens only when a layout
  // requests it.
  for (const [family, letters] of Object.entries(installed))
    faces.set(family, fonts.add(await createFontWithCharacters(letters)))
  fonts.fallbackFamilies = ['Noto Sans', 'DejaVu Sans']
  const asked: string[] = []
  const requested: string[] = []
  // Requests are only queued here and answered later in the loop of `setIn`. The line break
  // separates family from style because family names contain spaces.
  fonts.onRequest = (family, style) => {
    asked.push(`${family}\n${style}`)
    requested.push(`${family} ${style}`)
  }
  const setIn = (characters: string, family = 'Inter', more: Partial<Fields> = {}) => {
    const fontName = { family, style: 'Bold', postscript: '' }
    const set = () => layOutLabel(specForLabel(characters, { fontSize: 16, fontName, ...more }))
    let layout = set()
    // Each new layout can queue further requests, so the loop runs until the queue is empty.
    for (let pair = asked.shift(); pair; pair = asked.shift()) {
      const [family, style] = pair.split('\n')
      const sign = characterOfFallbackFamily(family)
      // A requested family can stand for a single character. The first installed font containing
      // that character then answers; otherwise the family is looked up by its own name.
      const holder = Object.keys(installed).find((name) => sign && installed[name].includes(charOf(sign)))
      const face = faces.get(holder ?? family)
      if (face === undefined) fonts.setMissing(family, style)
      else fonts.bind(family, style, face)
      layout = set()
    }
    const familyOf = (face: number) => [...faces].find(([, id]) => id === face)?.[0]
    // Glyph 0 is the missing glyph, so a run containing one counts as a box. Faces that weren't
    // installed here are reported as Inter.
    return layout.runs.map((run) =>
      run.ids.some((id) => id === 0) ? 'a box' : (familyOf(run.instance.face.id) ?? 'Inter'),
    )
  }
  // Unlike `asked`, `requested` is never emptied, so tests can inspect it after layout.
  return Object.assign(setIn, { requested })
}

test.each([
  ['Linux', 'Noto Sans CJK SC', 'Noto Sans CJK JP', 'Noto Sans CJK KR'],
  ['Windows', 'Microsoft YaHei', 'Yu Gothic', 'Malgun Gothic'],
  ['macOS', 'PingFang SC', 'Hiragino Sans', 'Apple SD Gothic Neo'],
])('letters of East Asia come from what %s has installed', async (_, chinese, japanese, korean) => {
  const set = await computerWith({
    [chinese]: '中文直、',
    [japanese]: '日本語のて直、',
    [korean]: '한국어',
  })
  expect(set('Hi 中文、')).toEqual(['Inter', chinese])
  expect(set('한국어')).toEqual([korean])
  // Japanese text uses different forms of some Chinese characters
  expect(new Set(set('直て、'))).toEqual(new Set([japanese]))
})

test('any installed font serves for a symbol that belongs to no script', async () => {
  const set = await computerWith({ 'DejaVu Sans': '⚙' })
  expect(set('⚙')).toEqual(['DejaVu Sans'])
})

test('a text whose font is missing keeps its appearance when other texts load a font', async () => {
  const set = await computerWith({ 'DejaVu Sans': '⚙ab' })
  // The symbol goes first and loads DejaVu Sans, which also has "a" and "b". The second text must
  // still fall back to Inter.
  expect([set('⚙'), set('ab', 'Nowhere')]).toEqual([['DejaVu Sans'], ['Inter']])
})

test('characters missing in a font get the same fallback, whichever fonts were loaded before', async () => {
  const set = await computerWith({ Capitals: 'AB', 'Noto Sans': '⚙ab' })
  expect(set('⚙')).toEqual(['Noto Sans'])
  expect(set('ABab', 'Capitals')).toEqual(['Capitals', 'Inter'])
  // The built-in font has this emoji only in black
  const alone = await computerWith({ 'Noto Color Emoji': '❤' })
  expect(alone('❤\ufe0f')).toEqual(['Noto Color Emoji'])
})

test('a black symbol next to an emoji stays black', async () => {
  const set = await computerWith({ 'Noto Color Emoji': '🎉☎', 'DejaVu Sans': '☎' })
  // Both fonts have the telephone, so the variation selector decides: U+FE0E asks for the text
  // form, U+FE0F for the emoji form.
  expect(set('🎉☎\ufe0e☎\ufe0f')).toEqual(['Noto Color Emoji', 'DejaVu Sans', 'Noto Color Emoji'])
})

test('characters get the fallback family for their script, whichever fonts were loaded before', async () => {
  const set = await computerWith({ 'Noto Sans Lao': 'ກ', 'DejaVu Sans': '⚙ກ' })
  // Loads DejaVu Sans first, which also has the Lao letter and could wrongly win the next layout.
  set('⚙')
  expect(set('ກ')).toEqual(['Noto Sans Lao'])
})

test('any installed font is the last resort, requested once for all characters it has', async () => {
  const set = await computerWith({ Hieroglyphs: '𓀀𓀁', Odd: '⚙' })
  expect(set('𓀀𓀁𓀂')).toEqual(['Hieroglyphs', 'a box'])
  expect(set('⚙')).toEqual(['Odd'])
  // Each font uses private-use code points for different characters, so no other font may replace them
  const icons = await computerWith({ Icons: '\ue001' })
  expect(icons('\ue001')).toEqual(['a box'])
})

test("fallback fonts match a weight set on a variable font's axis", async () => {
  const set = await computerWith({ 'Noto Sans JP': 'あ' })
  // `setIn` still names the style Bold, but the axis value 290 takes precedence and leads to
  // Light, conventionally 300.
  const fontVariations = [{ axisTag: 0x77676874, axisName: '', value: 290 }]
  set('あ', 'Inter', { fontVariations })
  expect(set.requested).toContain('Noto Sans JP Light')
  expect(set.requested).not.toContain('Noto Sans JP Bold')
})

test('texts in instances are measured again when the bold style of a fallback font loads', async () => {
  const { fonts, start } = await createSimulatedDevice()
  const font = fonts.add(await createFontWithCharacters('ש'))
  const label = {
    type: 'TEXT',
    textAutoResize: 'WIDTH_AND_HEIGHT',
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
    textData: { characters: 'ששששששששש' },
  }
  // The button fits its content, so a change in label width also shows in the width of the
  // instance.
  const button = { type: 'SYMBOL', stackMode: 'HORIZONTAL', stackPrimarySizing: 'RESIZE_TO_FIT' }
  const instance = { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }
  const open = () =>
    start(
      documentOf(
        layer('1:1', '0:1', '!', button),
        layer('1:2', '1:1', '!', label),
        layer('1:3', '0:1', '"', instance),
      ),
    )
  const measure = (engine: ReturnType<typeof open>) =>
    ['1:3', 'I1:3;1:2'].map((id) => engine.readNode(id)?.size?.x)
  const engine = open()
  fonts.bind('Noto Sans Hebrew', 'Regular', font)
  const regular = measure(engine)
  fonts.bind('Noto Sans Hebrew', 'Bold', font)
  // A newly opened document provides the expected widths. The older engine, already measured with
  // Regular, must reach the same ones, and the check that they differ from `regular` keeps the
  // comparison meaningful.
  const bold = measure(open())
  expect(bold).not.toEqual(regular)
  expect(measure(engine)).toEqual(bold)
})
