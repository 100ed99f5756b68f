/*
 * Drives the clock with hand-made frames and a hand-set time, so that each expected position
 * follows from exact numbers instead of real timing. A test starts the clock, advances it in
 * milliseconds and compares the reported times, which are in microseconds.
 */
import { expect, test } from 'vitest'
import { type ClockOptions, PlayheadClock } from './playhead-clock.ts'

/** Creates a clock whose animation frames the test triggers with `step`. */
function rig(options: Partial<ClockOptions>) {
  const times: number[] = []
  const frames = new Map<number, (ms: number) => void>()
  let [ms, next] = [0, 1]
  const clock = new PlayheadClock({
    durationUs: 1_000_000,
    playback: 'LOOP',
    onTime: (time) => times.push(time),
    raf: (frame) => {
      frames.set(next, frame)
      return next++
    },
    caf: (handle) => frames.delete(handle),
    now: () => ms,
    ...options,
  })
  const step = (by: number) => {
    ms += by
    // The waiting frames are copied and removed before they run, so a frame requested by a
    // callback waits for the next step.
    const due = [...frames.values()]
    frames.clear()
    for (const frame of due) frame(ms)
    return times.at(-1)
  }
  return { clock, times, frames, step }
}

test('starts again, stops or turns back at the end, depending on the playback mode', () => {
  const loop = rig({})
  loop.clock.play(900_000)
  expect(loop.step(150)).toBe(50_000)

  let ended = 0
  const once = rig({ playback: 'ONCE', onEnd: () => ended++ })
  once.clock.play(900_000)
  expect(once.step(150)).toBe(1_000_000)
  once.step(50)
  expect([once.times.length, ended, once.clock.playing]).toEqual([1, 1, false])
  once.clock.play(1_000_000)
  expect(once.step(10)).toBe(10_000)

  const bounce = rig({ playback: 'PING_PONG', durationUs: 1000 })
  bounce.clock.play(900)
  // The animation lasts only 1 ms: 900 + 300 = 1200 is 200 past the end and folds back to 800,
  // then the playhead runs backwards.
  expect([bounce.step(0.3), bounce.step(0.1)]).toEqual([800, 700])
  expect([bounce.step(0.6), bounce.step(0.3), bounce.step(0.1)]).toEqual([100, 200, 300])
  bounce.clock.play(0)
  // 2500 turns at 1000 and at 2000. After two turns, the playhead moves forwards again, from 500
  // to 600.
  expect([bounce.step(2.5), bounce.step(0.1)]).toEqual([500, 600])
  bounce.clock.play(0)
  // it shows the exact end before it turns back
  expect([bounce.step(1), bounce.step(0.1), bounce.step(0.9), bounce.step(0.1)]).toEqual([1000, 900, 0, 100])
})

test('the playhead follows the sound without jumping', () => {
  let sound: number | null = null
  const { clock, step } = rig({ master: () => sound })
  clock.play(0)
  expect(step(10)).toBe(10_000)
  sound = 5000
  expect(step(10)).toBe(10_000)
  sound = 5020
  // Only the 20 ms of sound since the last reading count, not the 500 ms of frame time.
  expect(step(500)).toBe(30_000)
  sound = 5010
  // A sound time that goes backwards counts as no progress, so the playhead stays where it is.
  expect(step(10)).toBe(30_000)
  sound = null
  expect([step(10), step(10)]).toEqual([30_000, 40_000])
})

test('requests one frame at a time, and none after a pause', () => {
  const { clock, frames, step } = rig({ onTime: (time) => time >= 30_000 && clock.pause() })
  clock.play(0)
  clock.play(5000)
  expect(frames.size).toBe(1)
  step(10)
  expect(frames.size).toBe(1)
  step(20)
  expect([frames.size, clock.playing, clock.time]).toEqual([0, false, 35_000])
})
