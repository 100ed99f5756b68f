import { build, type Plugin } from 'esbuild'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import { FREQUENT } from '../../src/shared/comments/emoji.ts'
import { findBrowser, root } from '../setup.mjs'
import { Hands, type Point } from './hands.ts'
import { Fault, type Law } from './law.ts'
import { asLetters, asNames, PEOPLE, type Person } from './written-names.ts'
import type { FieldKind, WrittenPage } from './written-page.tsx'

type Step =
  | { write: string }
  | { press: string }
  | { mention: Person; isOnNewLine?: boolean }
  | { paste: string; isTakenBack?: boolean }
  | { click: Point; times: number }
  | { drag: [from: Point, to: Point] }
  /** What a double click selects is dragged elsewhere. */
  | { move: [from: Point, to: Point] }
  /** Picked from the list of them. */
  | { emoji: string }
  /** To what follows the field, and back. */
  | { leave: true }

interface Case {
  field: FieldKind
  words: string[]
  steps: Step[]
  /** In the end all of it is undone, and done again. */
  isUndone: boolean
  /** How a name, note or caption is left. */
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

/** The fields' neighbours run programs of their own: here nobody starts them. */
const withoutPrograms: Plugin = {
  name: 'without-programs',
  setup: ({ onLoad }) =>
    onLoad({ filter: /\.js$/ }, ({ suffix }) =>
      suffix === '?raw' ? { contents: '', loader: 'text' } : null,
    ),
}

async function buildPage() {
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
    plugins: [withoutPrograms],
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

interface Player {
  browser: Browser
  page: Page
  hands: Hands
}

let built: ReturnType<typeof buildPage> | null = null
const opened: Player[] = []
const resting: Player[] = []

/** A browser for each, since its pages share a clipboard. */
async function openPlayer(): Promise<Player> {
  const { script, style } = await (built ??= buildPage())
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  const context = await browser.newContext({ permissions: ['clipboard-read', 'clipboard-write'] })
  const page = await context.newPage()
  const body = '<!doctype html><meta charset="utf-8"><div id="root" style="width: 900px"></div>'
  await page.route('**', (route) => route.fulfill({ contentType: 'text/html', body }))
  await page.goto('http://localhost/')
  await page.addStyleTag({ content: style })
  await page.addStyleTag({ content: ALIKE })
  await page.addScriptTag({ content: script })
  const player = { browser, page, hands: new Hands(await context.newCDPSession(page)) }
  opened.push(player)
  return player
}

/** So that lines end and clicks go at the same letters. */
const ALIKE = `.comment-field, textarea {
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
  /** Once all was undone, and done again. */
  undone?: string
  redone?: string
}

async function outcomeOf({ page, hands }: Player, kind: FieldKind, each: Case): Promise<Outcome> {
  const isOwn = kind === each.field
  const pasted = each.steps.flatMap((step) => ('paste' in step ? [step.paste] : []))
  const [left, top] = await page.evaluate(
    ([kind, text, pasted]) => (window as unknown as Window).written.open(kind, text, pasted),
    [kind, textOf(each), pasted] as const,
  )
  const inField = ([x, y]: Point): Point => [left + x, top + y]
  const newLine = isOwn && kind === 'comment' ? 'Shift+Enter' : 'Enter'
  for (const step of each.steps) {
    if ('write' in step)
      for (const [nth, line] of step.write.split('\n').entries()) {
        if (nth > 0) hands.press(newLine)
        hands.write(line)
      }
    else if ('paste' in step) {
      hands.press('F8')
      hands.press('Control+v')
      if (step.isTakenBack) hands.press('Control+z')
    } else if ('mention' in step) {
      if (step.isOnNewLine) hands.press(newLine)
      else hands.write(' ')
      const typed = `@${step.mention.slice(0, 2)}`
      hands.write(typed)
      if (isOwn) hands.press('Tab')
      else {
        for (const _ of typed) hands.press('Shift+ArrowLeft')
        hands.insert(`${PEOPLE[step.mention]} `)
      }
    } else if ('emoji' in step) {
      if (isOwn) hands.press('F7')
      else hands.insert(step.emoji)
    } else if ('leave' in step) {
      await hands.rest()
      // where people are listed Tab picks one
      const isPicking = await page.evaluate(() => !!document.querySelector('.comment-people'))
      for (const keys of isPicking ? [] : ['Tab', 'Shift+Tab']) hands.press(keys)
    } else if ('click' in step) {
      hands.click(inField(step.click), step.times)
      await hands.rest()
    } else if ('drag' in step) {
      const [from, to] = step.drag.map(inField) as [Point, Point]
      // else what is selected there would be dragged itself
      hands.click(from)
      hands.drag(from, to)
      await hands.rest()
    } else if ('move' in step) {
      const [from, to] = step.move.map(inField) as [Point, Point]
      hands.click(from, 2)
      await hands.rest()
      await page.mouse.move(...from)
      await page.mouse.down()
      await page.mouse.move(...to, { steps: 3 })
      await page.mouse.up()
    } else if (step.press === 'Enter') hands.press(newLine)
    else if (isOwn || !isLook(step.press)) hands.press(step.press)
    hands.press('F9')
  }
  await hands.rest()
  return page.evaluate(async (isUndone) => {
    const { result, all } = (window as unknown as Window).written
    return { ...(await result()), ...(isUndone && { undone: all('undo'), redone: all('redo') }) }
  }, each.isUndone)
}

const textOf = ({ words }: Case) => words.join('').trim()

const isLook = (keys: string) => [...LOOKS, ...LISTS].includes(keys)

const FORMATTING = {
  plain: KEYS,
  /** All in one line: the browser's own fields stand still at the next one's start. */
  words: [...KEYS.filter((key) => !/Enter|Arrow(Up|Down)$/.test(key)), ...BY_WORDS, ...BY_WORDS],
  /** Each name is one letter there, so lines are of another width. */
  looks: [...KEYS.filter((key) => !/Arrow(Up|Down)$/.test(key)), ...LOOKS, ...LOOKS],
  /** An empty item ends its list, and so does a step back at its start. */
  lists: [...KEYS.filter((key) => !/Arrow(Up|Down)$|Enter|Backspace/.test(key)), ...LISTS, ...LISTS],
}

/** Within the field, and as a rule within its letters. */
const pointOf = (d: Dice): Point => [d.int(0, 160), 20 * d.int(0, 4) + 10]

function stepOf(d: Dice, { field, formatting }: Formatted): Step {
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
          mention: d.of(Object.keys(PEOPLE) as Person[]),
          ...(formatting === 'looks' && d.is(0.3) && { isOnNewLine: true }),
        }
      : { write: formatting === 'lists' ? 'end\nso' : 'end\n' }
  if (field === 'comment' && d.is(0.03)) return { emoji: FREQUENT[0]! }
  // names end there
  if (!ONE_LINE.has(field) && d.is(0.03)) return { leave: true }
  // formatted letters lie elsewhere
  if (!ONE_LINE.has(field) && formatting === 'plain' && d.is(0.1)) {
    if (d.is(0.5)) return { click: pointOf(d), times: d.int(1, 3) }
    const way: [Point, Point] = [pointOf(d), pointOf(d)]
    return d.is(0.5) ? { drag: way } : { move: way }
  }
  return { press: d.of(FORMATTING[formatting]) }
}

interface Formatted {
  field: FieldKind
  formatting: keyof typeof FORMATTING
}

/** What people write into is as good as a plain field of the browser: each key does what it does there. */
export const written: Law<Case> = {
  atOnce: 6,
  caseOf(d) {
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
      steps: Array.from({ length: d.int(3, 18) }, () => stepOf(d, { field, formatting })),
      isUndone: d.is(0.2),
      exit: d.of(['Tab', 'Escape', isLine ? 'Enter' : 'Control+Enter']),
    }
  },
  async play(each) {
    const player = resting.pop() ?? (await openPlayer())
    try {
      await compare(player, each)
    } finally {
      resting.push(player)
    }
  },
  async end() {
    for (const { browser } of opened.splice(0)) await browser.close()
    resting.length = 0
  },
}

const sorted = (text = '') => [...text].sort().join('')

async function compare(player: Player, each: Case) {
  const { field, steps } = each
  const wanted = await outcomeOf(player, ONE_LINE.has(field) ? 'line' : 'lines', each)
  const seen = await outcomeOf(player, field, each)
  const textBefore = ({ states }: typeof seen, at: number) => (at ? states[at - 1]?.[0] : textOf(each))
  const isAsBefore = (field: typeof seen, at: number) => field.states[at]?.[0] === textBefore(field, at)
  const isWhole = (field: typeof seen, at: number) =>
    sorted(field.states[at]?.[0]) === sorted(textBefore(field, at))
  for (const [at, step] of steps.entries()) {
    // a browser's own field doesn't always take a paste back whole, and goes on with what is left of it
    if ('paste' in step && step.isTakenBack && isAsBefore(seen, at) && !isAsBefore(wanted, at)) return
    // and loses a line break where a whole line is dragged into an empty last one
    if ('move' in step && isWhole(seen, at) && !isWhole(wanted, at)) return
    const [mine, theirs] = [seen, wanted].map(({ states }) => JSON.stringify(states[at]?.slice(0, 3)))
    if (mine === theirs) continue
    const what = 'press' in step ? step.press : Object.keys(step)[0]
    throw new Fault(`${field}, ${what} differ {${mine}, not ${theirs} ${seen.states[at]?.[3]}`)
  }
  if (seen.copied !== asNames(wanted.copied))
    throw new Fault(`${field}, copied differ {${JSON.stringify([seen.copied, wanted.copied])}`)
  const last = wanted.states.at(-1)?.[0] ?? textOf(each)
  // what was taken back by itself would come again, too
  if (!steps.some((step) => 'paste' in step && step.isTakenBack))
    // a browser's own field doesn't always bring all back, either
    for (const [way, whole] of [
      ['undone', textOf(each)],
      ['redone', last],
    ] as const)
      if (seen[way] !== wanted[way] && seen[way] !== whole)
        throw new Fault(`${field}, all ${way} ends elsewhere {${JSON.stringify([seen[way], wanted[way]])}`)
  const wrote = seen.redone ?? last
  if (field === 'comment') await send(player, each, wrote)
  else {
    const left = steps.findLastIndex((step) => 'leave' in step)
    await leave(player, each, { before: wanted.states[left]?.[0] ?? textOf(each), last: wrote })
  }
}

async function send({ page, hands }: Player, { steps }: Case, wrote: string) {
  // people who fit may be listed at the caret
  for (const key of ['Control+End', ' ', 'Enter']) hands.press(key)
  await hands.rest()
  const sent = await page.evaluate(() => (window as unknown as Window).written.sent())
  const hasList = steps.some((step) => 'press' in step && LISTS.includes(step.press))
  // a list has its own room around it, without blank lines
  const linesOf = (text = '') => (hasList ? text.replace(/\s*\n\s*/g, '\n') : text).trim()
  const text = linesOf(asLetters(wrote))
  if (linesOf(sent?.lines) !== text || linesOf(sent?.again) !== text)
    throw new Fault(`comment, sent differ {${JSON.stringify([sent, text])}`)
  if (String(sent?.calledAgain) !== String(sent?.called))
    throw new Fault(`comment, names differ {${JSON.stringify(sent)}`)
}

async function leave({ page, hands }: Player, each: Case, wanted: { before: string; last: string }) {
  const { field, exit } = each
  hands.press(exit)
  await hands.rest()
  const given = await page.evaluate(() => (window as unknown as Window).written.given())
  const isName = ONE_LINE.has(field) && field !== 'typed'
  const isTakenBack = exit === 'Escape' && field !== 'typed'
  const kept = isTakenBack ? wanted.before : isName ? wanted.last.trim() || textOf(each) : wanted.last
  if ((given ?? textOf(each)).trim() !== kept.trim())
    throw new Fault(`${field}, ${exit} gives something else {${JSON.stringify([given, kept])}`)
}
