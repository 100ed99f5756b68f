import { build, type Plugin } from 'esbuild'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import { findBrowser, root } from '../setup.mjs'
import { Fault, type Law } from './law.ts'
import { lettersOf } from './typing.ts'
import type { FieldKind, WrittenPage } from './written-page.tsx'

type Step =
  { write: string } | { press: string } | { mention: string } | { paste: string; isTakenBack?: boolean }

interface Case {
  field: FieldKind
  words: string[]
  steps: Step[]
  /** In the end all of it is undone, and done again. */
  isUndone: boolean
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
]
const LOOKS = ['Control+b', 'Control+i', 'Control+Shift+x']
const LISTS = ['Control+Shift+Digit7', 'Control+Shift+Digit8']
/** Stands for somebody's name, as one letter of the plain field. */
const NAME = '\ue000'
const NAMES = /@(Ann Lee|Bo|Çağla)/g
const ONE_LINE = new Set<FieldKind>(['layer', 'file', 'property', 'typed'])

type Window = typeof globalThis & { written: WrittenPage }
let opened: Promise<{ browser: Browser; page: Page }[]> | null = null

/** The fields' neighbours run programs of their own: here nobody starts them. */
const withoutPrograms: Plugin = {
  name: 'without-programs',
  setup: ({ onLoad }) =>
    onLoad({ filter: /\.js$/ }, ({ suffix }) =>
      suffix === '?raw' ? { contents: '', loader: 'text' } : null,
    ),
}

/** Two browsers, for a clipboard each. */
async function openPages() {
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
  return Promise.all(
    [0, 1].map(async () => {
      const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
      const context = await browser.newContext({ permissions: ['clipboard-read', 'clipboard-write'] })
      const page = await context.newPage()
      const body = '<!doctype html><meta charset="utf-8"><div id="root" style="width: 900px"></div>'
      await page.route('**', (route) => route.fulfill({ contentType: 'text/html', body }))
      await page.goto('http://localhost/')
      await page.addStyleTag({ content: style })
      await page.addStyleTag({
        content:
          '.comment-field, textarea { font: 14px/20px sans-serif !important; width: 800px !important; height: 300px !important; max-height: none !important; box-sizing: content-box; padding: 0 !important }',
      })
      await page.addScriptTag({ content: script })
      return { browser, page }
    }),
  )
}

/** Presses keys without waiting for each. */
class Hands {
  #sent: Promise<void>[] = []
  constructor(private readonly page: Page) {}

