/*
 * Runs commands for variables, modes and styles against a sample document and checks what the
 * layers show afterwards. Each test builds its own engine, so no state passes from one test to the
 * next. A test usually sends a command by name, then changes a variable, mode or style and reads a
 * layer back to see whether it still follows that source. Literal ids such as '2:10' name nodes of
 * the sample or shapes a test adds, while ids of things made by a command come from its `created`
 * list. A range given to setStyleRange counts only for the next write, so it is set again right
 * before each one.
 */
import { expect, test } from 'vitest'
import { VARIABLES_DOCUMENT } from '../../src/renderer/editor/samples/variables.ts'
import { guidKey, type Message } from '../../src/shared/schema/index.ts'
import { OK } from '../engine.ts'
import { layer, testEngine } from '../fixture.ts'

/**
 * Both are modes of the THEME collection. A layer in the light mode shows red 0xf5 and radius 8,
 * one in the dark mode shows 0x1e and 16, and most checks below tell the modes apart by these
 * pairs.
 */
const [LIGHT, DARK] = ['5:200', '5:201']
const THEME = '7:2'
const BG = '5:20'

/** Returns the visible red value of the fill and the corner radius. */
const look = (engine: ReturnType<typeof testEngine>, id: string) => {
  // Colour channels are fractions from 0 to 1. Scaling by 255 and rounding gives whole numbers
  // such as 0xf5, so small float errors can't fail a comparison. The assertions with `!` make this
  // usable only for layers that have a first paint with a colour.
  const { fillPaints, cornerRadius } = engine.readNode(id)!
  return [Math.round(fillPaints![0]!.color!.r * 255), cornerRadius]
}

// Layer 2:1 starts light and 2:10 starts dark, so only 2:1 can show the effect of the page's new
// mode.
test('changing the mode of a page changes all layers on it by writing only the page', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  expect([look(engine, '2:1'), look(engine, '2:10')]).toEqual([
    [0xf5, 8],
    [0x1e, 16],
  ])
  // Discards the events collected up to here, so that the search below finds the change made by
  // the command and not an earlier one.
  engine.events()
  expect(engine.command('SET_VARIABLE_MODE', { page: '0:1', collection: THEME, mode: DARK })).toBe(OK)
  expect(look(engine, '2:1')).toEqual([0x1e, 16])
  const stored = engine.events().find((event) => event.type === 'DOCUMENT_CHANGED')!
  // The page must be the only stored change. The new look of 2:1 is derived from the page's mode
  // and isn't written to the layer.
  expect((stored.message as Message).nodeChanges!.map(({ guid }) => guidKey(guid!))).toEqual(['0:1'])
  engine.undo()
  expect(look(engine, '2:1')).toEqual([0xf5, 8])
})

