/*
 * Checks that a pool gives back the exact bytes of the blobs it keeps while others are dropped or
 * compressed. The first test follows a short chain of undo states, and the second compares a long
 * pseudo-random run with a plain map of expected texts. Reading a compressed blob stores it whole
 * again, so reads affect the later state of the pool.
 */
import { expect, it } from 'vitest'
import { BlobPool } from './blobs.ts'

const text = (bytes: Uint8Array | undefined) => bytes && new TextDecoder().decode(bytes)
const bytes = (value: string) => new TextEncoder().encode(value)

it('keeps temporary blobs while they are referenced, and those of undo steps only as differences', () => {
  const pool = new BlobPool()
  const line = (word: string) => `a long beginning, ${word}, and an end that is just as long`
  const states = ['one', 'two', 'three', 'four'].map((word) => pool.add(bytes(line(word)), true))
  const [one, two, three, four] = states as [number, number, number, number]
  const picture = pool.add(bytes('a picture'))
  const whole = pool.storedByteCount

  // `one` is compressed against `two` while that is still whole, and only then `two` against
  // `four`, so the map has to run from oldest to newest.
  pool.dropOrCompressUnused(
    new Set([four]),
    new Map([
      [one, two],
      [two, four],
    ]),
  )
  expect(pool.get(three)).toBeUndefined()
  expect(text(pool.get(picture))).toBe('a picture')
  // `four` and the picture stay whole with 64 bytes, and the two differences add 11, so 75 of 228
  // bytes remain.
  expect(pool.storedByteCount).toBeLessThan(whole / 2)
  // The document returns to the first state. That is stored as its difference from the second, which isn't needed
  // afterwards.
  pool.dropOrCompressUnused(new Set([one]), new Map())
  expect([one, two, four].map((state) => text(pool.get(state)))).toEqual([line('one'), undefined, undefined])

  // A blob that is also added as a permanent one stays, although `dropOrCompressUnused` isn't told of it.
  const again = pool.add(bytes(line('one')))
  pool.dropOrCompressUnused(new Set(), new Map())
  expect([again, text(pool.get(again))]).toEqual([one, line('one')])
})

it('returns every kept blob unchanged after 3,000 random additions and removals', () => {
  let seed = 7
  const chance = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  const pool = new BlobPool()
  const all = new Map<number, string>()
  let state = 'abcdefghijklmnopqrstuvwxyz'.repeat(4)
  let history: number[] = []
  for (let round = 0; round < 3000; round++) {
    const at = chance(state.length)
    state = state.slice(0, at) + '0123456789'.slice(0, chance(3)) + state.slice(at + chance(3))
    // Sometimes the document returns to an earlier state.
    if (chance(8) === 0 && history.length) state = all.get(history[chance(history.length)]!)!
    const index = pool.add(bytes(state), true)
    all.set(index, state)
    history.push(index)
    if (chance(5)) continue
    history = history.filter(() => chance(10) > 0)
    const named = new Set(history.filter(() => chance(6) === 0))
    // The last state is its own successor, so this call doesn't compress it.
    pool.dropOrCompressUnused(named, new Map(history.map((one, i) => [one, history[i + 1] ?? one])))
    // With an empty history, `chance(0)` is NaN and nothing is picked.
    const some = history[chance(history.length)]
    if (some !== undefined) expect(text(pool.get(some))).toBe(all.get(some))
    // Reading from a clone leaves the differences in `pool` compressed for later rounds.
    if (round % 50 === 0) for (const one of history) expect(text(pool.clone().get(one))).toBe(all.get(one))
  }
})
