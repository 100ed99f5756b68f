/*
 * Drives text editing through a test engine and checks what ends up in the document, on the screen
 * and in the undo history. Most tests build a small document, switch the engine to its text
 * editing mode and then send keys, typed text, pointer events or changes from other users. The
 * results are read back from the engine, so the mode is judged by its effects on text, styles,
 * caret and layout. A mode belongs to one engine, and the helpers that reach into it need editing
 * to be in progress. Node '1:2' is the edited text and '1:1' its parent in the documents that the
 * main helper builds.
 */
import { beforeAll, expect, test } from 'vitest'
import { COMPONENTS_DOCUMENT } from '../../../src/renderer/editor/samples/components.ts'
import type { EngineNodeChange } from '../../../src/shared/schema/index.ts'
import type { InputMode, PointerInput } from '../../core-interfaces.ts'
import { OK, PointerType } from '../../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../../fixture.ts'
import { CanvasInput } from '../../input/input.ts'
import { hooks } from '../../parts.ts'
import { contrastingFillAt } from '../default-fill.ts'
import { startTextInNode } from '../fixture.ts'
import { textLayoutOf } from '../texts.ts'
import { caretPositionAt, graphemesOnLine } from './caret-positions.ts'
import { TextEdit } from './text-edit.ts'

beforeAll(startTextInNode)

/**
 * The frame fits its content on both axes, so a change in the width of the text shows in the width
 * of '1:1'. Tests compare that width before and after typing.
 */
const hug = { stackPrimarySizing: 'RESIZE_TO_FIT', stackCounterSizing: 'RESIZE_TO_FIT' }

/** Starts editing a text inside a button that adapts its size, with the caret at the end of the text. */
function editing(characters: string, more: object = {}): TestEngine {
  // The extra fields are spread last, so a test can replace the defaults, including the whole
  // textData when it needs lines or styled characters.
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', ...hug } as object),
      layer('1:2', '1:1', '!', {
        type: 'TEXT',
        fontSize: 16,
        textAutoResize: 'WIDTH_AND_HEIGHT',
        textData: { characters },
        ...more,
      } as Partial<EngineNodeChange>),
    ),
  )
  start(engine)
  return engine
}

function start(engine: TestEngine) {
  const text = engine.it.doc.node('1:2')!
  // The point lies far to the right of and below the text, which puts the caret behind the last
  // character. Tests that type right after the start rely on this.
  engine.it.setMode(hooks.edit(engine.it, text, { x: 1e6, y: 1e6 }))
}

/**
 * The cast hides that the mode is null once editing has ended. A test that goes on after that must
 * check engine.it.mode itself or take what it needs from the mode beforehand.
 */
const edit = (engine: TestEngine) => engine.it.mode as TextEdit
/**
 * Sends one key press and returns the result of handleKey, which is false if the key is left to
 * the page. The primary modifier also sets ctrl, as on a keyboard where Control is the primary
 * key.
 */
const press = (engine: TestEngine, key: string, modifiers: { shift?: boolean; primary?: boolean } = {}) =>
  edit(engine).handleKey({
    phase: 'down',
    code: key,
    key,
    shift: modifiers.shift ?? false,
    alt: false,
    primary: modifiers.primary ?? false,
    ctrl: modifiers.primary ?? false,
    repeat: false,
  })
/**
 * Reads the text from the document and not from the editing mode. While an input method composes
 * in '1:2', this still gives the text without the composed characters.
 */
const text = (engine: TestEngine) => engine.readNode('1:2')?.textData?.characters
const width = (engine: TestEngine) => engine.readNode('1:1')?.size?.x
/**
 * Sends the characters one by one, as a keyboard would, so that joining them into one undo step
 * and recognising a list marker such as "- " are tested too.
 */
const type = (engine: TestEngine, letters: string) => {
  for (const letter of letters) engine.textInput(letter)
}

test('a key that is a shortcut elsewhere types its character', () => {
  const engine = editing('1.299')
  engine.it.select(['1:2'])
  const hands = new CanvasInput(engine.it)
  const comma = { phase: 'down', code: 'Backslash', key: ',', repeat: false } as const
  const held = { shift: false, alt: false, primary: false, ctrl: false }
  // A result of 0 means that the canvas didn't take the key. The physical key is Backslash but the
  // character is a comma, so the key has to stay available for typing, with editing and selection
  // unchanged.
  expect(hands.handleKey({ ...comma, ...held })).toBe(0)
  expect([edit(engine).typing, engine.it.selection]).toEqual([true, ['1:2']])
})

test('typing widens the button immediately, and characters typed in quick succession are one undo step', () => {
  const engine = editing('Go')
  const before = width(engine) as number
  type(engine, ' now')
  expect(text(engine)).toBe('Go now')
  expect(width(engine)).toBeGreaterThan(before)
  expect(engine.undoState().undoLabel).toBe('Type')
  expect(engine.it.steps.history()).toHaveLength(1)
  // Moving the caret ends the run of typed characters, so the next letter starts a second step.
  // The two undos below then take back "x" first and " now" second.
  press(engine, 'ArrowLeft')
  type(engine, 'x')
  expect(engine.it.steps.history()).toHaveLength(2)
  press(engine, 'z', { primary: true })
  press(engine, 'z', { primary: true })
  expect([text(engine), width(engine)]).toEqual(['Go', before])
  // "Go" has two characters, so a caret that stayed where it was in the longer text would lie
  // behind its end.
  expect(edit(engine).focus).toBeLessThanOrEqual(2)
})

test.each([
  ['a letter', 'Save the date', (engine: TestEngine) => engine.textInput('S')],
  ['a break', 'One\nTwo', (engine: TestEngine) => void press(engine, 'Enter')],
])('%s typed over words that hold it is one step', (_, words, write) => {
  // The written character also occurs in the words it replaces: "S" begins "Save the date", and
  // the break stands between "One" and "Two". One undo must nevertheless bring back the whole
  // text.
  const engine = editing(words)
  edit(engine).selectRange(0, words.length)
  write(engine)
  expect(text(engine)).toHaveLength(1)
  engine.undo()
  expect(text(engine)).toBe(words)
})

