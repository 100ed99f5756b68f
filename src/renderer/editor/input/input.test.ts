/*
 * Checks the parts of canvas input that need neither a page nor a real engine. The click counter,
 * wheel normalizer, pinch and context restorer keep state between calls, so the order of calls
 * within a test matters, and a new object is made where the history must be empty. Times are
 * passed as arguments or come from a fake clock, so no test waits.
 */
import { expect, test, vi } from 'vitest'
import { type Engine, WHEEL_MOUSE, WHEEL_TRACKPAD } from '../../../../engine/index.ts'
import { ClickCounter } from './canvas-controller.ts'
import { CONTEXT_NOT_RESTORED, CONTEXT_REPEATEDLY_LOST, ContextRestorer } from './context-restorer.ts'
import { cssCursorFor } from './cursors.ts'
import { pinchToWheelDelta, TouchPinch, ZOOM_PER_PINCH_UNIT } from './pinch.ts'
import { DEFAULT_CANVAS_SHORTCUTS, runCanvasShortcut } from './shortcuts.ts'
import { WheelNormalizer } from './wheel.ts'

test('counts clicks by their time, position and button', () => {
  // Each row is a second press after one at (0, 0) at time 0 with button 0. The mouse press at (3,
  // 3) is 4.24 px away and still counts while (4, 0) doesn't, so each axis is compared on its own.
  // Touch allows 9 px, and 500 ms is already too late.
  const cases: [x: number, y: number, t: number, button: number, touch: boolean, count: number][] = [
    [3, 3, 499, 0, false, 2],
    [4, 0, 100, 0, false, 1],
    [0, 0, 500, 0, false, 1],
    [0, 0, 100, 2, false, 1],
    [9, 9, 100, 0, true, 2],
    [10, 0, 100, 0, true, 1],
  ]
  for (const [x, y, t, button, touch, count] of cases) {
    const clicks = new ClickCounter()
    clicks.countPress(0, 0, 0, 0, 0, touch)
    expect(clicks.countPress(t, x, y, button, 0, touch), `${x} ${y} ${t} ${button}`).toBe(count)
  }
  // A count of 3 given as the fifth argument is returned even for a first press.
  expect(new ClickCounter().countPress(0, 0, 0, 0, 3, false)).toBe(3)
  const dragged = new ClickCounter()
  dragged.countPress(0, 0, 0, 0, 0, false)
  // Moving 80 px away ends the series, although the next press is back at the same place within
  // 100 ms.
  dragged.move(80, 0, false)
  expect(dragged.countPress(100, 0, 0, 0, 0, false)).toBe(1)
})

test('scrolls further with each quick step of a mouse wheel on Windows, up to a limit', () => {
  const run = (deltas: [dy: number, time: number][], ctrl = false) => {
    const wheel = new WheelNormalizer({ mac: false, windows: true })
    return deltas.map(([dy, time]) => wheel.normalize({ dx: 0, dy, shift: false, ctrl, time }).dy)
  }
  // Steps 40 ms apart grow by a factor of 2.5: 8, 20, 50, then 120 instead of 125 because of the
  // limit. With Ctrl, the limit is 40.
  expect(
    run([
      [120, 0],
      [120, 40],
      [120, 80],
      [120, 120],
    ]),
  ).toEqual([8, 20, 50, 120])
  expect(
    run(
      [
        [120, 0],
        [120, 40],
        [120, 80],
      ],
      true,
    ),
  ).toEqual([8, 20, 40])
  // A gap of 50 ms starts again at 8, and so does a change of direction, even after 10 ms. A delta
  // of 98 passes unchanged.
  expect(
    run([
      [120, 0],
      [120, 50],
      [-120, 60],
      [98, 70],
    ]),
  ).toEqual([8, 8, -8, 98])
  const linux = new WheelNormalizer({ mac: false, windows: false })
  expect(linux.normalize({ dx: 0, dy: 53, shift: true, ctrl: false, time: 0 })).toEqual({
    dx: 53,
    dy: 0,
    source: WHEEL_TRACKPAD,
  })
  expect(linux.normalize({ dx: 0, dy: 1.5, shift: false, ctrl: false, time: 0 }).source).toBe(WHEEL_MOUSE)
})

