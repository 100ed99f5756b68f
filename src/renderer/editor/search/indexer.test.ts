/*
 * Runs the indexer against a file, a store and models that exist only in memory, with a fake clock
 * instead of real waiting. A test builds its surroundings with `world`, then changes the shared
 * `designs`, `stored` and `state` objects, which the indexer's dependencies read again when they
 * are called. Passes start either directly or when the clock is advanced past a scheduled timer,
 * and the checks compare what was drawn with what was stored. The last two tests cover the text
 * hash and the image helpers on their own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { EnginePixels } from '../../../../engine/index.ts'
import type { SearchEntry } from '../../../shared/store/index.ts'
import { ContentHash } from './content-hash.ts'
import type { Embedder } from './embedder.ts'
import { SearchIndexer } from './indexer.ts'
import { padToWhiteSquare, scaleDownToFit } from './search-images.ts'
import type { SearchSource } from './search-source.ts'

// Passes are scheduled with `setTimeout`. The async advance functions also let pending promises
// run, so a pass that a timer starts can finish within the same advance.
beforeEach(() => void vi.useFakeTimers())
// Some tests end with a pass still scheduled. Its fake timer is dropped here and can't fire in a
// later test.
afterEach(() => void vi.useRealTimers())

/**
 * Takes RGBA bytes and lays them out as one row, so 12 numbers make an image of 3 × 1.
 */
const pixel = (...pixels: number[]): EnginePixels => ({
  width: pixels.length / 4,
  height: 1,
  pixels: new Uint8ClampedArray(pixels),
})

/**
 * Creates an indexer for a file with the given designs, by id and text, and a store that keeps the results in memory.
 */
function world(designs: Record<string, string>) {
  const stored = new Map<string, SearchEntry>()
  const drawn: string[] = []
  // Tests must assign to the properties of this object. A destructured copy wouldn't reach the
  // closures below.
  const state = {
    on: true,
    models: null as Embedder | null,
    busy: new Set<string>(),
    refuse: false,
    broken: '',
    resting: Promise.resolve(),
  }
  const source: SearchSource = {
    fileKey: 'file',
    fileName: 'Plan',
    closed: false,
    listTargets: async () =>
      Object.keys(designs).map((nodeId) => ({
        nodeId,
        kind: 'frame',
        name: nodeId,
        pageId: '0:1',
        pageName: 'Page',
        width: 10,
        height: 10,
      })),
    contentHash: async (nodeId) => {
      if (nodeId === state.broken) throw new Error('unreadable')
      // The version depends on the text alone, so editing `designs[nodeId]` is what makes a design
      // count as changed.
      return new ContentHash().update(designs[nodeId]!).hexDigits()
    },
    text: async (nodeId) => designs[nodeId]!,
    async pixels(nodeId, _size, allowPending) {
      // Busy answers aren't noted in `drawn`. With `allowPending`, the design is drawn although it
      // is still busy.
      if (state.busy.has(nodeId) && !allowPending) return 'busy'
      drawn.push(nodeId)
      return pixel(1, 2, 3, 255)
    },
    // the id "a/text" belongs to a layer inside the design "a"
    withAncestors: (ids) => new Set([...ids].flatMap((id) => [id, id.split('/')[0]!])),
  }
  const indexer = new SearchIndexer({
    source,
    repo: {
      versions: async () => Object.fromEntries([...stored].map(([id, { doc }]) => [id, doc.version])),
      async upsert(entries) {
        // Thrown before anything is stored, so the whole pass rejects and none of its designs is
        // marked as checked.
        if (state.refuse) throw new Error('the store is starting')
        for (const entry of entries) stored.set(entry.doc.nodeId, entry)
      },
      async remove(_fileKey, ids) {
        for (const id of ids ?? []) stored.delete(id)
      },
    },
    embedder: async () => state.models,
    enabled: async () => state.on,
    encodePng: async () => new Uint8Array([1]),
    now: () => 5,
    // A pass that already waits keeps the promise it got here. Replacing `resting` only affects
    // later calls, so the old promise must be resolved as well.
    whenInactive: () => state.resting,
    log: () => {},
  })
  // Empties the list, so each call reports only the drawings since the previous one.
  const takeDrawn = () => drawn.splice(0)
  return { designs, stored, state, indexer, takeDrawn }
}