test('undo moves the caret to the change and scrolls there', () => {
  const engine = editing(Array.from({ length: 100 }, (_, i) => `Line ${i}`).join('\n'))
  // A hundred lines at font size 16 need at least 1600 pixels, far more than the 600 of the
  // viewport. The first and last line therefore can't be visible together.
  engine.setViewport(800, 600, 1, 800, 600)
  const shown = () => {
    const { y, height } = edit(engine).caretScreenBox()
    // The caret counts as shown if its full height lies within the viewport, not just a part of
    // it.
    return y >= 0 && y + height <= 600
  }
  type(engine, '!')
  expect(shown()).toBe(true)
  edit(engine).selectRange(0, 0)
  expect(shown()).toBe(false)
  for (const command of ['UNDO', 'REDO'] as const) {
    // The caret is put back to the start before each command, so its new position can only come
    // from the undo or redo. It is compared with the length of the current text, which is one
    // shorter after undo than after redo.
    edit(engine).selectRange(0, 0)
    engine.command(command)
    expect([edit(engine).focus, shown()]).toEqual([text(engine)?.length, true])
  }
})

test('a truncated text is shown completely while it is edited, without resizing its box', () => {
  const engine = editing('One two three four five six', {
    textAutoResize: 'HEIGHT',
    textTruncation: 'ENDING',
    maxLines: 1,
    size: { x: 60, y: 20 },
  })
  const { y } = engine.readNode('1:2')!.size!
  // Here y is the height of the box. The caret stands at the end of the text, so a position below
  // the box shows that the lines hidden by maxLines are laid out during editing.
  expect(edit(engine).caretScreenBox().y).toBeGreaterThan(y)
  type(engine, '!')
  expect(edit(engine).layout.lines.length).toBeGreaterThan(2)
  // The layer has to be taken before the mode is set to null, because the mode can't be asked for
  // it afterwards.
  const { layer } = edit(engine)
  engine.it.setMode(null)
  expect([engine.readNode('1:2')!.size!.y, textLayoutOf(layer).lines.length]).toEqual([y, 1])
})

test('a truncated text in an instance is shown completely while edited, and truncated again after undo', () => {
  const cut = { textTruncation: 'ENDING', maxLines: 1, textAutoResize: 'HEIGHT', size: { x: 60, y: 20 } }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      layer('1:2', '1:1', '!', {
        type: 'TEXT',
        textData: { characters: 'One two three four five six' },
        ...cut,
      } as Partial<EngineNodeChange>),
      layer('1:3', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ),
  )
  // The reference names the instance and then the text inside its component. The layer is looked
  // up again on each call, so that the checks see the current one after editing and undo.
  const inner = () => engine.it.doc.layer('I1:3;1:2')!
  const lines = () => textLayoutOf(inner()).lines.length
  expect(lines()).toBe(1)
  engine.it.setMode(hooks.edit(engine.it, inner(), null))
  expect(lines()).toBeGreaterThan(2)
  edit(engine).selectRange(3, 3)
  type(engine, '!')
  expect(lines()).toBeGreaterThan(2)
  engine.it.setMode(null)
  expect(lines()).toBe(1)
  engine.undo()
  expect(lines()).toBe(1)
})

test('editing continues when the document is reloaded, as long as the text exists', () => {
  const engine = editing('Go now')
  edit(engine).selectRange(2, 2)
  // The saved state holds "Go now" and is taken before the text is changed. Loading it again
  // therefore takes the document back to an earlier text while editing is in progress.
  const before = engine.encodeDocumentKiwi()
  const readAgain = () => {
    engine.loadKiwi(before, { again: true })
    engine.it.takeEvents()
  }
  engine.setProps(['1:2'], { textData: { characters: 'Let us go' } })
  // Position 9 is the end of "Let us go", but the reloaded "Go now" has only 6 characters. The
  // caret must be brought back into the text, so the next "!" lands at its end.
  edit(engine).selectRange(9, 9)
  readAgain()
  type(engine, '!')
  expect(text(engine)).toBe('Go now!')
  engine.runCommand('DUPLICATE')
  // The duplicate was made after the state was saved, so reloading removes the very text that is
  // being edited. Editing has to end then, and the "!" typed before is gone as well.
  engine.it.setMode(hooks.edit(engine.it, engine.it.selected[0]!, null))
  readAgain()
  expect([engine.it.mode, text(engine)]).toEqual([null, 'Go now'])
})

test('typing ends when a command selects something else', () => {
  const engine = editing('Go')
  // Locking and unlocking leave the same text selected, so typing goes on. Duplicating selects the
  // copy instead, which ends it.
  engine.command('TOGGLE_LOCK')
  engine.command('TOGGLE_LOCK')
  expect(edit(engine)?.typing).toBe(true)
  engine.command('DUPLICATE')
  expect(engine.it.mode).toBeNull()
})

test('shortcuts work on keyboards of other scripts', () => {
  const engine = editing('мир')
  const hold = (key: string, code: string) =>
    edit(engine).handleKey({
      phase: 'down',
      code,
      key,
      shift: false,
      alt: false,
      primary: true,
      ctrl: true,
      repeat: false,
    })
  // The key gives a Cyrillic letter, so the shortcut has to be recognised by the physical key
  // KeyA. The same holds for the dotless "ı" on KeyI below, which isn't the letter "i".
  expect(hold('ф', 'KeyA')).toBe(true)
  expect(engine.textSelection()).toBe('мир')
  hold('ı', 'KeyI')
  expect(engine.readNode('1:2')?.fontName?.style).toBe('Italic')
})

test('Backspace deletes a whole emoji, but only the accent of a letter', () => {
  const engine = editing('a👩‍👩‍👧e\u0301')
  // The text ends with "e" and a separate combining accent, and the first press removes the accent
  // alone. The second removes the "e", and the third the whole family, which consists of three
  // emoji joined by invisible characters.
  press(engine, 'Backspace')
  expect(text(engine)).toBe('a👩‍👩‍👧e')
  press(engine, 'Backspace')
  press(engine, 'Backspace')
  expect(text(engine)).toBe('a')
})

// The order of caret positions, from left to right on the screen, as in a browser
test.each([
  ['abc שלום def', [0, 1, 2, 3, 4, 7, 6, 5, 8, 9, 10, 11, 12]],
  ['ab שלום', [0, 1, 2, 3, 6, 5, 4, 7]],
  ['שלום abc', [8, 6, 7, 5, 4, 3, 2, 1, 0]],
  ['שלום 123 אב', [11, 10, 9, 8, 6, 7, 5, 4, 3, 2, 1, 0]],
])('carets walk letter by letter, as one sees them, through "%s"', (characters, order) => {
  const engine = editing(characters)
  edit(engine).moveCaretTo(order[0])
  const places: number[] = []
  // The list gives text indexes in the order in which the caret should visit them. In "abc שלום
  // def" it goes from 4 to 7 and down to 5, because the Hebrew word runs from right to left, and
  // then on to 8.
  for (const index of order) {
    expect(edit(engine).focus).toBe(index)
    places.push(edit(engine).caretScreenBox().x)
    press(engine, 'ArrowRight')
  }
  // Sorting and removing duplicates must change nothing. This holds only if the caret moves
  // further right with each press and no two stops share a place on the screen.
  expect(places).toEqual([...new Set(places)].sort((a, b) => a - b))
  // The loop above also pressed the key after the last stop. Setting the caret again makes the way
  // back independent of what that press did.
  edit(engine).moveCaretTo(order.at(-1)!)
  for (const index of order.toReversed()) {
    expect(edit(engine).focus).toBe(index)
    press(engine, 'ArrowLeft')
  }
})

