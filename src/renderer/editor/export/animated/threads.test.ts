/*
 * Runs FrameThreads against a fake Worker whose answers depend on the frame number. The page's
 * role is played by framesFrom, which requests frames one by one and moves the fake clock forward
 * until each request settles. A frame number travels as the only byte of a recording and comes
 * back as the first pixel value, so the results show which frames the threads delivered and which
 * are null.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { FrameToPaint } from '../../../workers/film.ts'
import { FrameThreads } from './threads.ts'

/** A worker that returns each frame's number as its only pixel, after a delay. */
class FakeWorker {
  static all: FakeWorker[] = []
  /**
   * Not reset between tests, so each test sets it before it requests frames.
   */
  static fate: (frame: number) => 'painted' | 'failed' | 'dead' | 'silent' = () => 'painted'
  onmessage: (event: { data: object }) => void = () => {}
  onerror: (event: { message: string }) => void = () => {}
  ended = false
  constructor() {
    FakeWorker.all.push(this)
  }
  postMessage({ reqId, ask }: { reqId: number; ask: FrameToPaint }) {
    const number = ask.frame.bytes[0]!
    const fate = FakeWorker.fate(number)
    // Without an answer, only the response timeout in getFrame can end the wait.
    if (fate === 'silent') return
    const pixels = Uint8ClampedArray.of(number, number, number, 255)
    // The 1000 ms are far more than recording takes here, so the threads count as worthwhile and
    // stay in use.
    const reply =
      fate === 'painted'
        ? { ok: true, output: { width: 1, height: 1, pixels, ms: 1000 } }
        : { ok: false, message: 'No memory' }
    // later frames are finished earlier
    setTimeout(
      () => {
        if (this.ended) return
        if (fate === 'dead') this.onerror({ message: 'gone' })
        else this.onmessage({ data: { reqId, ...reply } })
      },
      50 - 10 * (number % 5),
    )
  }
  terminate() {
    this.ended = true
  }
}

// Only the timeouts are faked. setImmediate stays real, because framesFrom needs it to let pending
// promises continue. Four cores give three threads, as one is left for the page.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.stubGlobal('Worker', FakeWorker)
  vi.stubGlobal('navigator', { hardwareConcurrency: 4 })
  FakeWorker.all = []
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const COUNT = 20
const NONE = new Uint8ClampedArray(4)
const recording = (index: number) => ({ bytes: Uint8Array.of(index), width: 1, height: 1 })

/** Requests all frames and returns their numbers, or null for each frame that the page has to draw. */
async function framesFrom(threads: FrameThreads): Promise<(number | null)[]> {
  const found: (number | null)[] = []
  // Starts at 1, so position i of the result belongs to frame i + 1.
  for (let index = 1; index < threads.count; index++) {
    // Each request gets its own copy, because getFrame puts the buffer in the transfer list.
    const coming = threads.getFrame(index, NONE.slice())
    let isThere = false
    void coming.then(() => {
      isThere = true
    })
    while (!isThere) {
      await new Promise((resolve) => setImmediate(resolve))
      await vi.advanceTimersByTimeAsync(10)
    }
    found.push((await coming)?.pixels[0] ?? null)
  }
  return found
}

const all = Array.from({ length: COUNT - 1 }, (_, i) => i + 1)

test('returns frames in order, even if later ones are finished earlier', async () => {
  FakeWorker.fate = () => 'painted'
  const threads = new FrameThreads(COUNT, recording)
  expect(await framesFrom(threads)).toEqual(all)
  expect(FakeWorker.all).toHaveLength(3)
  threads.end()
  expect(FakeWorker.all.every(({ ended }) => ended)).toBe(true)
})

test.each(['failed', 'dead', 'silent'] as const)(
  'the page draws the frame that a thread didn’t finish, and all later ones: %s',
  async (fate) => {
    FakeWorker.fate = (frame) => (frame === 7 ? fate : 'painted')
    const found = await framesFrom(new FrameThreads(COUNT, recording))
    expect(found.slice(0, 6)).toEqual(all.slice(0, 6))
    expect(found[6]).toBeNull()
    // threads may have finished some later frames already
    for (const [i, frame] of found.entries()) expect([i + 1, null]).toContain(frame)
    // Position 10 is frame 11. The request for frame 7 starts frames up to 9 at most, so nothing
    // from frame 11 on was begun before the failure.
    expect(found.slice(10)).toEqual(all.slice(10).map(() => null))
  },
)

test('after a frame that can’t be recorded, no more frames are recorded', async () => {
  FakeWorker.fate = () => 'painted'
  const asked: number[] = []
  const record = (index: number) => {
    asked.push(index)
    return index === 5 ? null : recording(index)
  }
  const found = await framesFrom(new FrameThreads(COUNT, record))
  // Frame 5 is already recorded during the request for frame 3. Frames 3 and 4 are under way by
  // then and are still delivered.
  expect(found).toEqual(all.map((index) => (index < 5 ? index : null)))
  expect(asked).toEqual([1, 2, 3, 4, 5])
})
