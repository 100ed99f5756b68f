import type { CDPSession } from 'playwright-core'
import { charactersOf } from './typing.ts'

const MODIFIER_FLAGS: Record<string, number> = { Control: 2, Shift: 8 }
const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  F7: 118,
  F8: 119,
  F9: 120,
}

/** Whether a character can be typed with a single key. */
const isTypeable = (letter: string) => /^[\x20-\x7e]$/.test(letter)

/**
 * Returns the fields that the browser's protocol needs for a key. `keyName` is a character, "Digit7" or a name like
 * "ArrowLeft".
 */
function keyEventFields(keyName: string) {
  const letter = /^Digit\d$/.test(keyName) ? keyName.at(-1)! : keyName
  const upper = letter.toUpperCase()
  const isLetter = /^[A-Z]$/.test(upper)
  return {
    key: letter,
    code: isLetter ? `Key${upper}` : keyName,
    windowsVirtualKeyCode: KEY_CODES[keyName] ?? (/^[A-Z\d ]$/.test(upper) ? upper.charCodeAt(0) : 0),
    text: keyName === 'Enter' ? '\r' : isTypeable(letter) ? letter : '',
  }
}

export type Point = readonly [x: number, y: number]

/**
 * Sends keys and mouse events to a page, in order but without waiting for each. `waitUntilSent()` waits for all of
 * them.
 */
export class BrowserInput {
  #sent: Promise<unknown>[] = []
  constructor(private readonly session: CDPSession) {}

  /**
   * Presses a key with its modifiers, for example "Control+A". Sends no key-up event: text fields don't need it, and it
   * would double the time.
   */
  pressKeys(keys: string) {
    const held = keys.split('+')
    const { text, ...key } = keyEventFields(held.pop()!)
    const modifiers = held.reduce((sum, each) => sum + MODIFIER_FLAGS[each]!, 0)
    // With Control held, a key types no character.
    const writes = text && !held.includes('Control')
    this.#sent.push(
      this.session.send('Input.dispatchKeyEvent', {
        type: writes ? 'keyDown' : 'rawKeyDown',
        modifiers,
        ...key,
        ...(writes && { text }),
      }),
    )
  }
  typeText(text: string) {
    for (const letter of charactersOf(text))
      if (isTypeable(letter)) this.pressKeys(letter)
      else this.insertComposedText(letter)
  }
  /** Inserts text like an input method, which first shows a preview of the composed text. */
  insertComposedText(text: string) {
    const selection = { selectionStart: text.length, selectionEnd: text.length }
    this.#sent.push(this.session.send('Input.imeSetComposition', { text, ...selection }))
    this.#sent.push(this.session.send('Input.insertText', { text }))
  }
  click(at: Point, times = 1) {
    for (let clickCount = 1; clickCount <= times; clickCount++) {
      this.#sendMouseEvent('mousePressed', at, clickCount)
      this.#sendMouseEvent('mouseReleased', at, clickCount)
    }
  }
  drag(from: Point, to: Point) {
    this.#sendMouseEvent('mousePressed', from, 1)
    this.#sendMouseEvent('mouseMoved', to, 0)
    this.#sendMouseEvent('mouseReleased', to, 1)
  }
  async waitUntilSent() {
    await Promise.all(this.#sent)
    this.#sent = []
  }

  #sendMouseEvent(type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', [x, y]: Point, clickCount: number) {
    const button = { button: 'left', buttons: type === 'mouseReleased' ? 0 : 1 } as const
    this.#sent.push(this.session.send('Input.dispatchMouseEvent', { type, x, y, clickCount, ...button }))
  }
}
