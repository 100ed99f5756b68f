/*
 * Drives the engine's text editing with random steps and compares the text, the style of each
 * character and the caret with the state before each step. All states go on a list. In the end,
 * undo must walk backwards through that list to its first entry, and redo must return to the last
 * state. The helpers that open a text, press keys and split characters also serve the comparison
 * with a browser's text field.
 */
import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { hooks } from '../../engine/parts.ts'
import type { TextEdit } from '../../engine/text/edit/text-edit.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { Fault, type PropertyTest } from './law.ts'

type Step =
  | { write: string }
  | { paste: string }
  | { press: string }
  /** Selects a range. Both ends are fractions of the text's length. */
  | { select: [number, number] }
  | { look: object }

interface Case {
  words: string[]
  steps: Step[]
}

const REF = '1:2'
const WORDS = ['Hello', 'a', ' ', 'x y', '日本', '👍🏽', 'שלום', 'Z', ', ', 'end. ', 'é', 'ที่']
const PASTED = ['one\ntwo', 'plain', 'x\n', '\n', 'a\n\nb']
const KEYS = ['Enter', 'Shift+Enter', 'Backspace', 'Delete', 'Control+Backspace', 'Control+Delete']
const LOOK_KEYS = ['Control+b', 'Control+i', 'Control+u']
const LIST_KEYS = ['Tab', 'Shift+Tab']
/**
 * Only red varies, because `readTextState` tells fills apart by the red value of the first paint.
 */
const redFill = (r: number) => ({ fillPaints: [{ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 } }] })
const LOOKS = [{ fontSize: 30 }, { fontSize: 16 }, redFill(1), redFill(0.5)]

/**
 * Each chance applies only to what the lines above left over: about 30% write, 21% select, 20%
 * press an editing key, 9% a style key, 6% a list key, and 7% each set a look or paste.
 */
function randomStep(d: Dice): Step {
  if (d.is(0.3)) return { write: d.of([...WORDS, '- ']) }
  // Half of these steps use the same fraction twice, which gives a caret instead of a range.
  if (d.is(0.3))
    return { select: d.is(0.5) ? [d.next(), d.next()] : (Array(2).fill(d.next()) as [number, number]) }
  if (d.is(0.4)) return { press: d.of(KEYS) }
  if (d.is(0.3)) return { press: d.of(LOOK_KEYS) }
  if (d.is(0.3)) return { press: d.of(LIST_KEYS) }
  return d.is(0.5) ? { look: d.of(LOOKS) } : { paste: d.of(PASTED) }
}

/**
 * Types, pastes and formats text at random. Only the selected text may change, and undo must lead back through the
 * earlier states.
 */
export const typing: PropertyTest<Case> = {
  generateCase: (d) => ({
    words: Array.from({ length: d.int(0, 6) }, () => d.of([...WORDS, '\n'])),
    steps: Array.from({ length: d.int(3, 18) }, () => randomStep(d)),
  }),
  checkCase({ words, steps }) {
    const engine = openTextForEditing(words.join(''))
    const states = [readTextState(engine)]
    for (const step of steps) {
      // Type one character at a time and check each result, because a dash followed by a space starts a list.
      for (const each of 'write' in step ? charactersOf(step.write).map((write) => ({ write })) : [step]) {
        const before = states.at(-1)!
        runStep(engine, each)
        const after = readTextState(engine)
        // Undo passes through the text with the typed space before the list is gone. No step ends
        // in that state, so it is added here, or `checkUndoAndRedo` wouldn't find it.
        if (beginsList(before, after)) states.push(withTypedSpace(before))
        states.push(after)
        checkStep(each, before, after)
      }
    }
    checkUndoAndRedo(engine, states)
  },
}

/** Opens a text for editing, with the caret at its start. */
export function openTextForEditing(characters: string, width = 200): TestEngine {
  const text = {
    type: 'TEXT',
    fontSize: 16,
    size: { x: width, y: 20 },
    textAutoResize: 'HEIGHT',
    textData: { characters },
  } as Partial<EngineNodeChange>
  const engine = testEngine(documentOf(layer(REF, '0:1', '!', text)))
  // The point lies far above and to the left of the layer, so the caret lands before the first
  // character.
  engine.it.setMode(hooks.edit(engine.it, engine.it.doc.node(REF)!, { x: -1e6, y: -1e6 }))
  return engine
}

