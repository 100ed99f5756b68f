/*
 * Feeds one random sequence of letters and keys to the engine's text editing and to a textarea in
 * Chromium, and compares both after each step, so a fault names the first step where they part.
 * The browser and its page live in module variables and are reused from case to case.
 * `openTextArea` therefore resets the field each time, and `end` has to come after the last case.
 */
import { type Browser, chromium, type Page } from 'playwright-core'
import { findBrowser } from '../setup.mjs'
import { Fault, type PropertyTest } from './law.ts'
import { activeTextEdit, charactersOf, openTextForEditing, pressKeys } from './typing.ts'

type Step = { write: string } | { press: string }

interface Case {
  words: string[]
  steps: Step[]
}

const LETTERS = [
  'Hello',
  'a',
  ' ',
  'x, y',
  'e\u0301te\u0301',
  '日本',
  'か\u3099',
  '한국',
  'ที่นี้',
  'हिन्दी',
  'বাংলা',
]
const WORDS = [...LETTERS, '葛\u{e0100}', '👩‍👩‍👧', '👍🏽', '🇩🇪', '❤️', '1️⃣']
const MOVES = ['ArrowLeft', 'ArrowRight', 'Home', 'End', 'Control+Home', 'Control+End']
const KEYS = [
  ...MOVES,
  ...MOVES.map((key) => `Shift+${key}`),
  ...['Backspace', 'Backspace', 'Delete', 'Delete', 'Enter', 'Control+a'],
]

let browser: Browser | null = null
let page: Page | null = null

async function openTextArea(text: string): Promise<Page> {
  browser ??= await chromium.launch({ executablePath: findBrowser() ?? undefined })
  if (!page) {
    page = await browser.newPage()
    // Without wrapping, Home and End reach the ends of the whole paragraph. The width of 5000 for
    // the engine's text likewise leaves room for long lines.
    await page.setContent('<textarea spellcheck="false" style="white-space: pre; width: 900px"></textarea>')
  }
  // The reused field still holds the previous case's text. The caret goes to 0, where
  // `openTextForEditing` puts the engine's.
  await page.evaluate((value) => {
    const field = document.querySelector('textarea')!
    field.value = value
    field.focus()
    field.setSelectionRange(0, 0)
  }, text)
  return page
}

/**
 * Types the same keys into a text on the canvas and into a browser's text field. Text and selection must stay equal.
 * Moving by whole words is left out, because operating systems differ.
 */
export const textField: PropertyTest<Case> = {
  generateCase: (d) => ({
    words: Array.from({ length: d.int(0, 6) }, () => d.of([...WORDS, '\n'])),
    steps: Array.from({ length: d.int(3, 18) }, () =>
      d.is(0.3) ? { write: d.of(WORDS) } : { press: d.of(KEYS) },
    ),
  }),
  async checkCase({ words, steps }) {
    const text = words.join('')
    const field = await openTextArea(text)
    const engine = openTextForEditing(text, 5000)
    for (const step of steps) {
      if ('press' in step) {
        pressKeys(engine, step.press)
        await field.keyboard.press(step.press)
      } else
        for (const letter of charactersOf(step.write)) {
          engine.textInput(letter)
          await field.keyboard.insertText(letter)
        }
      const { text: own, from, to } = activeTextEdit(engine)
      const wanted = await field.evaluate(() => {
        const { value, selectionStart, selectionEnd } = document.querySelector('textarea')!
        return [value, selectionStart, selectionEnd]
      })
      // Both sides count offsets in UTF-16 units, so they can be compared directly: a thumb with a
      // skin tone takes up 4.
      const seen = [own, from, to]
      if (JSON.stringify(seen) !== JSON.stringify(wanted))
        throw new Fault(
          `${'press' in step ? step.press : 'Letters'} differ ${JSON.stringify({ seen, wanted })}`,
        )
    }
  },
  async end() {
    await browser?.close()
    // If `page` were kept, the next `openTextArea` would use a page of the closed browser.
    browser = page = null
  },
}