test('text composed by an input method is shown but not written', () => {
  const engine = editing('Ü')
  // Reading the events also clears them, so the check after the composition sees only what the
  // composition caused.
  engine.events()
  const before = width(engine) as number
  engine.textComposition('にほ', 0, 2)
  expect(text(engine)).toBe('Ü')
  expect(engine.events().some((event) => event.type === 'DOCUMENT_CHANGED')).toBe(false)
  expect(edit(engine).caretScreenBox().x).toBeGreaterThan(0)
  engine.textCompositionEnd('日本')
  expect(text(engine)).toBe('Ü日本')
  expect(width(engine)).toBeGreaterThan(before)
  expect(engine.it.steps.history()).toHaveLength(1)
})

test('the caret stays at the same letters when an agent rewrites the text', () => {
  const engine = editing('Hello world')
  edit(engine).selectRange(6, 11)
  engine.setProps(['1:2'], { textData: { characters: 'Say: Hello world' } })
  engine.events()
  // The agent puts "Say: " in front, which is 5 characters long. The selection from 6 to 11 has to
  // become 11 to 16 to cover the same word.
  expect(engine.textSelection()).toBe('world')
})

test('Control+Tab is left to the window, which shows its next tab', () => {
  const engine = editing('Hello')
  engine.it.select(['1:2'])
  const hands = new CanvasInput(engine.it)
  const tab = { phase: 'down', code: 'Tab', key: 'Tab', repeat: false } as const
  const control = { shift: false, alt: false, ctrl: true }
  expect(hands.handleKey({ ...tab, ...control, primary: true })).toBe(0)
  expect(text(engine)).toBe('Hello')
  engine.it.setMode(null)
  // On a Mac, Control isn't the primary modifier key
  expect(hands.handleKey({ ...tab, ...control, primary: false })).toBe(0)
})

test.each<[string, Partial<EngineNodeChange>]>([
  ['deletes the text', { guid: '1:2', phase: 'REMOVED' }],
  // A deleted component that instances still use is moved to the internal page
  ['deletes the component that it lies in', { guid: '1:1', parentIndex: { guid: '0:2', position: '!' } }],
])('typing ends when a colleague %s, and leaves no step for nothing', (_, change) => {
  const engine = editing('Hello')
  // The hover is set on purpose, so that the test can see it being cleared together with the mode.
  // A hover that remained would refer to a text that is gone from the page.
  engine.it.setHover('1:2')
  engine.applyChanges(
    { type: 'NODE_CHANGES', sessionID: 0, nodeChanges: [change as EngineNodeChange] },
    'peer',
  )
  expect([engine.it.mode, engine.it.hover]).toEqual([null, null])
  type(engine, 'x')
  expect(engine.it.steps.history()).toEqual([])
})

test('a dash and a space make a list; Enter on an empty item and Backspace leave it', () => {
  const engine = editing('')
  // The dash and the space turn the line into a list item and vanish from the text, which is why
  // "one" is left. Enter continues the list at the same level, and Tab takes the new item from
  // level 1 to level 2.
  type(engine, '- one')
  press(engine, 'Enter')
  press(engine, 'Tab')
  type(engine, 'two')
  const lines = () => engine.readNode('1:2')?.textData?.lines?.map((l) => [l.lineType, l.indentationLevel])
  expect(text(engine)).toBe('one\ntwo')
  expect(lines()).toEqual([
    ['UNORDERED_LIST', 1],
    ['UNORDERED_LIST', 2],
  ])
  // The first Enter adds an empty third item. The further ones are pressed on an empty item and
  // must lead out of the list, so the third line ends as plain text at level 0.
  press(engine, 'Enter')
  press(engine, 'Enter')
  press(engine, 'Enter')
  expect(lines()?.[2]).toEqual(['PLAIN', 0])
})

test('text composed inside an instance is shown but not written', () => {
  const engine = testEngine(COMPONENTS_DOCUMENT)
  const label = 'I3:1;2:3'
  const shown = (ref = label) => engine.readNode(ref)?.textData?.characters
  const before = shown()
  const other = shown('I3:2;2:3')
  const stored = engine.encodeDocumentKiwi()
  engine.it.setMode(hooks.edit(engine.it, engine.it.doc.layer(label)!, { x: 1e6, y: 1e6 }))
  engine.textComposition('に', 1, 1)
  engine.textComposition('にほ', 2, 2)
  // In an instance, readNode does return the composed text, unlike for a text outside of one. The
  // encoded document is therefore compared as well, to prove that nothing was stored. The second
  // composition also replaces the first, so "に" doesn't stand twice.
  expect(shown()).toBe(`${before}にほ`)
  expect(shown('I3:2;2:3')).toBe(other)
  expect(engine.encodeDocumentKiwi()).toEqual(stored)
  engine.textCompositionEnd('日本')
  expect(shown()).toBe(`${before}日本`)
  engine.undo()
  expect(shown()).toBe(before)
})

test('a style applies to the selection, or at a caret to the characters typed next', () => {
  const engine = editing('Hello world')
  edit(engine).selectRange(0, 5)
  engine.setProps(['1:2'], { fontSize: 30 })
  expect(engine.textRangeStyle('1:2', { from: 0, to: 11 })).toMatchObject({ mixed: ['fontSize'] })
  // The node's own font size remains the base for the characters without a style of their own. The
  // 30 applies to the first five characters alone.
  expect(engine.readNode('1:2')?.fontSize).toBe(16)
  edit(engine).moveCaretTo(11)
  engine.setProps(['1:2'], { textCase: 'UPPER' })
  type(engine, '!')
  expect(engine.textRangeStyle('1:2', { from: 11, to: 12 })?.values).toMatchObject({
    textCase: 'UPPER',
    fontSize: 16,
  })
  // Once editing has ended, a change applies to the whole text. The size 12 therefore also reaches
  // the characters that had 30, while the upper case of the last character remains a difference.
  engine.it.setMode(null)
  engine.setProps(['1:2'], { fontSize: 12 })
  expect(engine.textRangeStyle('1:2', { from: 0, to: 12 })?.mixed).toEqual(['textCase'])
})

