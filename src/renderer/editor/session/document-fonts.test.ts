/*
 * Checks which fonts are loaded at once, which later, and in what order. Plans are compared by
 * family name, and requests go to a callback that records them under fake timers, so nothing is
 * really loaded.
 */
import { expect, test, vi } from 'vitest'
import { planFontLoading, requestFonts } from './document-fonts.ts'

const font = (family: string, style = 'Regular') => ({ family, style })
const names = (list: { family: string }[]) => list.map((each) => each.family).join(' ')
const facts = {
  fonts: [font('A'), font('B'), font('Loose')],
  fontsByPage: new Map([
    ['1', [font('A'), font('B')]],
    ['2', [font('B'), font('C')]],
    ['3', [font('D')]],
  ]),
  needsFallbackFont: false,
}

// Page 9 doesn't exist, so it gives the same plan as null: the first page's fonts come first. B is
// on pages 1 and 2 but is listed once.
test.each([
  ['2', 'B C Loose', 'A D'],
  ['9', 'A B Loose', 'C D'],
  [null, 'A B Loose', 'C D'],
])('page %s shows %s first', (page, first, later) => {
  const plan = planFontLoading(facts, page)
  expect([names(plan.first), names(plan.later)]).toEqual([first, later])
})

test('loads the fallback family last and only once', () => {
  const needed = { ...facts, fontsByPage: new Map(), needsFallbackFont: true }
  expect(names(planFontLoading(needed, null).first)).toBe('A B Loose Noto Sans')
  const used = { ...needed, fonts: [font('Noto Sans')] }
  expect(names(planFontLoading(used, null).first)).toBe('Noto Sans')
})

test('loads other pages’ fonts one family at a time, and none after the editor is closed', () => {
  vi.useFakeTimers()
  const asked: string[] = []
  const cancel = requestFonts(
    { first: [font('X')], later: [font('A'), font('A', 'Bold'), font('B'), font('C')] },
    { prefetch: true, request: (each) => asked.push(each.family) },
  )
  expect(asked.join('')).toBe('X')
  // Covers the 2000 ms delay and one idle callback, which requests both styles of A together.
  vi.advanceTimersByTime(2300)
  expect(asked.join('')).toBe('XAA')
  vi.advanceTimersByTime(250)
  cancel()
  vi.advanceTimersByTime(9000)
  expect(asked.join('')).toBe('XAAB')
  vi.useRealTimers()
})