const models: Embedder = {
  // Ones can be told apart from the zeros that the indexer stores when it has no vectors.
  image: async () => new Float32Array(512).fill(1),
  embedTextForImages: async () => new Float32Array(512),
  text: async () => new Float32Array(384).fill(1),
}

test('draws only changed designs again, after 30 s without changes', async () => {
  const { designs, stored, indexer, takeDrawn } = world({ a: 'Login', b: 'Cart', c: 'Old' })
  indexer.start()
  await vi.advanceTimersByTimeAsync(29_000)
  expect(stored.size).toBe(0)
  await vi.advanceTimersByTimeAsync(1000)
  expect(takeDrawn()).toEqual(['a', 'b', 'c'])
  expect(stored.get('a')!.doc).toMatchObject({ fileName: 'Plan', name: 'a', text: 'Login', modifiedAt: 5 })

  designs.a = 'Log in'
  delete designs.c
  indexer.queueChangedLayers(['a/text'])
  await vi.advanceTimersByTimeAsync(20_000)
  // Restarts the wait: the pass now comes 30 s after this call, 50 s after the first one.
  indexer.queueChangedLayers(['a/text'])
  await vi.advanceTimersByTimeAsync(29_000)
  expect(takeDrawn()).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  // Only "a" is drawn, because the changed layer "a/text" leads to it. "c" leaves the store
  // because the file no longer lists it.
  expect([takeDrawn(), [...stored.keys()]]).toEqual([['a'], ['a', 'b']])
  expect(stored.get('a')!.doc.text).toBe('Log in')
})

test('adds vectors to designs once the models are downloaded', async () => {
  const { stored, state, indexer, takeDrawn } = world({ a: 'Login' })
  await indexer.runPass()
  // The trailing "-" marks an entry that was stored without vectors.
  expect(stored.get('a')!.doc.version).toMatch(/^[0-9a-f]{16}-$/)
  await indexer.runPass()
  expect(takeDrawn()).toEqual(['a'])
  state.models = models
  // The text is unchanged, but the "-" in the stored version is enough to select the design again
  // now that there are models.
  expect(await indexer.runPass()).toEqual({ indexed: 1, removed: 0, left: 0 })
  expect([stored.get('a')!.doc.version.length, stored.get('a')!.vectors.clip[0]]).toEqual([16, 1])
  await indexer.runPass()
  expect(takeDrawn()).toEqual(['a'])
})

test('considers changes and models that arrive during a pass in the next one', async () => {
  const { designs, stored, state, indexer } = world({ a: 'Login', b: 'Cart' })
  let go = () => {}
  // Holds the pass at its first wait for inactivity, when it has already asked for the models and
  // got null.
  state.resting = new Promise<void>((done) => (go = done))
  const pass = indexer.runPass()
  await vi.advanceTimersByTimeAsync(1000)
  indexer.queueChangedLayers(['a'])
  // The timer fires after 30 s, but its pass has to wait for the one that is held up.
  await vi.advanceTimersByTimeAsync(31_000)
  // the models arrive while the first pass still waits for the user to be idle
  state.models = models
  // This call and the timer's wait for the same pass. Whichever continues first starts the next
  // pass, and the other one joins it.
  const next = indexer.runNewPass()
  state.resting = Promise.resolve()
  designs.a = 'Log in'
  go()
  await Promise.all([pass, next])
  // The first pass stores both designs without vectors. A length of 16, without the "-", shows
  // that a second pass added them.
  expect([...stored.values()].map(({ doc }) => [doc.text, doc.version.length])).toEqual([
    ['Log in', 16],
    ['Cart', 16],
  ])
  designs.b = 'Basket'
  // Null makes the indexer forget what it has checked, so "b" is hashed again although no layer
  // was named.
  indexer.queueChangedLayers(null)
  await vi.advanceTimersByTimeAsync(31_000)
  expect(stored.get('b')!.doc.text).toBe('Basket')
})

test('indexes a large file in several passes, and finally draws designs whose images are still missing', async () => {
  const designs = Object.fromEntries(Array.from({ length: 45 }, (_, i) => [`d${i}`, `${i}`]))
  const { stored, state, indexer } = world(designs)
  state.busy.add('d0')
  // "d0" is busy and counts towards the 20 designs of a pass, so 19 are stored. The 25 designs not
  // reached and "d0" make 26.
  expect(await indexer.runPass()).toMatchObject({ indexed: 19, left: 26 })
  await vi.advanceTimersByTimeAsync(4000)
  // Passes follow after 2 s and 4 s and store 19 and 6 more designs: 19 + 19 + 6 = 44.
  expect([stored.size, stored.has('d0')]).toEqual([44, false])
  // "d0" has been busy three times by now. The passes at 6 s and 8 s bring this to five, and the
  // one at 10 s draws it without waiting for its images.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(stored.has('d0')).toBe(true)
  indexer.stop()
})