test.each([
  ['a bullet', '• Phở\n•\tBánh mì\no\tchay', 'Phở\nBánh mì\nchay'],
  ['a number', '1.\tOne\n2.\tTwo', 'One\nTwo'],
  ['but no other beginning', '2. Bundesliga - 5', '2. Bundesliga - 5'],
])('a list that is pasted into one loses %s', (_, pasted, left) => {
  const engine = editing('')
  // This begins a list, and the pasted text goes into its first item. The same text is pasted into
  // a plain paragraph below, where the markers are part of the text and must stay.
  type(engine, '- ')
  engine.textInput(pasted)
  expect(text(engine)).toBe(left)
  engine.it.setMode(null)
  const plain = editing('')
  plain.textInput(pasted)
  expect(text(plain)).toBe(pasted)
})

/**
 * Gives one letter for each character: B for font size 30 and r for another size, so "BBBrrrr"
 * means that the first three are large. The positions match the text only while it has no
 * characters that take two code units.
 */
const styled = (engine: TestEngine) =>
  Array.from(text(engine) ?? '', (_, at) => {
    const { fontSize } = engine.textRangeStyle('1:2', { from: at, to: at + 1 })!.values
    return fontSize === 30 ? 'B' : 'r'
  }).join('')

test.each([
  ['their text', '1:2'],
  ['another text', '1:1'],
  ['another file', null],
])('words keep their look when they are pasted into %s', (_, ref) => {
  const engine = editing('one two')
  edit(engine).selectRange(0, 3)
  engine.setProps(['1:2'], { fontSize: 30 })
  // Copied words have to survive being turned into JSON and back. The reference then tells where
  // they come from: the same text, another node of the document, or, with null, another file.
  const words = JSON.parse(JSON.stringify(engine.copiedWords()))
  edit(engine).moveCaretTo(7)
  expect(engine.pasteWords({ ...words, ref })).toBe(OK)
  expect([text(engine), styled(engine)]).toEqual(['one twoone', 'BBBrrrrBBB'])
  engine.undo()
  expect(styled(engine)).toBe('BBBrrrr')
})

test('pasting within a text keeps plain words plain and list items in a list', () => {
  const engine = editing('one two')
  edit(engine).selectRange(0, 3)
  engine.setProps(['1:2'], { fontSize: 30 })
  edit(engine).selectRange(4, 7)
  const words = engine.copiedWords()!
  edit(engine).moveCaretTo(2)
  engine.pasteWords(words)
  // "two" has no style of its own and lands between the large "on" and "e". pasteStyledText sets
  // the style fields of such characters to undefined if they come from the same text, so they
  // don't take the size of their new neighbours.
  expect([text(engine), styled(engine)]).toEqual(['ontwoe two', 'BBrrrBrrrr'])

  const list = editing('')
  type(list, '- a')
  press(list, 'Enter')
  type(list, 'b')
  // The range includes the line feed, so it is a whole paragraph and copyTextRange adds the list
  // settings. Without the feed's paragraph, withListSettings would have nothing to carry over.
  edit(list).selectRange(0, 2)
  const item = list.copiedWords()!
  list.textInput('')
  edit(list).selectRange(0, 1)
  const { lines } = list.readNode('1:2')!.textData!
  expect(lines).toHaveLength(1)
  list.setProps(['1:2'], { textData: { characters: 'x\ny', lines: [] } })
  edit(list).moveCaretTo(2)
  list.pasteWords(item)
  const kinds = list.readNode('1:2')?.textData?.lines?.map(({ lineType }) => lineType)
  // The item is pasted at the start of the second paragraph. "a" and its line feed count as two
  // paragraphs, but the second is the existing "y", so withListSettings sets one line and "y"
  // stays plain.
  expect([text(list), kinds]).toEqual(['x\na\ny', ['PLAIN', 'UNORDERED_LIST', 'PLAIN']])
})

test('choosing another font style resets a custom weight, but not the optical size', () => {
  const axes = [0x77676874, 0x6f70737a].map((axisTag) => ({ axisTag, axisName: '', value: 20 }))
  const engine = editing('Hello', { fontVariations: axes })
  engine.it.setMode(null)
  const fontName = { family: 'Inter', style: 'Regular', postscript: '' }
  engine.setProps(['1:2'], { fontName })
  // Setting the regular style leaves both axes alone. The change to another style below drops the
  // first axis and keeps the second with its value.
  expect(engine.readNode('1:2')?.fontVariations).toHaveLength(2)
  engine.setProps(['1:2'], { fontName: { ...fontName, style: 'Bold' } })
  expect(engine.readNode('1:2')?.fontVariations).toEqual([axes[1]])
})

test("the layer's name follows the text until the user renames the layer", () => {
  const engine = editing('Old', { autoRename: true })
  type(engine, ' title')
  expect(engine.readNode('1:2')?.name).toBe('Old title')
  engine.setProps(['1:2'], { name: 'Mine' })
  type(engine, '!')
  expect(engine.readNode('1:2')?.name).toBe('Mine')
})

/** Clicks on the canvas with the text tool. */
function click(engine: TestEngine, x: number, y: number) {
  const tool = hooks.tools.TEXT?.(engine.it) as InputMode
  engine.it.setMode(tool)
  const at = { x, y, page: { x, y }, button: 0, clicks: 1 } as PointerInput
  // Press and release at the same point make a click and not a drag. The position on the page
  // equals the one on the screen here, so the tests use these engines with their initial camera.
  tool.handlePointer({ ...at, type: PointerType.DOWN })
  tool.handlePointer({ ...at, type: PointerType.UP })
}

test('the text tool creates a text at the click and removes it if it stays empty', () => {
  const engine = testEngine()
  click(engine, 100, 50)
  type(engine, 'Hi')
  // The list begins with the page itself, which is cut off to leave the layers on it.
  const made = () => engine.readNodes(['0:1'], { subtree: true }).slice(1)
  expect(made()).toMatchObject([{ type: 'TEXT', name: 'Hi', textData: { characters: 'Hi' } }])
  engine.it.setMode(null)
  click(engine, 300, 300)
  // The new text exists in the document while it is edited, although it is still empty. It is
  // removed when the mode ends.
  expect(made()).toHaveLength(2)
  engine.it.setMode(null)
  expect(made()).toHaveLength(1)
  // Undo must not leave an empty text, which would be invisible
  engine.undo()
  // One undo takes back both the creation of the layer and the typing. If they were separate
  // steps, the empty layer would be left here.
  expect(made()).toHaveLength(0)
  engine.redo()
  expect(made()).toMatchObject([{ textData: { characters: 'Hi' } }])
})