test('an extended collection changes the overridden variables where its mode is chosen', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const { created } = engine.runCommand('EXTEND_VARIABLE_COLLECTION', { collection: THEME, name: 'Brand' })
  // The extension's own id comes first, followed by the ids of its modes in the order of the
  // parent's modes: light, then dark.
  const [brand, light] = created
  const blue = { r: 0, g: 0, b: 1, a: 1 }
  // The variable belongs to THEME but the mode belongs to the extension, so the value is stored as
  // an override in the extension and the variable itself keeps its light value.
  expect(engine.command('SET_VARIABLE_VALUE', { variable: BG, mode: light, value: blue })).toBe(OK)
  engine.command('SET_VARIABLE_MODE', { refs: ['2:10'], collection: brand, mode: created[2] })
  const modes = engine.variableModes('2:10').map((each) => [each.collectionId, each.resolvedModeId])
  // Choosing the extension's dark mode also decides the mode of the parent collection, which
  // resolves to DARK.
  expect(modes).toContainEqual([THEME, DARK])
  engine.undo()
  engine.command('SET_VARIABLE_MODE', { refs: ['2:1'], collection: brand, mode: light })
  // The overridden blue has no red, which gives 0. The radius isn't overridden and still comes
  // from the parent's light mode, which gives 8.
  expect(look(engine, '2:1')).toEqual([0, 8])
  expect(look(engine, '2:10')).toEqual([0x1e, 16])
  const dark = created[2]!
  // Choosing a mode of the parent on the same layer takes the place of the extension's mode, so
  // the blue override no longer applies.
  engine.command('SET_VARIABLE_MODE', { refs: ['2:1'], collection: THEME, mode: DARK })
  expect(look(engine, '2:1')).toEqual([0x1e, 16])
  // Seen through the extension, the variable has values under the extension's mode ids. Light
  // holds the override, and dark shows the alias inherited from the parent together with the
  // colour it resolves to.
  const { valuesByMode, resolvedValuesByMode } = engine.variables(brand).find(({ id }) => id === BG)!
  expect(valuesByMode).toMatchObject({ [light!]: blue, [dark]: { alias: '5:3' } })
  expect(resolvedValuesByMode).toMatchObject({ [light!]: blue, [dark]: { r: expect.closeTo(0x1e / 255) } })
  // A mode added to the parent collection is also added to the extension
  engine.command('ADD_VARIABLE_MODE', { collection: THEME, name: 'Print' })
  expect(
    engine
      .variableCollections()
      .find(({ id }) => id === brand)!
      .modes.map(({ name }) => name),
  ).toEqual(['Light', 'Dark', 'Print'])
})

test('a deleted variable keeps its value where it is used and is removed completely otherwise', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  // BG is used by layers and 5:24 isn't. The first therefore stays as a deleted but referenced
  // variable that is missing from the list, while the node of the second disappears.
  engine.command('DELETE_VARIABLES', { variables: [BG, '5:24'] })
  expect(look(engine, '2:10')).toEqual([0x1e, 16])
  expect(engine.variables().some(({ id }) => id === BG)).toBe(false)
  expect(engine.variable(BG)).toMatchObject({ deletedButReferenced: true })
  expect(engine.readNode('5:24')).toBe(null)
  // The deleted variable must still hold a value for each mode, not just the one visible at the
  // time of deletion, so switching the layer to light still changes its fill.
  engine.command('SET_VARIABLE_MODE', { refs: ['2:10'], collection: THEME, mode: LIGHT })
  expect(look(engine, '2:10')).toEqual([0xf5, 8])
})

test('an override in an extended collection still applies when the variable it refers to is deleted', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  // Without a name argument the command still returns the collection and its two modes in the same
  // order.
  const [brand, light, dark] = engine.runCommand('EXTEND_VARIABLE_COLLECTION', { collection: THEME }).created
  const [red] = engine.runCommand('CREATE_VARIABLE', {
    collection: '7:1',
    type: 'COLOR',
    value: { r: 1, g: 0, b: 0 },
  }).created
  // The only use of the red variable is this alias inside an override of the extension. Deleting
  // red must count that as a use, or layer 2:1 would lose its colour.
  engine.command('SET_VARIABLE_VALUE', { variable: BG, mode: light, value: { alias: red } })
  engine.command('SET_VARIABLE_VALUE', { variable: BG, mode: dark, value: { r: 0, g: 0, b: 0 } })
  engine.command('SET_VARIABLE_MODE', { refs: ['2:1'], collection: brand, mode: light })
  engine.command('DELETE_VARIABLES', { variables: [red] })
  expect(look(engine, '2:1')).toEqual([255, 8])
  // Deleting the parent also takes the extension out of the list, so only 'Primitives' remains.
  // The layer keeps the red it got through both of them.
  engine.command('DELETE_VARIABLE_COLLECTION', { collection: THEME })
  expect(look(engine, '2:1')).toEqual([255, 8])
  expect(engine.variableCollections().map(({ name }) => name)).toEqual(['Primitives'])
})

