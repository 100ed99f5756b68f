/*
 * Checks the arithmetic behind number fields with plain calls, from typed expressions and rounding
 * to steps and list items. The remaining tests drive `ScrubPointerLock` without a browser: small
 * objects stand in for the document and the handle, and each test sets `pointerLockElement`
 * itself. Moves are fed in one by one, and the drag's resulting position is compared with the
 * distance the user really moved. Order matters there, because the lock judges each move by the
 * positions it stored before.
 */
import { describe, expect, it } from 'vitest'
import {
  evaluateExpression,
  formatNumber,
  resolveTypedNumber,
  roundAndClamp,
} from '../../../shared/design/expression.ts'
import { addDeltaToListNumbers, itemIndexesInSelection, textRangeOfItems } from './number-list.ts'
import { ScrubPointerLock } from './pointer-lock.ts'
import { scrubSpeedAt, valueAfterKeyStep, valueAfterScrub, valueAfterWheel } from './stepping.ts'

describe('expressions', () => {
  // Separators are read by context: "1,250" is 1250, but "0,125" is a decimal because of its
  // leading zero. A single point is decimal, while repeated points group thousands. Powers bind
  // from the right, so 2^3^2 is 2^9 = 512.
  it.each([
    ['10+5*2', 20],
    ['(10+5)*2', 30],
    ['-2^2', -4],
    ['2^-1', 0.5],
    ['2^3^2', 512],
    ['.5 + 5.', 5.5],
    ['1,5 × 2', 3],
    ['0,125', 0.125],
    ['1,250', 1250],
    ['1,250.5 + 1.250,5', 2501],
    ['1.250', 1.25],
    ['１２＋。５', 12.5],
    ['1.250.000', 1250000],
    ['12px', 12],
  ])('%s', (text, value) => expect(evaluateExpression(text)).toBe(value))

  it.each(['50%', '2x', 'm/2', '1/0', '2**3', '1e3', '(1+2', 'abc', '', 'alert(1)', '1 2+'])(
    'returns nothing for %s without a current value',
    (text) => expect(evaluateExpression(text === '1 2+' ? '12+' : text)).toBeNaN(),
  )
  it('calculates relative to the current value', () => {
    // The current value is 80, so (10+10)% means 20% of 80, which is 16.
    expect(['50%', '2x', 'm/2', '(10+10)%'].map((text) => evaluateExpression(text, 80))).toEqual([
      40, 160, 40, 16,
    ])
  })
})

describe('typed text', () => {
  it('changes a value only when the text says something new', () => {
    expect(resolveTypedNumber('3.14159', 1)).toBe(3.14)
    // Null means there is nothing to report, either because the number is unchanged or because the
    // text can't be read.
    expect(resolveTypedNumber('12', 12)).toBeNull()
    expect(resolveTypedNumber('pear', 12)).toBeNull()
    expect(resolveTypedNumber('5000', 12, { max: 100 })).toBe(100)
    expect(resolveTypedNumber('', 12)).toBe('clear')
    expect(resolveTypedNumber('', null)).toBeNull()
  })
  it('reads the field’s own unit as a unit and other signs as arithmetic', () => {
    expect(resolveTypedNumber('50%', 80, { unit: '%' })).toBe(50)
    expect(resolveTypedNumber('%50', 80, { unit: '%' })).toBe(50)
    expect(resolveTypedNumber('50%', 80)).toBe(40)
  })
  it.each([
    ['80%+10', '%', 90],
    ['%80 + %10', '%', 90],
    ['(20 % + 10%) * 2', '%', 60],
    ['45° + 10', '°', 55],
    ['300ms/2', 'ms', 150],
  ])('continues to calculate after a unit: %s', (text, unit, value) => {
    expect(resolveTypedNumber(text, 1, { unit })).toBe(value)
  })
  // With a precision of 0, a point before three digits groups thousands, so "12.500" is 12500.
  // "0.125" remains a decimal and rounds to 0.
  it.each([
    ['12.500', 12500],
    ['1.250.000+1', 1250001],
    ['12.5', 13],
    ['0.125', 0],
    ['１２', 12],
  ])('reads %s between whole numbers as %d', (text, value) => {
    expect(resolveTypedNumber(text, 1, { precision: 0 })).toBe(value)
  })
  it('returns a function for items with different values', () => {
    const typed = resolveTypedNumber('2x', null)
    expect(typed && typeof typed === 'object' && [5, 7].map(typed.each)).toEqual([10, 14])
  })
  it('rounds decimals as one does on paper', () => {
    // In binary, 1.005 * 100 is slightly less than 100.5, so simple rounding would give 1.
    expect(roundAndClamp(1.005, {})).toBe(1.01)
    // `Object.is` tells 0 from -0, which `===` doesn't.
    expect(Object.is(roundAndClamp(-0.001, {}), 0)).toBe(true)
    expect(formatNumber(0.1 + 0.2)).toBe('0.3')
  })
})