  press(keys: string) {
    const { keyboard } = this.page
    const held = keys.split('+')
    const key = held.pop()!
    for (const each of [...held, key]) this.#sent.push(keyboard.down(each))
    for (const each of [key, ...held.reverse()]) this.#sent.push(keyboard.up(each))
  }
  async write(text: string) {
    for (const letter of lettersOf(text)) {
      if (/^[\x20-\x7e]$/.test(letter)) this.press(letter)
      else {
        await this.rest()
        await this.page.keyboard.insertText(letter)
      }
    }
  }
  async rest() {
    await Promise.all(this.#sent)
    this.#sent = []
  }
}

async function statesOf(page: Page, kind: FieldKind, { words, steps, field }: Case, isOwn: boolean) {
  const text = words.join('').trim()
  await page.evaluate(([kind, text]) => (window as unknown as Window).written.open(kind, text), [
    kind,
    text,
  ] as const)
  await page.evaluate(() => navigator.clipboard.writeText('before'))
  const hands = new Hands(page)
  const newLine = isOwn && field === 'comment' ? 'Shift+Enter' : 'Enter'
  for (const step of steps) {
    if ('write' in step)
      for (const [nth, line] of step.write.split('\n').entries()) {
        if (nth > 0) hands.press(newLine)
        await hands.write(line)
      }
    else if ('paste' in step) {
      await hands.rest()
      await page.evaluate((text) => navigator.clipboard.writeText(text), step.paste)
      hands.press('Control+v')
      if (step.isTakenBack) hands.press('Control+z')
    } else if ('mention' in step) {
      await hands.write(` @${step.mention}`)
      if (isOwn) {
        await hands.rest()
        hands.press('Tab')
      } else {
        for (const _ of `@${step.mention}`) hands.press('Shift+ArrowLeft')
        await hands.rest()
        await page.keyboard.insertText(`${NAME} `)
      }
    } else if (step.press === 'Enter') hands.press(newLine)
    else if (isOwn || !isLook(step.press)) hands.press(step.press)
    hands.press('F9')
  }
  await hands.rest()
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  const states = await page.evaluate(() => (window as unknown as Window).written.states())
  return { states: states as [string, number, number, string][], copied }
}

const MOST_UNDONE = 60

const isLook = (keys: string) => [...LOOKS, ...LISTS].includes(keys)

const FORMATTING = {
  plain: KEYS,
  /** Each name is one letter there, so lines are of another width. */
  looks: [...KEYS.filter((key) => !/Arrow(Up|Down)$/.test(key)), ...LOOKS, ...LOOKS],
  /** An empty item ends its list, and so does a step back at its start. */
  lists: [...KEYS.filter((key) => !/Shift|Arrow(Up|Down)$|Enter|Backspace/.test(key)), ...LISTS, ...LISTS],
}

function stepOf(d: Dice, keys: readonly string[], isRich: boolean): Step {
  if (d.is(0.35)) return { write: d.of(WORDS) }
  if (d.is(0.1)) return { paste: d.of(PASTED), ...(d.is(0.3) && { isTakenBack: true }) }
  if (isRich && d.is(0.2)) return d.is(0.5) ? { mention: d.of(['an', 'B', 'çağ']) } : { write: 'end\n' }
  return { press: d.of(keys) }
}

/** What people write into is as good as a plain field of the browser: each key does what it does there. */
export const written: Law<Case> = {
  caseOf(d) {
    const field = d.is(0.6)
      ? 'comment'
      : d.of<FieldKind>(['layer', 'file', 'property', 'typed', 'note', 'caption'])
    const formatting = field === 'comment' ? d.of(['plain', 'looks', 'lists'] as const) : 'plain'
    const keys = FORMATTING[formatting].filter((key) => !ONE_LINE.has(field) || !key.endsWith('Enter'))
    return {
      field,
      words: Array.from({ length: d.int(0, 6) }, () => d.of(ONE_LINE.has(field) ? WORDS : [...WORDS, '\n'])),
      steps: Array.from({ length: d.int(3, 18) }, () => stepOf(d, keys, formatting !== 'plain')),
      isUndone: d.is(0.2),
    }
  },
  async play(each) {
    const { field, steps } = each
    const [own, plain] = (await (opened ??= openPages())).map(({ page }) => page) as [Page, Page]
    const [seen, wanted] = await Promise.all([
      statesOf(own, field, each, true),
      statesOf(plain, ONE_LINE.has(field) ? 'line' : 'lines', each, false),
    ])
    steps.forEach((step, at) => {
      const [mine, theirs] = [seen, wanted].map(({ states }) => JSON.stringify(states[at]?.slice(0, 3)))
      if (mine === theirs) return
      const what = 'press' in step ? step.press : Object.keys(step)[0]
      throw new Fault(`${field}, ${what} differ {${mine}, not ${theirs} ${seen.states[at]?.[3]}`)
    })
    if (seen.copied.replace(NAMES, NAME) !== wanted.copied)
      throw new Fault(`${field}, copied differ {${JSON.stringify([seen.copied, wanted.copied])}`)
    // what was taken back by itself would come again, too
    if (each.isUndone && !steps.some((step) => 'paste' in step && step.isTakenBack))
      for (const [key, whole] of [
        ['Control+z', each.words.join('').trim()],
        ['Control+Shift+z', wanted.states.at(-1)?.[0]],
      ] as const) {
        // a browser's own field doesn't always bring all back, either
        const [text, end] = await Promise.all(
          [own, plain].map(async (page) => {
            const hands = new Hands(page)
            for (let i = 0; i < MOST_UNDONE; i++) hands.press(key)
            await hands.rest()
            return page.evaluate(() => (window as unknown as Window).written.read()[0])
          }),
        )
        if (text !== end && text !== whole)
          throw new Fault(`${field}, all of ${key} ends elsewhere {${JSON.stringify([text, end])}`)
      }
    if (field !== 'comment') return
    // people who fit may be listed at the caret
    for (const key of ['Control+End', 'Space', 'Enter']) await own.keyboard.press(key)
    const sent = await own.evaluate(() => (window as unknown as Window).written.sent())
    const wrote = wanted.states.at(-1)?.[0] ?? each.words.join('')
    const hasList = steps.some((step) => 'press' in step && LISTS.includes(step.press))
    // a list has its own room around it, without blank lines
    const linesOf = (text = '') => (hasList ? text.replace(/\s*\n\s*/g, '\n') : text).trim()
    const text = linesOf(wrote)
    if (linesOf(sent?.lines) !== text || linesOf(sent?.again) !== text)
      throw new Fault(`${field}, sent differ {${JSON.stringify([sent, text])}`)
  },
  async end() {
    for (const { browser } of (await opened) ?? []) await browser.close()
    opened = null
  },
}