test("setting another value removes a variable's binding, setting the same value doesn't", () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const card = engine.readNode('2:10')!
  engine.events()
  // Writes back exactly the values that were read. They equal what the variables give, so nothing
  // is stored and the bindings stay.
  engine.setProps(['2:10'], { fillPaints: card.fillPaints, cornerRadius: card.cornerRadius })
  expect(engine.events().filter((event) => event.type === 'DOCUMENT_CHANGED')).toEqual([])

  // The variable gives 16 here, so 4 is a different value and ends the binding of the radius
  // alone. After the switch to light the fill changes to 0xf5, but the radius stays at 4 instead
  // of becoming 8.
  engine.setProps(['2:10'], { cornerRadius: 4 })
  engine.command('SET_VARIABLE_MODE', { refs: ['2:10'], collection: THEME, mode: LIGHT })
  expect(look(engine, '2:10')).toEqual([0xf5, 4])
  const bound = engine.boundVariables('2:10').map(({ target }) => target)
  expect(bound).toEqual(['STACK_SPACING', 'fillPaints[0].color'])
})

test('layers follow their style until one of its properties is changed on the layer', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const TITLE = '2:2'
  // Node 6:2 is the text style used by the title, so a change to the style shows on the title
  // without any write to it.
  engine.setProps(['6:2'], { fontSize: 30 })
  expect(engine.readNode(TITLE)!.fontSize).toBe(30)
  engine.command('BIND_VARIABLE', { refs: ['6:2'], target: 'FONT_SIZE', variable: '5:13' })
  expect(engine.readNode(TITLE)!.fontSize).toBe(24)
  // A property of the style is changed on the layer itself, which detaches the whole style. The
  // title keeps the 24 it had from the style's variable and ignores the later 50.
  engine.setProps([TITLE], { letterSpacing: { value: 5, units: 'PERCENT' } })
  engine.setProps(['6:2'], { fontSize: 50 })
  // The fields that weren't changed keep the values of the style
  expect(engine.readNode(TITLE)).toMatchObject({
    fontSize: 24,
    letterSpacing: { value: 5 },
    styleIdForText: {},
  })

  // An applied style replaces bound variables, even if both have the same value
  engine.command('BIND_VARIABLE', { refs: [TITLE], target: 'FONT_SIZE', variable: '5:13' })
  // The style gets the same 24 that the variable gives to the title, so applying it changes no
  // visible size. Only the next change to 40 tells whether the title follows the style or is still
  // held by its own variable.
  engine.setProps(['6:2'], { fontSize: 24 })
  engine.command('APPLY_STYLE', { refs: [TITLE], style: '6:2' })
  engine.setProps(['6:2'], { fontSize: 40 })
  expect(engine.readNode(TITLE)!.fontSize).toBe(40)

  // Layer 2:3 uses this fill style. Deleting the style leaves its last colour on the layer and
  // removes the style's node.
  engine.setProps(['6:10'], { fillPaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }] })
  engine.command('DELETE_STYLE', { style: '6:10' })
  expect(engine.readNode('2:3')!.fillPaints![0]!.color!.r).toBe(1)
  expect(engine.readNode('6:10')).toBe(null)
})