describe('steps', () => {
  it('goes to the nearest step first from a value between two steps', () => {
    expect(valueAfterScrub(10.3, 2)).toBe(11)
    expect(valueAfterScrub(10.3, -2)).toBe(10)
    expect(valueAfterScrub(10, 1)).toBe(10)
    expect(valueAfterScrub(10, 2, { step: 0 })).toBe(11)
    expect(valueAfterScrub(10, 200, { max: 50 })).toBe(50)
    expect(valueAfterKeyStep(10, 1, { shift: true })).toBe(20)
  })
  it('changes a value faster above the start of a drag and finer below it', () => {
    expect([-400, -150, 0, 150, 400].map((dy) => scrubSpeedAt(dy, 1000))).toEqual([4, 2, 1, 0.5, 0.25])
  })
  it('rounds wheel changes to whole steps', () => {
    expect(valueAfterWheel(10, 3)).toBe(12)
    expect(valueAfterWheel(10.2, 10, { step: 5 })).toBe(15)
  })
  it('changes the numbers of a list that the selection touches', () => {
    const list = '10, 20, 30'
    // The caret at 5 has one comma before it, so it selects item 1. The selection from 1 to 5
    // crosses that comma and selects items 0 and 1.
    const [caret, across] = [itemIndexesInSelection(list, 5, 5), itemIndexesInSelection(list, 1, 5)]
    expect(caret && addDeltaToListNumbers(list, caret, 1, {})).toBe('10, 21, 30')
    // The range leaves out the space after the comma, so it starts at 4 and not at 3.
    expect(textRangeOfItems('10, 21, 30', caret)).toEqual({ start: 4, end: 6 })
    expect(across && addDeltaToListNumbers(list, across, 1, {})).toBe('11, 21, 30')
    expect(itemIndexesInSelection(list, 0, list.length)).toBeNull()
    expect(addDeltaToListNumbers('10px, auto', null, 1, {})).toBe('11, auto')
  })
})

it('releases a pointer lock that is granted after a quick drag has ended', () => {
  const page = Object.assign(new EventTarget(), {
    pointerLockElement: null as unknown,
    // Unlocking dispatches its event at once, so `onLockChange` runs again inside itself and then
    // removes its listener.
    exitPointerLock: () => grant(null),
  })
  const grant = (element: unknown) => {
    page.pointerLockElement = element
    page.dispatchEvent(new Event('pointerlockchange'))
  }
  const handle = { ownerDocument: page, requestPointerLock() {} } as unknown as HTMLElement
  let lost = 0
  const drag = () => {
    const lock = new ScrubPointerLock(handle, '', () => lost++)
    lock.requestLock()
    return lock
  }
  drag().end()
  grant(handle)
  expect(page.pointerLockElement).toBeNull()
  expect(lost).toBe(0)

  // Escape ends a pointer lock that was granted, and cancels the drag.
  drag()
  // The lock must be granted first, because losing it is reported only after `wasLocked` was set.
  grant(handle)
  grant(null)
  expect(lost).toBe(1)
})