/**
 * Callers fetch the mode anew for each use, so a step that unexpectedly ends text editing is
 * reported as a fault.
 */
export function activeTextEdit(engine: TestEngine): TextEdit {
  const { mode } = engine.it
  if (!mode?.typing) throw new Fault('Typing ended')
  return mode as TextEdit
}

/**
 * Splits by visible character, not by code unit: a thumb with a skin tone stays one piece,
 * although its length is 4.
 */
export const charactersOf = (text: string) =>
  [...new Intl.Segmenter('en').segment(text)].map(({ segment }) => segment)

/**
 * The last part is the key and the parts before it are held: "Control+Shift+z" sends key "z" with
 * code "KeyZ", `primary` and `shift`. Named keys such as "Enter" serve as their own code.
 */
export function pressKeys(engine: TestEngine, keys: string) {
  const held = keys.split('+')
  const key = held.pop()!
  const primary = held.includes('Control')
  const shift = held.includes('Shift')
  const code = key.length === 1 ? `Key${key.toUpperCase()}` : key
  activeTextEdit(engine).handleKey({
    phase: 'down',
    code,
    key,
    shift,
    alt: false,
    primary,
    ctrl: primary,
    repeat: false,
  })
}

function runStep(engine: TestEngine, step: Step) {
  // A paste goes in as one input, line breaks included, whereas `checkCase` has already split
  // written words into characters.
  if ('write' in step) engine.textInput(step.write)
  else if ('paste' in step) engine.textInput(step.paste)
  else if ('press' in step) pressKeys(engine, step.press)
  else if ('look' in step) engine.setProps([REF], step.look)
  else {
    const { text } = activeTextEdit(engine)
    // Offsets where a caret may stand without splitting a character. For "a" and a thumb with a
    // skin tone they are 0, 1 and 5, so the fraction 0.5 picks index 1, offset 1. Fractions must
    // be below 1, and an empty text leaves only 0. The two ends aren't sorted, so the first may be
    // the larger.
    const stops = [
      0,
      ...[...new Intl.Segmenter('en').segment(text)].map((each) => each.index + each.segment.length),
    ]
    const [from, to] = step.select.map((share) => stops[Math.floor(share * stops.length)]!)
    activeTextEdit(engine).selectRange(from!, to!)
  }
  engine.it.updateDerivedState()
}

interface State {
  text: string
  /** The style of each character. */
  looks: string[]
  /** The list type and indentation of each paragraph; empty if it isn't in a list. */
  lists: string[]
  /**
   * UTF-16 offsets into `text`, equal for a caret. `checkStep` cuts the text at both, so `from`
   * must not be greater than `to`.
   */
  from: number
  to: number
  /** The style that the panel shows for the selection, or for the next typed character. */
  next: string
}

function readTextState(engine: TestEngine): State {
  const { text, from, to } = activeTextEdit(engine)
  // Joins the compared properties into one string. A missing decoration counts as NONE, so that an
  // unset value equals an explicit one. An empty range asks for the style at the caret.
  const lookOf = (start: number, end: number) => {
    const { fontName, fontSize, textDecoration, fillPaints } = engine.textRangeStyle(REF, {
      from: start,
      to: end,
    })!.values
    return [fontName?.style, fontSize, textDecoration ?? 'NONE', fillPaints?.[0]?.color?.r].join(' ')
  }
  const { lines = [] } = engine.readNode(REF)?.textData ?? {}
  // A paragraph without a stored line counts as plain, and the indentation of plain ones is
  // ignored.
  const lists = text.split('\n').map((_, at) => {
    const { lineType = 'PLAIN', indentationLevel } = lines[at] ?? {}
    return lineType === 'PLAIN' ? '' : `${lineType} ${indentationLevel}`
  })
  // One entry per UTF-16 unit rather than per visible character, so that offsets into `text` also
  // fit `looks`.
  const looks = Array.from({ length: text.length }, (_, at) => lookOf(at, at + 1))
  return { text, looks, lists, from, to, next: lookOf(from, to) }
}

const expectThat = (holds: boolean, what: string, ...seen: unknown[]) => {
  if (!holds) throw new Fault(`${what} ${JSON.stringify(seen)}`)
}

/**
 * Whether the text was turned into a list. This happens when a dash and a space are typed at the start of a line. The
 * first undo then only brings these two characters back.
 */