test('scaling a text detaches its style, but keeps the font variable of the style', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const TITLE = '2:2'
  const [font] = engine.runCommand('CREATE_VARIABLE', {
    collection: '7:1',
    type: 'STRING',
    value: 'Inter',
  }).created
  engine.command('BIND_VARIABLE', { refs: ['6:2'], target: 'FONT_FAMILY', variable: font })
  engine.setProps(['6:2'], { fontSize: 30 })
  // A factor of 2 turns the style's 30 into 60. The style can't provide that size, so it is
  // detached from the text.
  engine.command('SCALE_LAYERS', { refs: ['2:1'], factor: 2 })
  expect(engine.readNode(TITLE)).toMatchObject({ fontSize: 60, styleIdForText: {} })
  // The title follows the font variable although the style that brought it is gone, so the scaling
  // must have moved the binding to the text.
  engine.command('SET_VARIABLE_VALUE', { variable: font, mode: '5:100', value: 'Lora' })
  expect(engine.readNode(TITLE)!.fontName!.family).toBe('Lora')
  // The first undo takes back the variable's value and the second the scaling, which brings back
  // both the size 30 and the link to the style.
  engine.undo()
  engine.undo()
  expect(engine.readNode(TITLE)).toMatchObject({ fontSize: 30, styleIdForText: { guid: '6:2' } })

  // If a font variable is bound to the text itself, the text keeps it
  const [own] = engine.runCommand('CREATE_VARIABLE', {
    collection: '7:1',
    type: 'STRING',
    value: 'Roboto',
  }).created
  // Both the style and the text now have a font variable. When the size 40 ends the style, the
  // text's own variable has to win, and the map must hold exactly one entry, not one from each
  // source.
  engine.command('BIND_VARIABLE', { refs: [TITLE], target: 'FONT_FAMILY', variable: own })
  engine.setProps([TITLE], { fontSize: 40 })
  const { fontName, parameterConsumptionMap } = engine.readNode(TITLE)!
  expect([fontName!.family, parameterConsumptionMap!.entries]).toMatchObject(['Roboto', [{}]])
})

test('a variable changes the size and family of the whole text, and bold words stay bold', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const TITLE = '2:2'
  // The title starts with a style. Detaching it first makes the later bindings act on the text's
  // own properties.
  engine.command('DETACH_STYLE', { refs: [TITLE], target: 'TEXT' })
  // The range covers the first four characters and is used up by the next setProps. The two
  // bindings below therefore apply to the whole text.
  engine.setStyleRange({ from: 0, to: 4 })
  engine.setProps([TITLE], { fontSize: 9, fontName: { family: 'Inter', style: 'Bold', postscript: '' } })
  const [font] = engine.runCommand('CREATE_VARIABLE', {
    collection: '7:1',
    type: 'STRING',
    value: 'Lora',
  }).created
  engine.command('BIND_VARIABLE', { refs: [TITLE], target: 'FONT_SIZE', variable: '5:13' })
  engine.command('BIND_VARIABLE', { refs: [TITLE], target: 'FONT_FAMILY', variable: font })
  const { fontSize, fontName, textData } = engine.readNode(TITLE)!
  expect([fontSize, fontName!.family]).toEqual([24, 'Lora'])
  // Binding the size drops the word's own size of 9, as the whole text now follows the variable.
  // Binding the family replaces only the family, so the word becomes Lora but stays bold. The
  // empty rest shows that no second override appeared.
  const [word, ...others] = textData!.styleOverrideTable!
  expect([word!.fontSize, word!.fontName, others]).toMatchObject([
    undefined,
    { family: 'Lora', style: 'Bold' },
    [],
  ])
  // Undoing both bindings must also bring back what they removed from the word, namely its size of
  // 9 and its family Inter.
  engine.undo()
  engine.undo()
  expect(engine.readNode(TITLE)!.textData!.styleOverrideTable![0]).toMatchObject({
    fontSize: 9,
    fontName: { family: 'Inter', style: 'Bold' },
  })
})