test('follows two fingers in a pinch until all fingers are lifted', () => {
  const pinch = new TouchPinch()
  expect(pinch.addTouch(1, 0, 0)).toBe(false)
  expect(pinch.addTouch(2, 100, 0)).toBe(true)
  expect(pinch.moveTouch(2, 200, 20)).toMatchObject({ cx: 100, cy: 10, panX: 50, panY: 10 })
  // The pinch is measured between the two oldest touches, so a third finger changes neither ratio
  // nor pan.
  pinch.addTouch(3, 500, 500)
  expect(pinch.moveTouch(3, 900, 900)).toMatchObject({ ratio: 1, panX: 0, panY: 0 })
  pinch.removeTouch(3)
  expect(pinch.removeTouch(1)).toBe(true)
  // One finger is left of the pinch: it has no effect, but its removal still counts as part of the
  // pinch.
  expect(pinch.moveTouch(2, 0, 0)).toBeNull()
  expect(pinch.removeTouch(2)).toBe(true)
  expect(pinch.addTouch(1, 0, 0)).toBe(false)
  expect(pinchToWheelDelta(2)).toBeCloseTo(-50)
  expect(Math.exp(-pinchToWheelDelta(0.5) * ZOOM_PER_PINCH_UNIT)).toBeCloseTo(0.5)
  expect(pinchToWheelDelta(Number.POSITIVE_INFINITY)).toBe(0)
})

test('gives each canvas shortcut its own key, and runs the right one', () => {
  const keys = DEFAULT_CANVAS_SHORTCUTS.map(({ code, primary, shift, alt }) =>
    [code, !!primary, !!shift, !!alt].join(),
  )
  // The list has 53 entries, so a smaller set means that two share a key, and the later one could
  // never run. Adding a shortcut changes this number.
  expect(new Set(keys).size).toBe(53)
  const calls: string[] = []
  const engine = {
    setTool: (name: string) => calls.push(name),
    command: (name: string) => calls.push(name),
  } as unknown as Engine
  const press = (code: string, primary = false, shiftKey = false, altKey = false) =>
    runCanvasShortcut(
      DEFAULT_CANVAS_SHORTCUTS,
      { code, shiftKey, altKey, ctrlKey: false, metaKey: false },
      primary,
      engine,
    )
  expect([press('KeyV'), press('KeyV', false, true), press('KeyV', false, false, true)]).toEqual([
    true,
    true,
    true,
  ])
  expect(calls).toEqual(['MOVE', 'FLIP_VERTICAL', 'ALIGN_VERTICAL_CENTER'])
  expect(press('KeyV', true)).toBe(false)
})

test('rotates cursors with their handles, and adds a browser cursor as a fallback', () => {
  const cases: [kind: string, angle: number, fallback: string, turned: boolean][] = [
    ['RESIZE', -30, 'nesw-resize', true],
    ['RESIZE', 180, 'ew-resize', false],
    ['RESIZE', 45, 'nwse-resize', true],
    ['RESIZE', 90, 'ns-resize', true],
    ['ROTATE', 315, 'alias', false],
    ['SPACING', 0, 'col-resize', false],
    ['SPACING', 90, 'row-resize', true],
  ]
  for (const [kind, angle, fallback, turned] of cases) {
    const cursor = cssCursorFor(kind, angle)
    expect(cursor.endsWith(`, ${fallback}`), `${kind} ${angle}`).toBe(true)
    expect(cursor.includes('rotate('), `${kind} ${angle}`).toBe(turned)
  }
  expect(cssCursorFor('IBEAM', 0)).toBe('text')
  // Plain objects inherit a property called `constructor`, which must not be taken for a kind of
  // cursor.
  expect(cssCursorFor('constructor', 0)).toBe('default')
})

test('tries to restore a lost context three times, and gives up at once if it is lost repeatedly', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let now = 0
  let due: { at: number; run(): void } | null = null
  const clock = {
    now: () => now,
    setTimeout: (run: () => void, ms: number) => {
      due = { at: now + ms, run }
      return 1
    },
    clearTimeout: () => {
      due = null
    },
  }
  // Runs what falls due within `ms`, including timers set by those runs. `now` ends 1 ms after the
  // last run, not at `end`: pass(11_999) leaves it at 9001, so the next 3000 ms reach the timer
  // due at 12,000.
  const pass = (ms: number) => {
    for (const end = now + ms; due && due.at <= end; ) {
      now = due.at
      const { run } = due
      // Emptied before the run, which may set the next timer in the same slot.
      due = null
      run()
    }
    now += 1
  }
  const context = { lost: true, restores: 0 }
  const start = () => {
    const fatal: string[] = []
    const handle = { isLost: () => context.lost, restore: () => void context.restores++ }
    return { fatal, restorer: new ContextRestorer(handle, (message) => fatal.push(message), clock) }
  }
  const first = start()
  first.restorer.onContextLost()
  pass(11_999)
  expect([context.restores, first.fatal.length]).toEqual([3, 0])
  pass(3000)
  expect(first.fatal).toEqual([CONTEXT_NOT_RESTORED])

  const second = start()
  // Each round needs one forced restore and stays well within the time that would reset the count,
  // so the fourth loss is fatal without any wait.
  for (let i = 0; i < 3; i++) {
    second.restorer.onContextLost()
    pass(3000)
    second.restorer.onContextRestored()
  }
  second.restorer.onContextLost()
  expect(second.fatal).toEqual([CONTEXT_REPEATEDLY_LOST])
})
