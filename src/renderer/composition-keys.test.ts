/*
 * Checks which key presses still reach a page's listener once the input method's keys are
 * suppressed.
 */
import { expect, test } from 'vitest'
import { suppressImeKeyEvents } from './composition-keys.ts'

test.each([
  [{ key: 'Enter', isComposing: true }, false],
  [{ key: 'Enter', keyCode: 229 }, false],
  [{ key: 'Escape', isComposing: true }, false],
  [{ key: 'Enter' }, true],
  [{ key: 'a', isComposing: true }, true],
])('a field receives %j: %s', (press, isHeard) => {
  const page = new EventTarget()
  suppressImeKeyEvents(page)
  let heard = false
  page.addEventListener('keydown', () => {
    heard = true
  })
  // A plain `Event` lacks key fields, so they are assigned. Dispatch is synchronous, so `heard` is
  // final afterwards.
  page.dispatchEvent(Object.assign(new Event('keydown'), press))
  expect(heard).toBe(isHeard)
})
