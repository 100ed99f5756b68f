/*
 * Checks where floating boxes end up and how the toast queue orders, merges and times its
 * messages. The placement functions are pure, so those tests pass plain rectangles and compare
 * exact pixels. The toast functions share one module-level queue, so each toast test begins by
 * emptying it. Tests that depend on elapsed time use fake timers, which also control the
 * `Date.now()` that the queue reads.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { positionBeside, positionListOverField, positionMenu, type Rect } from './position.ts'
import {
  currentToast,
  dismissToast,
  getToastSnapshot,
  remainingToastTime,
  showToast,
  toastDuration,
  updateToast,
} from './toasts.ts'

const VIEW = { width: 800, height: 600 }
const rect = (left: number, top: number, width: number, height: number): Rect => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})

describe('placing', () => {
  it('moves to the other side only if that has more space', () => {
    const low = rect(100, 520, 40, 20)
    // Below the anchor there are 600 - 540 - 6 - 8 = 46 px, too few for 100, and above it 506. So
    // y is 520 - 6 - 100 = 414.
    expect(positionBeside(low, { width: 60, height: 100 }, VIEW)).toEqual({ x: 90, y: 414, side: 'top' })
    // With too little space on both sides, it stays on its side and is moved into the window.
    const middle = rect(100, 290, 40, 20)
    // Both sides have 276 px. The box switches only for strictly more space, so a tie keeps the
    // preferred side.
    expect(positionBeside(middle, { width: 60, height: 500 }, VIEW)).toEqual({ x: 90, y: 92, side: 'bottom' })
    // The upper limit for x is negative here (800 - 8 - 900), so the lower limit wins.
    expect(positionBeside(low, { width: 900, height: 20 }, VIEW).x).toBe(8)
    expect(
      positionBeside(rect(700, 10, 40, 20), { width: 100, height: 20 }, VIEW, 'right', 'start').side,
    ).toBe('left')
  })
  it('keeps menus inside the window and puts a list’s selected item over its field', () => {
    expect(positionMenu(780, 590, { width: 100, height: 50 }, VIEW)).toEqual({ x: 692, y: 542 })
    // The last argument replaces the window's right limit as the edge that a flipped menu ends at:
    // 776 - 100 = 676.
    expect(positionMenu(780, 10, { width: 100, height: 50 }, VIEW, 776)).toEqual({ x: 676, y: 10 })
    const trigger = rect(100, 200, 120, 24)
    // The item starts 56 px down the list, so the list starts 56 px above the field's top.
    expect(positionListOverField(trigger, 56, 24, { width: 136, height: 200 }, VIEW)).toEqual({
      x: 92,
      y: 144,
    })
    expect(positionListOverField(trigger, null, 0, { width: 136, height: 200 }, VIEW)).toEqual({
      x: 100,
      y: 228,
    })
  })
})

describe('toasts', () => {
  beforeEach(() => {
    // Ids start at 1, so the fallback 0 matches no toast.
    while (currentToast()) dismissToast(currentToast()?.id ?? 0)
  })

  it('shortens a toast that has been visible for a while when another one follows', () => {
    vi.useFakeTimers()
    showToast({ message: 'Saved' })
    vi.advanceTimersByTime(1200)
    expect(remainingToastTime(getToastSnapshot())).toBe(1800)
    showToast({ message: 'Copied' })
    // Two queued toasts halve the 3000 ms to 1500, of which 1200 have already passed.
    expect(remainingToastTime(getToastSnapshot())).toBe(300)
    // The pointer was over the toast until now.
    expect(remainingToastTime(getToastSnapshot(), Date.now())).toBe(1500)
    vi.useRealTimers()
  })

  it('merges identical toasts, but not those with an action', () => {
    const first = showToast({ message: 'Saved' })
    expect(showToast({ message: 'Saved' })).toBe(first)
    expect(currentToast()?.count).toBe(2)
    expect(showToast({ message: 'Saved', kind: 'success' })).not.toBe(first)
    const undo = () => showToast({ message: 'Deleted', action: { label: 'Undo', onAction: () => {} } })
    expect(undo()).not.toBe(undo())
    // The merged toast counts once, next to the success toast and the two with an action.
    expect(getToastSnapshot().queued).toBe(4)
  })

  it('stays long enough to be read, and at least briefly while others wait', () => {
    const short = { message: 'x'.repeat(25) }
    expect(toastDuration(short)).toBe(3000)
    expect(toastDuration({ message: 'x'.repeat(26) })).toBe(6000)
    expect(toastDuration({ message: 'Failed', kind: 'error' })).toBe(Number.POSITIVE_INFINITY)
    expect(toastDuration({ ...short, duration: 0 })).toBe(Number.POSITIVE_INFINITY)
    // Halving twice would give 750 ms, so the minimum of 1000 applies from three toasts on.
    expect([2, 3, 10].map((queued) => toastDuration(short, queued))).toEqual([1500, 1000, 1000])
    expect(toastDuration({ ...short, timeoutType: 'exact' }, 10)).toBe(3000)
    // The minimum never lengthens a toast whose own duration is shorter.
    expect(toastDuration({ ...short, duration: 400 }, 10)).toBe(400)
  })

  it('shows temporary toasts before an error that stays', () => {
    showToast({ message: 'The service can’t be reached', kind: 'error' })
    const copied = showToast({ message: 'Copied' })
    // `queued` counts from the shown toast onwards, so the earlier error isn't included.
    expect(getToastSnapshot()).toMatchObject({ toast: { id: copied }, queued: 1 })
    showToast({ message: 'Nothing was exported', kind: 'error' })
    expect(getToastSnapshot()).toMatchObject({ toast: { id: copied }, queued: 2 })
    dismissToast(copied)
    // The latest error comes first, because it is about what the user has just done.
    expect(currentToast()?.message).toBe('Nothing was exported')
    dismissToast(currentToast()!.id)
    expect(currentToast()?.message).toBe('The service can’t be reached')
  })

  it('can be updated and dismissed during its delay', () => {
    vi.useFakeTimers()
    const late = showToast({ message: 'Exporting', delay: 500 })
    // The toast isn't in the queue yet, so this changes the waiting copy, which is added when the
    // timer fires.
    updateToast(late, { message: 'Exporting 2 files' })
    const gone = showToast({ message: 'Never', delay: 500 })
    dismissToast(gone)
    expect(currentToast()).toBeNull()
    vi.advanceTimersByTime(500)
    expect(currentToast()?.message).toBe('Exporting 2 files')
    expect(getToastSnapshot().queued).toBe(1)
    vi.useRealTimers()
  })
})