test("bold words follow the text's font variable in all modes until either gets another font", () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const TITLE = '2:2'
  engine.command('DETACH_STYLE', { refs: [TITLE], target: 'TEXT' })
  const [font] = engine.runCommand('CREATE_VARIABLE', {
    collection: '7:1',
    type: 'STRING',
    value: 'Lora',
  }).created
  // Changes the variable's only mode, which stands in this test for any change of the font that
  // reaches the text through the variable.
  const say = (value: string) =>
    engine.command('SET_VARIABLE_VALUE', { variable: font, mode: '5:100', value })
  const target = { refs: [TITLE], target: 'FONT_FAMILY' }
  const write = (from: number, to: number, family: string, style: string) => {
    engine.setStyleRange({ from, to })
    engine.setProps([TITLE], { fontName: { family, style, postscript: '' } })
  }
  // Lists the font of the whole text first, then one entry for each style override of its
  // characters, as "family style".
  const fonts = () => {
    const { fontName, textData } = engine.readNode(TITLE)!
    const runs = textData!.styleOverrideTable ?? []
    return [{ fontName }, ...runs].map((run) => `${run.fontName?.family} ${run.fontName?.style}`)
  }
  // Characters 0 to 2 are bold before the variable is bound. Binding moves them to the variable's
  // family, so they follow it from then on.
  write(0, 2, 'Inter', 'Bold')
  engine.command('BIND_VARIABLE', { ...target, variable: font })
  // Characters made italic later, in the font of another mode, and characters with their own font family
  say('Roboto')
  // Roboto is the family the variable gives at this moment, so these characters count as following
  // it. The next line uses Inter, a different family, which makes that character independent.
  write(2, 3, 'Roboto', 'Italic')
  write(3, 4, 'Inter', 'Regular')
  say('Lora')
  expect(fonts()).toEqual(['Lora Semi Bold', 'Lora Bold', 'Lora Italic', 'Inter Regular'])
  // Adding a character rewrites the text data. The overrides must survive this and still know
  // which of them follow the variable.
  engine.setProps([TITLE], { textData: { characters: `${engine.readNode(TITLE)!.textData!.characters}!` } })
  // A family other than the variable's ends the link for the bold characters, so they stay Mono in
  // the next check. The results are sorted there because the order of the overrides doesn't
  // matter.
  write(0, 2, 'Mono', 'Bold')
  say('Roboto')
  expect(fonts().sort()).toEqual(['Inter Regular', 'Mono Bold', 'Roboto Italic', 'Roboto Semi Bold'])
  // After detaching, the fonts stay as they last were, and a new value of the variable changes
  // none of them.
  engine.command('DETACH_VARIABLE', target)
  say('Lora')
  expect(fonts().sort()).toEqual(['Inter Regular', 'Mono Bold', 'Roboto Italic', 'Roboto Semi Bold'])
  engine.command('BIND_VARIABLE', { ...target, variable: font })
  // No range is set, so the font goes to the whole text. It ends the binding and also clears the
  // overrides, which leaves a single font.
  engine.setProps([TITLE], { fontName: { family: 'Mono', style: 'Bold', postscript: '' } })
  say('Roboto')
  expect(fonts()).toEqual(['Mono Bold'])
  // A variable bound to the font of a text style
  engine.command('BIND_VARIABLE', { refs: ['6:2'], target: 'FONT_FAMILY', variable: font })
  engine.command('APPLY_STYLE', { refs: [TITLE], style: '6:2' })
  // The variable now reaches the text through the style and currently gives Roboto. Italic in the
  // same family keeps following it, so both entries change to Lora.
  write(0, 2, 'Roboto', 'Italic')
  say('Lora')
  expect(fonts()).toEqual(['Lora Semi Bold', 'Lora Italic'])
})

