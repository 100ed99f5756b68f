import { build, type Plugin } from 'esbuild'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { FREQUENT } from '../../src/shared/comments/emoji.ts'
import { findBrowser, root } from '../setup.mjs'
import { BrowserInput, type Point } from './browser-input.ts'
import { Fault, type PropertyTest } from './law.ts'
import {
  charactersToMentions,
  MENTION_CHARACTERS,
  mentionsToCharacters,
  type Person,
} from './mention-characters.ts'
import type { FieldKind, WrittenPage } from './written-page.tsx'

type Step =
  | { write: string }
  | { press: string }
  | { mention: Person; isOnNewLine?: boolean }
  | { paste: string; isTakenBack?: boolean }
  | { click: Point; times: number }
  | { drag: [from: Point, to: Point] }
  /** Selects a word with a double click and drags it elsewhere. */
  | { move: [from: Point, to: Point] }
  /** Picks an emoji from the list. */
  | { emoji: string }
  /** Moves the focus to the next control and back. */
  | { leave: true }

interface Case {
  field: FieldKind
  words: string[]
  steps: Step[]
  /** Whether to undo all steps in the end and redo them. */
  isUndone: boolean
  /** The key that ends editing of a name, note or caption. */
  exit: string
}

const WORDS = [
  ...['Hello', 'a', ' ', 'x, y', 'end. ', 'a@b', 'e\u0301te\u0301', '日本', 'か\u3099'],
  ...['👩‍👩‍👧', '👍🏽', '🇩🇪', '❤️', 'हिन्दी'],
]
const PASTED = ['one\ntwo', 'plain', 'x\n', '\n', 'a\n\nb', '  in\n  by two', 'tab\tbed', 'x\r\ny']
const MOVES = [
  'ArrowLeft',
  'ArrowRight',
  'ArrowUp',
  'ArrowDown',
  'Home',
  'End',
  'Control+Home',
  'Control+End',
]
const KEYS = [
  ...MOVES,
  ...MOVES.map((key) => `Shift+${key}`),
  ...['Backspace', 'Backspace', 'Delete', 'Delete', 'Enter', 'Enter', 'Enter', 'Control+a'],
  ...['Control+c', 'Control+x', 'Control+v', 'Control+v'],
  ...['Control+Insert', 'Shift+Insert', 'Shift+Delete'],
]
const BY_WORDS = [
  ...['Control+ArrowLeft', 'Control+ArrowRight', 'Control+Backspace', 'Control+Delete'],
  ...['Control+Shift+ArrowLeft', 'Control+Shift+ArrowRight'],
]
const LOOKS = ['Control+b', 'Control+i', 'Control+Shift+x']
const LISTS = ['Control+Shift+Digit7', 'Control+Shift+Digit8']
const ONE_LINE = new Set<FieldKind>(['layer', 'file', 'property', 'typed'])

type Window = typeof globalThis & { written: WrittenPage }

/**
 * Replaces the source of bundled programs (`?raw` imports) by nothing. The fields import them indirectly but never run
 * them.
 */
const ignoreRawImports: Plugin = {
  name: 'without-programs',
  setup: ({ onLoad }) =>
    onLoad({ filter: /\.js$/ }, ({ suffix }) =>
      suffix === '?raw' ? { contents: '', loader: 'text' } : null,
    ),
}

async function bundleTestPage() {
  const { outputFiles } = await build({
    absWorkingDir: root,
    entryPoints: ['scripts/laws/written-page.tsx'],
    bundle: true,
    write: false,
    format: 'iife',
    outdir: 'out',
    jsx: 'automatic',
    target: 'es2023',
    loader: { '.woff2': 'empty', '.ttf': 'empty', '.wasm': 'empty' },
    external: ['fs', 'path'],
    plugins: [ignoreRawImports],
    define: {
      'process.env.NODE_ENV': '"production"',
      'import.meta.env': '{}',
      'import.meta.url': 'location.href',
    },
    logLevel: 'error',
  })
  const [script, style] = ['.js', '.css'].map(
    (end) => outputFiles.find(({ path }) => path.endsWith(end))!.text,
  )
  return { script: script!, style: style! }
}

interface TestBrowser {
  browser: Browser
  page: Page
  hands: BrowserInput
}

let built: ReturnType<typeof bundleTestPage> | null = null
const opened: TestBrowser[] = []
const idlePlayers: TestBrowser[] = []

/**
 * Opens a browser with the test page. Test cases that run at the same time use different browsers, because all pages of
 * a browser share one clipboard.
 */