test('indexes everything else if one design fails, and tries again what the store refused', async () => {
  const { stored, state, indexer } = world({ a: 'Login', b: 'Cart' })
  state.refuse = true
  state.broken = 'a'
  indexer.start()
  await vi.advanceTimersByTimeAsync(30_000)
  state.refuse = false
  // The rejected pass has scheduled another one after 30 s, which stores "b". "a" fails again, but
  // this doesn't stop the pass.
  await vi.advanceTimersByTimeAsync(30_000)
  expect([...stored.keys()]).toEqual(['b'])
  state.on = false
  expect(await indexer.runPass()).toMatchObject({ skipped: 'disabled' })
  // after indexing is turned on again, the file is indexed although nothing in it has changed
  stored.clear()
  state.on = true
  // The disabled pass has scheduled this one itself. "b" is selected because its version is
  // missing from the store but was noted as checked.
  await vi.advanceTimersByTimeAsync(30_000)
  expect([...stored.keys()]).toEqual(['b'])
  indexer.stop()
})

test('indexes again what the store lost in a crash', async () => {
  const { designs, stored, indexer, takeDrawn } = world({ a: 'Login', b: 'Cart' })
  await indexer.runPass()
  const old = stored.get('a')!
  designs.a = 'Log in'
  indexer.queueChangedLayers(['a'])
  await vi.advanceTimersByTimeAsync(31_000)
  // Puts back the entry from before the edit and drops "b", as if the latest writes had been lost.
  // The check that follows 30 s after a pass that stored something finds both differences.
  stored.set('a', old)
  stored.delete('b')
  await vi.advanceTimersByTimeAsync(31_000)
  expect([...stored.values()].map(({ doc }) => doc.text).sort()).toEqual(['Cart', 'Log in'])
  takeDrawn()
  await vi.advanceTimersByTimeAsync(600_000)
  // A check that finds nothing to index schedules no further one, so an unchanged file leaves no
  // timer behind.
  expect([takeDrawn(), vi.getTimerCount()]).toEqual([[], 0])
})

test('indexes a design without vectors if the models fail, and stops trying after three times', async () => {
  const { stored, state, indexer } = world({ a: 'Login' })
  const image = vi.fn(async () => Promise.reject(new Error('out of memory')))
  state.models = { ...models, image }
  for (let i = 0; i < 6; i++) await indexer.runPass()
  // The first three passes each try the vectors and store the design with "-". After the third
  // failure the remaining passes no longer select it.
  expect([image.mock.calls.length, stored.get('a')!.doc.version.endsWith('-')]).toEqual([3, true])
})

test('computes the same hash of 16 digits for a text in one or several pieces', () => {
  // Without any text, the digits are just the starting state.
  expect(new ContentHash().hexDigits()).toBe('811c9dc5cbf29ce4')
  expect(new ContentHash().update('abc').hexDigits()).toBe('1a47e90b05669f13')
  expect(new ContentHash().update('a').update('bc').hexDigits()).toBe('1a47e90b05669f13')
})

test('centres an image on a white square and removes its transparency', () => {
  // Three black pixels: opaque, fully transparent and about half transparent. On white, alpha 128
  // gives 255 - 128 = 127.
  const { width, height, pixels } = padToWhiteSquare(pixel(0, 0, 0, 255, 0, 0, 0, 0, 0, 0, 0, 128))
  expect([width, height]).toEqual([3, 3])
  const row = (y: number) => [0, 1, 2].map((x) => pixels[(y * 3 + x) * 4])
  expect([row(0), row(1), row(2)]).toEqual([
    [255, 255, 255],
    [0, 255, 127],
    [255, 255, 255],
  ])
  // The longer side decides: 4000 shrinks to 448, and 1000 × 448 / 4000 = 112. The smaller image
  // below isn't enlarged.
  expect(scaleDownToFit(4000, 1000, 448)).toEqual({ width: 448, height: 112 })
  expect(scaleDownToFit(20, 10, 448)).toEqual({ width: 20, height: 10 })
})