test('the style of some words ends when their properties are changed or the style is detached', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const TITLE = '2:2'
  engine.command('DETACH_STYLE', { refs: [TITLE], target: 'TEXT' })
  // Sets the range anew before each write, because a range is used up by the write that follows
  // it.
  const onWord = (write: () => unknown) => {
    engine.setStyleRange({ from: 0, to: 4 })
    write()
  }
  const word = () => engine.readNode(TITLE)!.textData!.styleOverrideTable![0]!
  const put = () => engine.command('APPLY_STYLE', { refs: [TITLE], style: '6:2' })
  engine.setProps(['6:2'], { fontSize: 50 })
  // The word takes the style's 50. Changing its letter spacing then ends the style for the word,
  // so it keeps 50 when the style goes to 60.
  onWord(put)
  onWord(() => engine.setProps([TITLE], { letterSpacing: { value: 9, units: 'PERCENT' } }))
  engine.setProps(['6:2'], { fontSize: 60 })
  expect(word()).toMatchObject({ fontSize: 50, letterSpacing: { value: 9 } })
  onWord(put)
  expect(word().fontSize).toBe(60)
  // Detaching has to be accepted for the word alone, and it keeps the 60 it had while the style
  // moves on to 70.
  onWord(() => expect(engine.command('DETACH_STYLE', { refs: [TITLE], target: 'TEXT' })).toBe(OK))
  engine.setProps(['6:2'], { fontSize: 70 })
  expect(word().fontSize).toBe(60)
  // The colour is bound for the word only. Turning the variable red changes the word, while the
  // first paint of the whole text stays at 0x1e.
  onWord(() =>
    engine.command('BIND_VARIABLE', { refs: [TITLE], target: 'fillPaints[0].color', variable: '5:1' }),
  )
  engine.command('SET_VARIABLE_VALUE', { variable: '5:1', mode: '5:100', value: { r: 1, g: 0, b: 0 } })
  expect([word().fillPaints![0]!.color!.r, look(engine, TITLE)[0]]).toEqual([1, 0x1e])
  // A range set for a command that was refused doesn't apply to later commands
  onWord(() => expect(engine.command('DETACH_STYLE', { refs: [TITLE], target: 'GRID' })).not.toBe(OK))
  put()
  expect(engine.readNode(TITLE)!.styleIdForText).toEqual({ guid: '6:2' })
  // Characters without a style of their own lose the style together with the whole text
  onWord(() => engine.command('DETACH_STYLE', { refs: [TITLE], target: 'TEXT' }))
  expect(engine.readNode(TITLE)!.styleIdForText).toEqual({})
})

test('a style created while editing a text is taken from the selected words, or from the whole text at a caret', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const TITLE = '2:2'
  // Sets the range and creates a style from the text in one step. As `apply` is true, the new
  // style is also put on the place it was taken from.
  const make = (from: number, to: number) => {
    engine.setStyleRange({ from, to })
    return engine.runCommand('CREATE_STYLE', { type: 'TEXT', name: '', from: TITLE, apply: true }).created[0]
  }
  engine.setStyleRange({ from: 0, to: 4 })
  engine.setProps([TITLE], { fontSize: 11 })
  const small = make(0, 4)
  expect(engine.readNode(small)!.fontSize).toBe(11)
  expect(engine.readNode(TITLE)!.textData!.styleOverrideTable).toMatchObject([
    { fontSize: 11, styleIdForText: { guid: small } },
  ])
  // A range with equal ends is a caret. Although it lies inside the word with its own style, the
  // new style comes from the whole text and is applied there.
  const all = make(2, 2)
  expect(engine.readNode(TITLE)!.styleIdForText).toEqual({ guid: all })
})

test.each([
  ['CREATE_VARIABLE', { collection: THEME, type: 'COLOR', name: 'bg/primary' }, 'name-taken'],
  ['RENAME_VARIABLE', { variable: BG, name: 'a.b' }, 'name-invalid'],
  ['SET_VARIABLE_VALUE', { variable: BG, mode: LIGHT, value: 3 }, 'wrong-type'],
  ['SET_VARIABLE_VALUE', { variable: '5:4', mode: '5:100', value: { alias: BG } }, 'circular'],
  ['MOVE_VARIABLES', { variables: [BG], index: 0, group: 'text' }, 'name-taken'],
  ['BIND_VARIABLE', { refs: ['2:1'], target: 'FONT_SIZE', variable: '5:13' }, 'no-such-field'],
  ['DELETE_VARIABLE_MODE', { collection: '7:1', mode: '5:100' }, 'last-mode'],
  ['BIND_VARIABLE', { refs: ['2:1'], target: 'OPACITY', variable: BG }, 'wrong-type'],
  ['BIND_VARIABLE', { refs: ['2:1'], target: 'NAME', variable: BG }, 'no-such-field'],
] as const)('%s refuses %o', (name, args, code) => {
  // The engine is new for each row, so an empty undo history proves that the refused command left
  // nothing behind. This matters for the commands that set an undo label before they refuse.
  const engine = testEngine(VARIABLES_DOCUMENT)
  expect(engine.runCommand(name, args).error?.code).toBe(code)
  expect(engine.undoState().canUndo).toBe(false)
})