async function openTestBrowser(): Promise<TestBrowser> {
  const { script, style } = await (built ??= bundleTestPage())
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  const context = await browser.newContext({ permissions: ['clipboard-read', 'clipboard-write'] })
  const page = await context.newPage()
  const body = '<!doctype html><meta charset="utf-8"><div id="root" style="width: 900px"></div>'
  await page.route('**', (route) => route.fulfill({ contentType: 'text/html', body }))
  await page.goto('http://localhost/')
  await page.addStyleTag({ content: style })
  await page.addStyleTag({ content: EQUAL_FIELD_STYLES })
  await page.addScriptTag({ content: script })
  const player = { browser, page, hands: new BrowserInput(await context.newCDPSession(page)) }
  opened.push(player)
  return player
}

/** Gives all fields the same font and size, so that lines break and clicks hit at the same characters. */
const EQUAL_FIELD_STYLES = `.comment-field, textarea {
  font: 14px/20px sans-serif !important;
  letter-spacing: 0 !important;
  width: 800px !important;
  height: 300px !important;
  max-height: none !important;
  box-sizing: content-box;
  padding: 0 !important;
}`

interface Outcome {
  states: [text: string, from: number, to: number, markup: string][]
  copied: string
  /** The text after undoing everything. */
  undone?: string
  /** The text after redoing everything. */
  redone?: string
}

async function runStepsInField(
  { page, hands: browserInput }: TestBrowser,
  fieldKind: FieldKind,
  testCase: Case,
): Promise<Outcome> {
  const isOwn = fieldKind === testCase.field
  const pasted = testCase.steps.flatMap((step) => ('paste' in step ? [step.paste] : []))
  const [left, top] = await page.evaluate(
    ([kind, text, pasted]) => (window as unknown as Window).written.open(kind, text, pasted),
    [fieldKind, initialText(testCase), pasted] as const,
  )
  const inField = ([x, y]: Point): Point => [left + x, top + y]
  const newLine = isOwn && fieldKind === 'comment' ? 'Shift+Enter' : 'Enter'
  for (const step of testCase.steps) {
    if ('write' in step)
      for (const [nth, line] of step.write.split('\n').entries()) {
        if (nth > 0) browserInput.pressKeys(newLine)
        browserInput.typeText(line)
      }
    else if ('paste' in step) {
      browserInput.pressKeys('F8')
      browserInput.pressKeys('Control+v')
      if (step.isTakenBack) browserInput.pressKeys('Control+z')
    } else if ('mention' in step) {
      if (step.isOnNewLine) browserInput.pressKeys(newLine)
      else browserInput.typeText(' ')
      const typed = `@${step.mention.slice(0, 2)}`
      browserInput.typeText(typed)
      if (isOwn) browserInput.pressKeys('Tab')
      else {
        for (const _ of typed) browserInput.pressKeys('Shift+ArrowLeft')
        browserInput.insertComposedText(`${MENTION_CHARACTERS[step.mention]} `)
      }
    } else if ('emoji' in step) {
      if (isOwn) browserInput.pressKeys('F7')
      else browserInput.insertComposedText(step.emoji)
    } else if ('leave' in step) {
      await browserInput.waitUntilSent()
      // Skip Tab while the list of people is open, because it would pick a person.
      const isPicking = await page.evaluate(() => !!document.querySelector('.comment-people'))
      for (const keys of isPicking ? [] : ['Tab', 'Shift+Tab']) browserInput.pressKeys(keys)
    } else if ('click' in step) {
      browserInput.click(inField(step.click), step.times)
      await browserInput.waitUntilSent()
    } else if ('drag' in step) {
      const [from, to] = step.drag.map(inField) as [Point, Point]
      // Clear the selection with a click first. Otherwise the drag would move the selected text.
      browserInput.click(from)
      browserInput.drag(from, to)
      await browserInput.waitUntilSent()
    } else if ('move' in step) {
      const [from, to] = step.move.map(inField) as [Point, Point]
      browserInput.click(from, 2)
      await browserInput.waitUntilSent()
      await page.mouse.move(...from)
      await page.mouse.down()
      await page.mouse.move(...to, { steps: 3 })
      await page.mouse.up()
    } else if (step.press === 'Enter') browserInput.pressKeys(newLine)
    else if (isOwn || !isFormattingShortcut(step.press)) browserInput.pressKeys(step.press)
    browserInput.pressKeys('F9')
  }
  await browserInput.waitUntilSent()
  return page.evaluate(async (isUndone) => {
    const { result, all } = (window as unknown as Window).written
    return { ...(await result()), ...(isUndone && { undone: all('undo'), redone: all('redo') }) }
  }, testCase.isUndone)
}