test('text undone or deleted before editing ends can be restored completely', () => {
  const engine = testEngine()
  const texts = () =>
    engine.readNodes(['0:1'], { subtree: true }).flatMap(({ textData }) => textData?.characters ?? [])
  click(engine, 100, 50)
  type(engine, 'Precious')
  // Undoing inside the mode empties the text, and ending the mode then removes its layer. Redo has
  // to restore the layer together with its characters.
  press(engine, 'z', { primary: true })
  engine.it.setMode(null)
  expect(texts()).toEqual([])
  engine.command('REDO')
  expect(texts()).toEqual(['Precious'])

  const [id] = engine.it.selection
  engine.it.setMode(hooks.edit(engine.it, engine.it.doc.node(id!)!, { x: 0, y: 0 }))
  press(engine, 'a', { primary: true })
  press(engine, 'Backspace')
  engine.it.setMode(null)
  expect(texts()).toEqual([])
  engine.command('UNDO')
  // Deleting the characters and removing the emptied layer are one step. A single undo brings back
  // the layer with its old id, its text and the selection.
  expect([texts(), engine.it.selection]).toEqual([['Precious'], [id]])
  engine.command('REDO')
  expect(texts()).toEqual([])
})

test('a caret shows the style of the next typed characters until it moves', () => {
  const engine = editing('Hi')
  // At a caret both ends of the range are equal. For such an empty range, the engine returns the
  // style that the next typed character will get.
  const style = () =>
    engine.textRangeStyle('1:2', { from: edit(engine).from, to: edit(engine).to })?.values.fontName?.style
  const styles = ['b', 'b', 'b'].map((key) => (press(engine, key, { primary: true }), style()))
  expect(styles).toEqual(['Bold', 'Regular', 'Bold'])
  // Moving the caret drops the bold style that was chosen but not used. The "x" then looks like
  // its neighbours, so no field is mixed.
  press(engine, 'ArrowLeft')
  type(engine, 'x')
  expect(engine.textRangeStyle('1:2', { from: 0, to: 3 })?.mixed).toEqual([])
})

test.each([
  ['End stops before a line break', 'ab\u2028cd', 0, ['End'], 2],
  ['words go on over paragraphs', 'one,\n\ntwo three', 3, ['^ArrowRight'], 9],
  ['and back', 'one,\n\ntwo three', 6, ['^ArrowLeft'], 0],
  ['undo puts the caret behind what comes back', 'one two', 7, ['^Backspace', '^z'], 7],
])('%s', (_, characters, from, keys, to) => {
  const engine = editing(characters)
  edit(engine).moveCaretTo(from)
  // A "^" before a key means that the primary modifier is held. From 3 in "one,", the next word
  // end is 9, behind "two", because the comma and both breaks are skipped.
  for (const key of keys) press(engine, key.replace('^', ''), { primary: key.startsWith('^') })
  expect([text(engine), edit(engine).focus]).toEqual([characters, to])
})

test('spelling marks move with their words and disappear when a word is edited', () => {
  const engine = editing('teh qick fox')
  engine.command('SET_SPELLING_MARKS', {
    ranges: [
      [0, 3],
      [4, 8],
    ],
  })
  edit(engine).moveCaretTo(3)
  type(engine, 'n,')
  // "teh" becomes "tehn" and loses its mark. "qick" lies behind the two inserted characters, so
  // its range moves from 4 and 8 to 6 and 10.
  expect(edit(engine).marks).toEqual([[6, 10]])
})

test('a right click on a misspelt word selects it, and the chosen suggestion replaces it', () => {
  const engine = editing('The teh fox')
  engine.command('SET_SPELLING_MARKS', { ranges: [[4, 7]] })
  // Turns a text index into a point on the page by placing the caret there and taking the middle
  // of its height. Index 9 lies in "fox", which has no mark, and 5 lies in "teh".
  const clicked = (index: number) => {
    edit(engine).moveCaretTo(index)
    const { x, y, height } = edit(engine).caretScreenBox()
    return edit(engine).menu({ page: engine.screenToWorld(x, y + height / 2) } as PointerInput)
  }
  expect([clicked(9), edit(engine).selected]).toEqual([null, ''])
  expect([clicked(5), edit(engine).selected]).toEqual([{ misspelled: 'teh' }, 'teh'])
  engine.textInput('the')
  expect([text(engine), edit(engine).marks]).toEqual(['The the fox', []])
  // A right click outside the text ends editing, so that the next typed characters don't go into the text
  expect(edit(engine).menu({ page: { x: 1e6, y: 1e6 } } as PointerInput)).toBeNull()
  expect(engine.it.mode).toBeNull()
})

test("the caret's position is reported again when the view moves", () => {
  const engine = editing('Hi')
  // Returns the caret position from the latest report. Events are cleared when read, so a missing
  // new report gives 0 and makes the comparison below fail.
  const told = () => engine.events().findLast((event) => event.type === 'TEXT_EDIT')?.caretRectCss?.x ?? 0
  const before = told()
  engine.setCamera({ ...engine.getCamera(), x: 100 })
  expect(told()).toBe(before + 100)
})

test('text composed over a selection takes its style and is one undo step', () => {
  const engine = editing('One two three')
  edit(engine).selectRange(4, 7)
  engine.setProps(['1:2'], { fontSize: 30 })
  const steps = engine.it.steps.history().length
  engine.textComposition('に', 1, 1)
  engine.textComposition('にほ', 2, 2)
  expect([edit(engine).shownText, text(engine)]).toEqual(['One にほ three', 'One two three'])
  engine.textCompositionEnd('日本')
  expect(text(engine)).toBe('One 日本 three')
  const size = (from: number, to: number) => engine.textRangeStyle('1:2', { from, to })?.values.fontSize
  // The composed characters stand at 4 and 5 and take the size 30 of the word they replace. The
  // blanks on both sides, at 3 and 6, keep 16.
  expect([size(3, 4), size(4, 6), size(6, 7)]).toEqual([16, 30, 16])
  expect(engine.it.steps.history()).toHaveLength(steps + 1)
})

test.each([
  ['a sign with a chosen form as a whole', 'Backspace', '葛\u{e0100}', ''],
  ['a mark alone', 'Backspace', 'e\u0301', 'e'],
  ['the Thai vowel that was typed last', 'Backspace', 'ที่', 'ที'],
  ['the Hindi vowel that was typed last', 'Backspace', 'हिन्दी', 'हिन्द'],
  ['the last word of a line', '^Backspace', 'one\ntwo ', 'one\n'],
  ['the blanks that a line begins with', '^Backspace', 'one\n  ', 'one\n'],
  ['a break alone', '^Backspace', 'one\n', 'one'],
  ['a soft break alone', '^Backspace', 'one\u2028', 'one'],
  ['an emoji alone', '^Backspace', 'one 👍🏽', 'one '],
])('takes away %s: %s', (_, key, characters, left) => {
  // The caret starts at the end of the text. What one press removes differs by script: emoji and a
  // sign with its variation selector go as a whole, while Thai and Hindi lose just the last mark
  // or vowel sign, so that it can be typed anew.
  const engine = editing(characters)
  press(engine, key.replace('^', ''), { primary: key.startsWith('^') })
  expect(text(engine)).toBe(left)
})