test('a shape positioned by a variable has the right position after opening the file', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const [variable] = engine.runCommand('CREATE_VARIABLE', {
    collection: THEME,
    type: 'FLOAT',
    value: 5,
  }).created
  const shape = layer('9:1', '0:1', '~')
  // The shape is added as loaded content, not as an edit, as it would be when a file is opened.
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 9, nodeChanges: [shape] }, 'load')
  engine.command('BIND_VARIABLE', { refs: ['9:1'], target: 'X_POSITION', variable })
  // The variable starts with 5 in each mode. Only the light value becomes 70, and that is the mode
  // in effect for the shape on this page.
  engine.command('SET_VARIABLE_VALUE', { variable, mode: LIGHT, value: 70 })
  // A second engine gets just the encoded document, so its position of 70 must come from what was
  // stored or be worked out again on loading.
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi())
  expect([engine, reopened].map((each) => each.pageBox(['9:1'])!.x)).toEqual([70, 70])
})

test('a mirrored shape from a stored file keeps its orientation when a variable sets its rotation to 0', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const [variable] = engine.runCommand('CREATE_VARIABLE', {
    collection: THEME,
    type: 'FLOAT',
    value: 0,
  }).created
  // The negative m11 flips the shape vertically, and the determinant is 1 * -1 = -1. A plain
  // rotation by 0 would have m11 = 1, so building the matrix from the angle alone would lose the
  // flip.
  const transform = { m00: 1, m01: 0, m02: 5, m10: 0, m11: -1, m12: 30 }
  const shape = layer('9:1', '0:1', '~', { size: { x: 40, y: 20 }, transform })
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 9, nodeChanges: [shape] }, 'load')
  engine.command('BIND_VARIABLE', { refs: ['9:1'], target: 'ROTATION', variable })
  expect(engine.readNode('9:1')!.transform).toMatchObject(transform)
})

test('a layer rotated by a variable keeps its rotation when a move is undone', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const made = engine.runCommand('CREATE_VARIABLE', { collection: THEME, type: 'FLOAT', value: 35 })
  const shape = layer('9:1', '0:1', '~', { size: { x: 40, y: 20 } })
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 9, nodeChanges: [shape] }, 'load')
  engine.command('BIND_VARIABLE', { refs: ['9:1'], target: 'ROTATION', variable: made.created[0] })
  // Taken after the variable has turned the shape by 35, so the undo has to return to the rotated
  // matrix and not to the one stored before the binding.
  const { transform } = engine.readNode('9:1')!
  engine.command('NUDGE', { refs: ['9:1'], dx: 10 })
  engine.undo()
  expect(engine.readNode('9:1')!.transform).toEqual(transform)
})

test("modes can be added although a variable's number is too large to be stored", () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  // 1e308 is a finite number in JavaScript but far above the largest 32-bit float, about 3.4e38.
  // Creating the variable and adding a mode afterwards must both be accepted.
  const huge = { collection: THEME, type: 'FLOAT', name: 'huge', value: 1e308 }
  expect(engine.command('CREATE_VARIABLE', huge)).toBe(OK)
  expect(engine.command('ADD_VARIABLE_MODE', { collection: THEME })).toBe(OK)
})

test("a variable for the left padding doesn't change the right one, even if that isn't stored", () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  // The 24 stands for both sides, as no right padding is stored: 24 + 50 + 24 gives the width of
  // 98.
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackHorizontalPadding: 24, size: { x: 98, y: 50 } }
  const nodeChanges = [layer('9:1', '0:1', '~', row), layer('9:2', '9:1', '!', { size: { x: 50, y: 50 } })]
  engine.applyChanges({ nodeChanges } as never, 'user')
  const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
  const made = engine.runCommand('CREATE_VARIABLE', { collection: collection!, type: 'FLOAT', value: 40 })
  const [variable] = made.created
  expect(engine.command('BIND_VARIABLE', { refs: ['9:1'], target: 'STACK_PADDING_LEFT', variable })).toBe(OK)
  // The variable's 40 lands in the field that also served the right side. The right padding must
  // therefore be written out as 24, or it would grow to 40 as well.
  expect(engine.readNode('9:1')).toMatchObject({ stackHorizontalPadding: 40, stackPaddingRight: 24 })
})