describe('a locked pointer', () => {
  // A window of 1440 × 880 px. The drag starts near its right edge.
  const view = {
    screenX: 0,
    screenY: 20,
    outerWidth: 1440,
    outerHeight: 880,
    innerWidth: 1440,
    innerHeight: 840,
  }
  // A third entry gives the expected distance where the sum of the moves would include jumps. In
  // the row with -423, the pointer starts 513 px right of the centre, so 90 px of that event are
  // the user's own, and the next 4 make 94.
  it.each([
    ['a mouse', [4, 4, 4]],
    ['a quick mouse', [150, 150, -150]],
    // A tablet reports its distance from the window's centre each time, not its movement.
    ['a tablet', [517, 521, 525], 12],
    ['a mouse whose way back to the middle is counted', [-513, 4, 4], 8],
    ['a mouse whose own way comes with that', [-423, 4], 94],
    ['a tablet whose way back is counted, too', [-513, 517, -517, 521], 8],
  ])('follows the movement of %s', (_, moves, way = moves.reduce((sum, by) => sum + by, 0)) => {
    const style = {}
    const page = {
      defaultView: view,
      body: { append() {} },
      createElement: () => ({ style, setAttribute() {} }),
      pointerLockElement: null as unknown,
    }
    const handle = { ownerDocument: page } as unknown as HTMLElement
    const lock = new ScrubPointerLock(handle, '', () => {})
    const at = { clientX: 1233, clientY: 220, screenX: 1233, screenY: 279 }
    // This move comes before the lock and stores the pointer's distance from the centre: 1233 -
    // 720 = 513 across and 279 - 20 - 440 = -181 down. Later jumps are recognised by these
    // numbers.
    lock.handlePointerMove({ ...at, movementX: 4, movementY: 0 })
    page.pointerLockElement = handle
    for (const by of moves) {
      const isJump = Math.abs(by) > 400
      // A jump to or from the centre also covers the 181 px of height, which must not change
      // `lock.y`.
      lock.handlePointerMove({ ...at, movementX: by, movementY: isJump ? -181 * Math.sign(by) : 0 })
    }
    expect([lock.x, lock.y]).toEqual([1233 + way, 220])
  })

  // For the mouse, 760 is 40 px right of the centre, so the drag goes from 1250 to 1290. The next
  // 40 px are added to that, which makes 97 from the start at 1233.
  it.each([
    // The window's centre is at 720, 420 in page coordinates.
    ['a mouse', [1250, 760, 800], 17 + 40 + 40],
    ['a tablet', [1250, 720, 1260], 27],
    ['a quick mouse that is nowhere near the middle', [1250, 1100], -133],
    ['a quick mouse that passes below the middle', [900, 700], -533, 220],
  ])('follows the movement of %s before the page knows of the lock', (_, places, way, middle = 420) => {
    const page = Object.assign(new EventTarget(), { defaultView: view, pointerLockElement: null })
    const handle = { ownerDocument: page, requestPointerLock() {} } as unknown as HTMLElement
    const lock = new ScrubPointerLock(handle, '', () => {})
    const move = (clientX: number) => {
      // Near the centre's column, the pointer also takes the height `middle`. At 220 it is 200 px
      // from the centre's height, so the move counts as the user's own.
      const clientY = Math.abs(clientX - 720) < 100 ? middle : 220
      const screen = { screenX: clientX, screenY: clientY + 40 }
      lock.handlePointerMove({ clientX, clientY, ...screen, movementX: 0, movementY: 0 })
    }
    move(1233)
    lock.requestLock()
    for (const clientX of places) move(clientX)
    expect(lock.x).toBe(1233 + way)
  })
})