test('Shift+Delete on a selection is left to the page, which cuts it', () => {
  const engine = editing('one two')
  press(engine, 'a', { primary: true })
  // The result false tells the caller that the key wasn't used, and the text must still be
  // complete, because the cut needs the selection.
  expect([press(engine, 'Delete', { shift: true }), text(engine)]).toEqual([false, 'one two'])
})

test('deleting a word forwards stops at the end of the line', () => {
  const engine = editing('one,\ntwo three')
  edit(engine).moveCaretTo(3)
  // From 3, the first press removes the comma, the second the line break and the third "two". The
  // break is a step of its own, so a word on the next line isn't deleted by accident.
  const left = [1, 2, 3].map(() => (press(engine, 'Delete', { primary: true }), text(engine)))
  expect(left).toEqual(['one\ntwo three', 'onetwo three', 'one three'])
})

test('Enter at the end of a line keeps its style, or the style chosen at the caret', () => {
  const engine = editing('one\ntwo')
  edit(engine).selectRange(0, 3)
  engine.setProps(['1:2'], { fontSize: 30 })
  edit(engine).moveCaretTo(3)
  press(engine, 'Enter')
  const { height } = edit(engine).caretScreenBox()
  type(engine, 'x')
  // Enter inserts a second line feed, and styleNewEmptyLine gives the old one behind it the style
  // of the new one. So "one", both feeds and "x" are large, which makes six B, and "two" keeps its
  // size.
  expect([text(engine), styled(engine)]).toEqual(['one\nx\ntwo', 'BBBBBBrrr'])
  expect(edit(engine).caretScreenBox().height).toBe(height)
  press(engine, 'Backspace')
  type(engine, 'y')
  expect(styled(engine)).toBe('BBBBBBrrr')
  engine.setProps(['1:2'], { fontSize: 16 })
  press(engine, 'Enter')
  type(engine, 'z')
  // The size chosen at the caret applies from the Enter on. "one", its feed and "y" stay large,
  // five characters, and the new line takes the smaller size together with its feeds.
  expect([text(engine), styled(engine)]).toEqual(['one\ny\nz\ntwo', 'BBBBBrrrrrr'])
})

test('Tab indents selected list items even if a plain line is selected too', () => {
  const lines = ['PLAIN', 'UNORDERED_LIST', 'ORDERED_LIST'].map((lineType, at) => ({
    lineType,
    indentationLevel: at && 1,
  }))
  const engine = editing('', { textData: { characters: 'one\ntwo\nthree', lines } })
  const levels = () => engine.readNode('1:2')?.textData?.lines?.map((line) => line.indentationLevel)
  // Position 10 lies inside "three", so the selection touches the three paragraphs. The plain one
  // stays at level 0, and the text isn't replaced by a tab. The second selection runs backwards to
  // show that its direction doesn't matter.
  edit(engine).selectRange(0, 10)
  press(engine, 'Tab')
  expect([text(engine), levels()]).toEqual(['one\ntwo\nthree', [0, 2, 2]])
  edit(engine).selectRange(10, 0)
  press(engine, 'Tab', { shift: true })
  expect(levels()).toEqual([0, 1, 1])
})

test('extending a selection adds one character at a time through right-to-left text', () => {
  const engine = editing('ab שלום')
  edit(engine).moveCaretTo(2)
  const chosen = [1, 2, 3].map(() => (press(engine, 'ArrowRight', { shift: true }), edit(engine).selected))
  // Without Shift, the caret would jump from 3 to 6 here, to the left edge of the Hebrew word.
  // With Shift it follows the order of the text, so the selection stays one continuous range.
  expect(chosen).toEqual([' ', ' ש', ' של'])
})

test('Shift+click extends a double-clicked word by whole words, until a key moves the caret', () => {
  const engine = editing('one two three four')
  const click = (index: number, clicks: number, shift = false) => {
    const { x, line, top, height } = caretPositionAt(edit(engine).layout, edit(engine).text, index)
    expect(line).toBe(0)
    const page = engine.it.doc.pageMatrix(edit(engine).layer)
    // The caret position is in the coordinates of the text. Adding the offsets of the page matrix
    // is enough, because the text is neither rotated nor scaled.
    const at = { x: x + page.m02, y: top + height / 2 + page.m12 }
    const event = { page: at, button: 0, clicks, shift } as PointerInput
    edit(engine).handlePointer({ ...event, type: PointerType.DOWN })
    edit(engine).handlePointer({ ...event, type: PointerType.UP })
    return edit(engine).selected
  }
  // The double-clicked "three" stays selected in both directions: a click before it adds "two",
  // and a click behind it drops "two" and adds "four".
  expect([click(9, 2), click(5, 1, true), click(15, 1, true)]).toEqual(['three', 'two three', 'three four'])
  press(engine, 'ArrowRight')
  // The arrow key leaves the caret at 18, the end of the text, and ends selecting by words. The
  // selection then runs from the clicked index 16 to 18.
  expect(click(16, 1, true)).toBe('ur')
})

test.each([
  ['a text', '1:2'],
  ['a text in an instance', 'I3:1;2:3'],
])('what an agent writes into %s during a composition stays', (_, ref) => {
  const engine = ref === '1:2' ? editing('') : testEngine(COMPONENTS_DOCUMENT)
  engine.setProps([ref], { textData: { characters: 'Buy' } })
  engine.it.setMode(hooks.edit(engine.it, engine.it.doc.layer(ref)!, { x: 1e6, y: 1e6 }))
  engine.textComposition('に', 1, 1)
  engine.setProps([ref], { textData: { characters: 'Do: Buy' } })
  engine.textCompositionEnd('日')
  // The composition began behind "Buy", and the agent's words came in front of it. The final text
  // must follow "Buy" at its new position, and neither the agent's change nor the composed "に" may
  // decide the result.
  expect(engine.readNode(ref)?.textData?.characters).toBe('Do: Buy日')
})