const beginsList = ({ text, lists }: State, after: State) =>
  after.text.length < text.length && after.lists.join().length > lists.join().length

/**
 * With "-" and the caret at 1, this gives "- " and one more look, taken from `next`. The caret
 * stays at 1, which does no harm because `checkUndoAndRedo` doesn't compare selections.
 */
const withTypedSpace = ({ text, looks, from, to, next, ...rest }: State): State => ({
  ...rest,
  text: `${text.slice(0, from)} ${text.slice(to)}`,
  looks: looks.toSpliced(from, to - from, next),
  from,
  to,
  next,
})

function checkStep(step: Step, before: State, after: State) {
  const { text, from, to } = before
  const expectHere = (holds: boolean, what: string) => expectThat(holds, what, before, after)
  const isCaret = from === to
  const written = 'write' in step ? step.write : 'paste' in step ? step.paste : null
  // When a list begins, the typed characters vanish from the text, so these checks can't apply.
  if (written !== null && !beginsList(before, after)) {
    const end = from + written.length
    expectHere(after.text === text.slice(0, from) + written + text.slice(to), 'Other letters than typed')
    expectHere(after.from === end && after.to === end, 'The caret isn’t behind what was typed')
    const looks = after.looks.slice(from, end)
    expectHere(new Set(looks).size === 1, 'Typed letters differ')
    expectHere(!isCaret || looks[0] === before.next, 'Typed letters look otherwise than the panel said')
  }
  if ('look' in step || ('press' in step && LOOK_KEYS.includes(step.press)))
    expectHere(after.text === text && after.from === from && after.to === to, 'A look changed more')
  if ('press' in step && /Enter/.test(step.press) && after.text.length > text.length) {
    // In "ab\ncd" only a caret at 2 or 5 counts. Elsewhere, or with a range selected, the style
    // isn't compared.
    const isEnd = isCaret && (to === text.length || text[to] === '\n')
    expectHere(!isEnd || after.next === before.next, 'A new line looks otherwise')
  }
  if ('select' in step) return
  // Backspace moves the caret back: from 2 to 1 in "abc", so only the first letter must have kept
  // its style.
  const start = Math.min(from, after.from)
  expectHere(isSame(before.looks.slice(0, start), after.looks.slice(0, start)), 'Letters before changed')
  // Ignore the first line break after the caret: it may take the style of the line above.
  const count = Math.min(text.length - to, after.text.length - after.to)
  // Counts from the end, because an edit shifts the offsets behind it. Delete at 1 in "abc" leaves
  // one letter behind the caret, so only "c" is compared. Subtracting from the length also gives
  // an empty list for a count of 0, where `slice(-0)` would return everything.
  const behind = ({ looks, text: all }: State) =>
    looks.slice(looks.length - count).filter((_, at) => at > 0 || all.at(-count) !== '\n')
  expectHere(isSame(behind(before), behind(after)), 'Letters behind changed')
}

const isSame = (a: readonly string[], b: readonly string[]) => a.join('|') === b.join('|')

function checkUndoAndRedo(engine: TestEngine, states: readonly State[]) {
  // Caret and `next` are left out, so undo may restore the text with another selection.
  const isState = (a: State, b: State) =>
    a.text === b.text && isSame(a.looks, b.looks) && isSame(a.lists, b.lists)
  const last = readTextState(engine)
  let steps = 0
  let at = states.length - 1
  for (; engine.undoState().canUndo; steps++) {
    pressKeys(engine, 'Control+z')
    const now = readTextState(engine)
    // One undo may skip several states, and steps without effect leave equal ones. With states A,
    // B, B, C, undoing to B finds index 2 and undoing to A finds 0. The limit `at` stops an undo
    // from leading forward again.
    const found = states.findLastIndex((each, index) => index <= at && isState(each, now))
    expectThat(found >= 0, 'Undo leads to what never was', now)
    at = found
  }
  expectThat(
    isState(readTextState(engine), states[0]!),
    'Undo ends elsewhere',
    readTextState(engine),
    states[0],
  )
  // Redoes exactly as often as was undone. Only the final state is compared, not those in between.
  for (; steps > 0; steps--) pressKeys(engine, 'Control+Shift+z')
  expectThat(isState(readTextState(engine), last), 'Redo ends elsewhere', readTextState(engine), last)
}