test("detaching a translucent colour variable keeps the paint's appearance through its opacity", () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const half = { r: 1, g: 0, b: 0, a: 0.5 }
  engine.command('SET_VARIABLE_VALUE', { variable: BG, mode: LIGHT, value: half })
  // While the variable is bound, the alpha of 0.5 stays part of the colour.
  expect(engine.readNode('2:1')!.fillPaints![0]!.color).toEqual(half)
  expect(engine.command('DETACH_VARIABLE', { refs: ['2:1'], target: 'fillPaints[0].color' })).toBe(OK)
  // After detaching, the paint's own colour is opaque and the alpha has moved to the opacity, so 1
  // * 0.5 looks the same as before.
  expect(engine.readNode('2:1')!.fillPaints).toMatchObject([{ color: { ...half, a: 1 }, opacity: 0.5 }])
  expect(engine.boundVariables('2:1').map(({ target }) => target)).not.toContain('fillPaints[0].color')
})

test('a paint has its visible opacity after detaching both its colour and its opacity', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const half = { r: 1, g: 0, b: 0, a: 0.5 }
  engine.command('SET_VARIABLE_VALUE', { variable: BG, mode: LIGHT, value: half })
  const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
  // The value counts as a percentage when bound to an opacity, so 80 means 0.8.
  const made = engine.runCommand('CREATE_VARIABLE', { collection: collection!, type: 'FLOAT', value: 80 })
  const opacity = { refs: ['2:1'], target: 'fillPaints[0].opacity' }
  expect(engine.command('BIND_VARIABLE', { ...opacity, variable: made.created[0] })).toBe(OK)
  // The colour is detached while the opacity still follows its variable. The colour's alpha of 0.5
  // must not get lost in between: after the second step the opacity is 0.8 * 0.5 = 0.4, rounded to
  // a 32-bit float.
  engine.command('DETACH_VARIABLE', { refs: ['2:1'], target: 'fillPaints[0].color' })
  engine.command('DETACH_VARIABLE', opacity)
  expect(engine.readNode('2:1')!.fillPaints).toMatchObject([
    { color: { ...half, a: 1 }, opacity: Math.fround(0.4) },
  ])
})

test('redoing the deletion of a collection works although layers and pages use its modes', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: 'Sizes' }).created
  const mode = engine.variableCollections().find(({ id }) => id === collection)!.modes[0]!.modeId
  // The mode is used in three kinds of places: on a layer, on the page, and below on a layer
  // inside an instance. Deleting the collection and redoing that must cope with each of them.
  engine.command('SET_VARIABLE_MODE', { refs: ['2:10'], collection, mode })
  engine.command('SET_VARIABLE_MODE', { page: '0:1', collection, mode })
  engine.command('CREATE_COMPONENT', { refs: ['2:10'] })
  engine.command('DUPLICATE', { refs: ['2:10'] })
  // Duplicating the component selects the new copy. Its layer 2:11 is addressed by a path that
  // starts with the id of that instance.
  const [instance] = engine.getSelection().refs
  engine.command('SET_VARIABLE_MODE', { refs: [`I${instance};2:11`], collection, mode })
  const names = () => engine.variableCollections().map(({ name }) => name)
  const all = names()
  engine.command('DELETE_VARIABLE_COLLECTION', { collection })
  const rest = names()
  expect(rest).toHaveLength(all.length - 1)
  engine.undo()
  expect(names()).toEqual(all)
  engine.redo()
  expect(names()).toEqual(rest)
})