test.each([
  ['the light page', 'LIGHT', null, null, 0],
  ['the default page in the dark theme', 'DARK', null, null, 128],
  ['a white frame in the dark theme', 'DARK', null, 1, 0],
  ['a dark frame', 'LIGHT', null, 0.1, 255],
  ['a page that is dark for everybody', 'LIGHT', 0.1, null, 255],
] as const)('a new text can be read on %s', (_, theme, page, frame, tone) => {
  const grey = (r: number) => ({ r, g: r, b: r, a: 1 })
  const fillPaints = frame === null ? [] : [{ type: 'SOLID', color: grey(frame) }]
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { type: 'FRAME', fillPaints })))
  engine.it.theme = theme
  if (page !== null) engine.setProps(['0:1'], { backgroundColor: grey(page) })
  // The fills are grey, so the red channel is enough. A frame with a fill decides over the theme,
  // and an empty list of fills lets the page behind it decide.
  expect(contrastingFillAt(engine.it, { x: 50, y: 50 })[0].color?.r).toBe(tone / 255)
})

test('a new text is aligned to the start of its script, and setting its direction mirrors it', () => {
  const engine = testEngine(documentOf(layer('1:2', '0:1', '!', { type: 'TEXT', size: { x: 300, y: 20 } })))
  const { it } = engine
  // The last argument marks the text as new, which lets its alignment follow the script. The texts
  // that are opened by the helper above keep theirs.
  it.setMode(new TextEdit(it, it.doc.node('1:2')!, { x: 0, y: 0 }, true))
  const side = () => engine.readNode('1:2')?.textAlignHorizontal ?? 'LEFT'
  // A bracket belongs to no direction, so the text stays on the left until the first Arabic letter
  // is typed behind it.
  const seen = ['(', '(م', '(مرحبا'].map((characters) => {
    edit(engine).selectRange(0, (text(engine) ?? '').length)
    type(engine, characters)
    return side()
  })
  expect(seen).toEqual(['LEFT', 'RIGHT', 'RIGHT'])
  engine.setTextDirection('1:2', 'LTR')
  expect(side()).toBe('LEFT')
  engine.setTextDirection('1:2', 'RTL')
  expect(side()).toBe('RIGHT')
})

test('an existing text keeps its alignment whatever is typed, until its direction is set', () => {
  const engine = editing('')
  type(engine, 'مرحبا')
  expect(engine.readNode('1:2')?.textAlignHorizontal ?? 'LEFT').toBe('LEFT')
  engine.setTextDirection('1:2', 'LTR')
  expect(engine.readNode('1:2')?.textAlignHorizontal ?? 'LEFT').toBe('LEFT')
  engine.setTextDirection('1:2', 'RTL')
  expect(engine.readNode('1:2')?.textAlignHorizontal).toBe('RIGHT')
})

test('the caret works at the end of a line with 150,000 characters', () => {
  const engine = editing('x'.repeat(150_000), { fontSize: 4 })
  expect(edit(engine).focus).toBe(150_000)
})

test('an arrow key moves over a character that its font draws as several glyphs', () => {
  const engine = editing('नमस्ते')
  const stops = [edit(engine).focus]
  for (let i = 0; i < 4; i++) {
    press(engine, 'ArrowLeft')
    stops.push(edit(engine).focus)
  }
  // The last written sign takes the four code units from 2 to 6, so the caret passes it in one
  // press. The fourth press happens at the start of the text and changes nothing.
  expect(stops).toEqual([6, 2, 1, 0, 0])
})

test('caret positions are between graphemes, whatever styles and accents they have', () => {
  const characters = 'Office e\u0301t 👩‍👩‍👧 fi\u200d end of a line that wraps   \nnext'
  // The larger style covers positions 4 to 13. It begins inside "Office" and ends within the
  // joined family emoji, so a change of style falls inside a grapheme, where no caret may stand.
  const styled = Array.from(characters, (_, at) => (at > 3 && at < 14 ? 4 : 0))
  const engine = editing('', {
    textAutoResize: 'HEIGHT',
    size: { x: 90, y: 20 },
    textData: {
      characters,
      characterStyleIDs: styled,
      styleOverrideTable: [{ styleID: 4, fontSize: 30 }],
    },
  })
  const layout = textLayoutOf(engine.it.doc.node('1:2')!)!
  expect(layout.lines.length).toBeGreaterThan(3)
  for (let index = 0; index <= characters.length; index++) {
    const { x, line } = caretPositionAt(layout, characters, index)
    const letters = graphemesOnLine(layout, characters, line)
    // Finds the last grapheme that begins at or before the index. An index inside a grapheme thus
    // expects the caret at its left edge, and the end of a line at the right edge of its last
    // grapheme.
    const at = letters.findLast(({ from }) => from <= index)
    const isEnd = at === letters.at(-1) && index >= (at?.to ?? 0)
    expect(x, `${index}`).toBeCloseTo((isEnd ? at?.right : at?.left) ?? layout.lines[line]!.x, 3)
  }
})

test('the caret keeps its position between words when others type on both sides', () => {
  const engine = editing('one two three')
  // Six presses take the caret from 13 to 7, behind "two". The colleague adds 9 characters in
  // front, so it has to move to 16 and not be drawn to the new end.
  for (let i = 0; i < ' three'.length; i++) press(engine, 'ArrowLeft')
  const characters = 'Some day one two three is enough'
  engine.applyChanges(
    { type: 'NODE_CHANGES', sessionID: 5, nodeChanges: [{ guid: '1:2', textData: { characters } }] },
    'peer',
  )
  engine.textInput('!')
  expect(text(engine)).toBe('Some day one two! three is enough')
})

test('typing a price that another user replaces at the same time keeps the own price complete', () => {
  const engine = editing('6.50')
  press(engine, 'a', { primary: true })
  const write = (characters: string) =>
    engine.applyChanges(
      { type: 'NODE_CHANGES', sessionID: 5, nodeChanges: [{ guid: '1:2', textData: { characters } }] },
      'peer',
    )
  for (const [theirs, mine] of [
    ['4', '1'],
    ['41', '2'],
    ['41', '.'],
  ] as const) {
    engine.textInput(mine)
    write(theirs)
  }
  engine.textInput('9')
  // The colleague's "4" and "41" replace the user's characters in the document each time. The
  // user's own run "1", "2", ".", "9" must still come out whole, without digits from the other
  // price.
  expect(text(engine)).toBe('12.9')

  // A selection is replaced as a whole, even after others changed the text in it
  press(engine, 'a', { primary: true })
  // The selection has to survive even the moment when the text is empty, so that the next typed
  // character replaces what the colleague wrote last.
  for (const theirs of ['', '7', '7.5']) write(theirs)
  engine.textInput('8')
  expect(text(engine)).toBe('8')

  // A user who begins with the currency sign continues after it
  press(engine, 'a', { primary: true })
  engine.textInput('$')
  write('$4')
  engine.textInput('9')
  expect(text(engine)).toBe('$9')

  // Typing continues after text that both users began with
  press(engine, 'a', { primary: true })
  engine.textInput('Soup ')
  write('Soup 1')
  engine.textInput('2')
  expect(text(engine)).toBe('Soup 2')
})