const initialText = ({ words }: Case) => words.join('').trim()

const isFormattingShortcut = (keys: string) => [...LOOKS, ...LISTS].includes(keys)

const FORMATTING = {
  plain: KEYS,
  /**
   * Keys for moving by whole words. Enter is missing, because a plain browser field stops such movements at the start
   * of a line.
   */
  words: [...KEYS.filter((key) => !/Enter|Arrow(Up|Down)$/.test(key)), ...BY_WORDS, ...BY_WORDS],
  /**
   * Keys for formatting text. Up and down are missing: a mention is a single character in the plain field, so its lines
   * have other widths.
   */
  looks: [...KEYS.filter((key) => !/Arrow(Up|Down)$/.test(key)), ...LOOKS, ...LOOKS],
  /**
   * Keys for lists. Enter and Backspace are missing, because they end a list in an empty item or at the start of the
   * list.
   */
  lists: [...KEYS.filter((key) => !/Arrow(Up|Down)$|Enter|Backspace/.test(key)), ...LISTS, ...LISTS],
}

/** Returns a random point in the field, usually on its text. */
const randomPoint = (d: Dice): Point => [d.int(0, 160), 20 * d.int(0, 4) + 10]

function randomStep(d: Dice, { field, formatting }: Formatted): Step {
  if (d.is(0.35)) return { write: d.of(WORDS) }
  const hasLines = formatting !== 'words'
  if (d.is(0.1)) {
    return {
      paste: d.of(hasLines ? PASTED : PASTED.filter((text) => !/[\r\n]/.test(text))),
      ...(d.is(0.3) && { isTakenBack: true }),
    }
  }
  if (field === 'comment' && formatting !== 'plain' && d.is(0.2))
    return d.is(0.5) || !hasLines
      ? {
          mention: d.of(Object.keys(MENTION_CHARACTERS) as Person[]),
          ...(formatting === 'looks' && d.is(0.3) && { isOnNewLine: true }),
        }
      : { write: formatting === 'lists' ? 'end\nso' : 'end\n' }
  if (field === 'comment' && d.is(0.03)) return { emoji: FREQUENT[0]! }
  // Only leave fields with longer texts. Leaving a field for a single name would end its editing.
  if (!ONE_LINE.has(field) && d.is(0.03)) return { leave: true }
  // Click only into plain text: formatted characters have other widths.
  if (!ONE_LINE.has(field) && formatting === 'plain' && d.is(0.1)) {
    if (d.is(0.5)) return { click: randomPoint(d), times: d.int(1, 3) }
    const way: [Point, Point] = [randomPoint(d), randomPoint(d)]
    return d.is(0.5) ? { drag: way } : { move: way }
  }
  return { press: d.of(FORMATTING[formatting]) }
}

interface Formatted {
  field: FieldKind
  formatting: keyof typeof FORMATTING
}

/**
 * Uses the application's text fields and a plain browser field in the same way. Text, selection and clipboard must be
 * equal after each step.
 */
export const appTextFields: PropertyTest<Case> = {
  atOnce: 6,
  generateCase(d) {
    const field = d.is(0.6)
      ? 'comment'
      : d.of<FieldKind>(['layer', 'file', 'property', 'typed', 'note', 'caption'])
    const isLine = ONE_LINE.has(field)
    const formatting =
      field === 'comment' ? d.of(['plain', 'words', 'looks', 'lists'] as const) : isLine ? 'words' : 'plain'
    const hasLines = formatting !== 'words'
    return {
      field,
      words: Array.from({ length: d.int(0, 6) }, () => d.of(hasLines ? [...WORDS, '\n'] : WORDS)),
      steps: Array.from({ length: d.int(3, 18) }, () => randomStep(d, { field, formatting })),
      isUndone: d.is(0.2),
      exit: d.of(['Tab', 'Escape', isLine ? 'Enter' : 'Control+Enter']),
    }
  },
  async checkCase(testCase) {
    const player = idlePlayers.pop() ?? (await openTestBrowser())
    try {
      await expectSameAsPlainField(player, testCase)
    } finally {
      idlePlayers.push(player)
    }
  },
  async end() {
    for (const { browser } of opened.splice(0)) await browser.close()
    idlePlayers.length = 0
  },
}

const sortCharacters = (text = '') => [...text].sort().join('')