test.each([
  ['words stay', [' ', ' e', ' each'], '.50', '9.50 each'],
  ['comma stays', [',', ', e', ', each'], '.50', '9.50, each'],
  ['a sign of money stands once', [' ', ' €'], '.50 €', '9.50 €'],
  ['gap leaves that of other words', [' A'], ' is', '9 is A'],
  ['name leaves the capital of other words', [' AM'], ' At', '9 At AM'],
])("behind a number that somebody types a colleague's %s", (_, behind, rest, is) => {
  const engine = editing('12.50')
  press(engine, 'a', { primary: true })
  engine.textInput('9')
  for (const each of behind) {
    const textData = { characters: `9${each}` }
    engine.applyChanges(
      { type: 'NODE_CHANGES', sessionID: 5, nodeChanges: [{ guid: '1:2', textData }] },
      'peer',
    )
  }
  type(engine, rest)
  // The colleague's words arrive letter by letter behind the "9", while the user's number goes on
  // in front of them. An ending that both typed, such as " €", stands once, but " At" and " AM"
  // share just their beginning and both stay whole.
  expect(text(engine)).toBe(is)
})

test('undo removes the typed characters, but none that another user inserted since', () => {
  const engine = editing('one two')
  engine.textInput('!')
  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      sessionID: 5,
      nodeChanges: [{ guid: '1:2', textData: { characters: 'one and two!' } }],
    },
    'peer',
  )
  engine.textInput('?')
  expect(text(engine)).toBe('one and two!?')
  while (engine.undoState().canUndo) engine.undo()
  // The steps remove the user's "!" and "?" but not "and ", which came from the colleague in
  // between. Restoring the old text as a whole would lose that word.
  expect(text(engine)).toBe('one and two')
})

test('a colour variable chosen at a caret applies to the next characters', () => {
  const engine = editing('Go')
  // Returns the first id that a command created. Binding a variable is run for its effect, and its
  // result isn't used.
  const run = (name: 'CREATE_VARIABLE_COLLECTION' | 'CREATE_VARIABLE' | 'BIND_VARIABLE', args: object) =>
    engine.runCommand(name, { ...args }).created[0]!
  const collection = run('CREATE_VARIABLE_COLLECTION', {})
  const variable = run('CREATE_VARIABLE', { collection, type: 'COLOR', name: 'accent' })
  engine.setSelection(['1:2'])
  run('BIND_VARIABLE', { refs: ['1:2'], target: 'fillPaints[0].color', variable })
  const bound = (from: number, to: number) => {
    const [paint] = engine.textRangeStyle('1:2', { from, to })!.values.fillPaints ?? []
    return paint?.colorVar?.value?.alias?.guid
  }
  expect(bound(2, 2)).toBe(variable)
  type(engine, '!')
  // The variable was bound while nothing was selected, so it colours the typed "!" and leaves "G"
  // without a variable.
  expect([bound(0, 1), bound(2, 3)]).toEqual([undefined, variable])
})

test.each([
  ['', []],
  ['of a filled shape ', [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }]],
] as const)(
  'a text goes on the line %sthat somebody aims at, also from a little beside it',
  (_, fillPaints) => {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'SECTION', size: { x: 400, y: 400 } }),
        layer('1:2', '1:1', '!', {
          type: 'ELLIPSE',
          size: { x: 100, y: 100 },
          transform: { m00: 1, m01: 0, m02: 100, m10: 0, m11: 1, m12: 100 },
          fillPaints: [...fillPaints],
        }),
      ),
    )
    const press = (y: number) => {
      const tool = hooks.tools.TEXT_PATH?.(engine.it) as InputMode
      tool.handlePointer({ page: { x: 150, y }, type: PointerType.DOWN } as PointerInput)
      return engine.readNode('1:1', { childIds: true })!.childIds!.map((id) => engine.readNode(id)!.type)
    }
    // The top of the ellipse is at y = 100. A press at 80 is 20 away and changes nothing, while
    // one at 94 is 6 away and counts as aimed at the line. The shape itself becomes the text on a
    // path, so the section still has one child.
    expect([press(80), press(94)]).toEqual([['ELLIPSE'], ['TEXT_PATH']])
  },
)

test("an agent or plugin styles the whole text, regardless of the user's selection", () => {
  for (const selected of [false, true]) {
    const engine = editing('Go on')
    if (selected) press(engine, 'ArrowLeft', { shift: true })
    engine.actorBegin(7, { label: 'Agent', refs: ['1:2'], merge: true, undoTo: 7 })
    engine.setProps(['1:2'], { fontSize: 40 })
    engine.actorEnd(false)
    expect(engine.textRangeStyle('1:2', { from: 0, to: 5 })).toMatchObject({ values: { fontSize: 40 } })
    engine.setProps(['1:2'], { fontSize: 20 })
    expect(engine.textRangeStyle('1:2', { from: 0, to: 1 })!.values.fontSize).toBe(40)
    type(engine, 'x')
    // With a selection, "x" replaces the "n" at 4 and takes its size 20. Without one, the size
    // waits at the caret, "x" lands at 5, and the "n" at 4 still has the agent's 40.
    expect(engine.textRangeStyle('1:2', { from: 4, to: 5 })!.values.fontSize).toBe(selected ? 20 : 40)
    engine.txnBeginRun('Plugin', false)
    engine.setProps(['1:2'], { fontSize: 30 })
    engine.txnCommit()
    expect(engine.textRangeStyle('1:2', { from: 0, to: 5 })).toMatchObject({ values: { fontSize: 30 } })
  }
})

test('nothing more is written after the user loses the right to edit', () => {
  const engine = editing('Go')
  type(engine, '!')
  engine.events()
  engine.setViewerMode(true)
  expect(engine.it.mode).toBeNull()
  type(engine, '?')
  expect(text(engine)).toBe('Go!')
  // A change begun in a panel must not be written either
  engine.setViewerMode(false)
  engine.txnBegin('Opacity')
  engine.setProps(['1:2'], { opacity: 0.5 })
  engine.setViewerMode(true)
  // The right to edit was taken away between the beginning and the end of the transaction, so
  // committing it must write nothing. The opacity stays at its default of 1, and no change is
  // reported since the events were last read.
  engine.txnCommit()
  expect(engine.readNode('1:2')?.opacity ?? 1).toBe(1)
  expect(engine.events().filter(({ type }) => type === 'DOCUMENT_CHANGED')).toEqual([])
})