async function expectSameAsPlainField(testBrowser: TestBrowser, testCase: Case) {
  const { field, steps } = testCase
  const wanted = await runStepsInField(testBrowser, ONE_LINE.has(field) ? 'line' : 'lines', testCase)
  const seen = await runStepsInField(testBrowser, field, testCase)
  const textBefore = ({ states }: typeof seen, at: number) =>
    at ? states[at - 1]?.[0] : initialText(testCase)
  const isAsBefore = (field: typeof seen, at: number) => field.states[at]?.[0] === textBefore(field, at)
  const isWhole = (field: typeof seen, at: number) =>
    sortCharacters(field.states[at]?.[0]) === sortCharacters(textBefore(field, at))
  for (const [at, step] of steps.entries()) {
    // Stop if the plain field didn't completely undo a paste. This is a fault of some browsers.
    if ('paste' in step && step.isTakenBack && isAsBefore(seen, at) && !isAsBefore(wanted, at)) return
    // Also stop if the plain field lost a line break. This happens in browsers when a whole line is dragged into an
    // empty last line.
    if ('move' in step && isWhole(seen, at) && !isWhole(wanted, at)) return
    const [mine, theirs] = [seen, wanted].map(({ states }) => JSON.stringify(states[at]?.slice(0, 3)))
    if (mine === theirs) continue
    const what = 'press' in step ? step.press : Object.keys(step)[0]
    throw new Fault(`${field}, ${what} differ {${mine}, not ${theirs} ${seen.states[at]?.[3]}`)
  }
  if (seen.copied !== charactersToMentions(wanted.copied))
    throw new Fault(`${field}, copied differ {${JSON.stringify([seen.copied, wanted.copied])}`)
  const last = wanted.states.at(-1)?.[0] ?? initialText(testCase)
  // Skip cases in which a paste was already undone, because "redo all" would paste it again.
  if (!steps.some((step) => 'paste' in step && step.isTakenBack))
    // Also accept the complete text, because a browser's own field doesn't always restore all of it.
    for (const [way, whole] of [
      ['undone', initialText(testCase)],
      ['redone', last],
    ] as const)
      if (seen[way] !== wanted[way] && seen[way] !== whole)
        throw new Fault(`${field}, all ${way} ends elsewhere {${JSON.stringify([seen[way], wanted[way]])}`)
  const wrote = seen.redone ?? last
  if (field === 'comment') await checkSentComment(testBrowser, testCase, wrote)
  else {
    const left = steps.findLastIndex((step) => 'leave' in step)
    await checkLeavingField(testBrowser, testCase, {
      before: wanted.states[left]?.[0] ?? initialText(testCase),
      last: wrote,
    })
  }
}

async function checkSentComment(
  { page, hands: browserInput }: TestBrowser,
  { steps }: Case,
  expectedText: string,
) {
  // The space closes the list of people, which may be open at the caret.
  for (const key of ['Control+End', ' ', 'Enter']) browserInput.pressKeys(key)
  await browserInput.waitUntilSent()
  const sent = await page.evaluate(() => (window as unknown as Window).written.sent())
  const hasList = steps.some((step) => 'press' in step && LISTS.includes(step.press))
  // Ignore blank lines next to lists. A list has its own spacing.
  const linesOf = (text = '') => (hasList ? text.replace(/\s*\n\s*/g, '\n') : text).trim()
  const text = linesOf(mentionsToCharacters(expectedText))
  if (linesOf(sent?.lines) !== text || linesOf(sent?.again) !== text)
    throw new Fault(`comment, sent differ {${JSON.stringify([sent, text])}`)
  if (String(sent?.calledAgain) !== String(sent?.called))
    throw new Fault(`comment, names differ {${JSON.stringify(sent)}`)
}

async function checkLeavingField(
  { page, hands: browserInput }: TestBrowser,
  testCase: Case,
  wanted: { before: string; last: string },
) {
  const { field, exit } = testCase
  browserInput.pressKeys(exit)
  await browserInput.waitUntilSent()
  const given = await page.evaluate(() => (window as unknown as Window).written.given())
  const isName = ONE_LINE.has(field) && field !== 'typed'
  const isTakenBack = exit === 'Escape' && field !== 'typed'
  const kept = isTakenBack
    ? wanted.before
    : isName
      ? wanted.last.trim() || initialText(testCase)
      : wanted.last
  if ((given ?? initialText(testCase)).trim() !== kept.trim())
    throw new Fault(`${field}, ${exit} gives something else {${JSON.stringify([given, kept])}`)
}
