import { expect, test, vi } from 'vitest'
import { documentOf, layer } from '../fixture.ts'
import { hooks } from '../hooks.ts'
import { createEngine, E_INTERNAL, E_INVALID } from '../index.ts'
import { type EngineExports, EngineExports as Exports } from './exports.ts'
import { resolveGfxPreference } from './gfx.ts'
import type { EngineModule } from './module.ts'
import { Telemetry } from './telemetry.ts'

/**
 * Builds exports over a plain byte array. The allocator only moves forward and doesn't reuse freed
 * addresses; `blocks` holds what is allocated at the moment. A request above `most` bytes fails.
 */
function exportsOver(most = 1 << 24) {
  const memory = new Uint8Array(1 << 23)
  const blocks = new Map<number, number>()
  // Addresses start above 0, because `EngineExports` takes the address 0 for a failed allocation.
  let next = 64
  const module = {
    HEAPU8: memory,
    _engine_alloc: (size: number) => {
      if (size > most) return 0
      blocks.set(next, size)
      next += size + 64
      // `next` has already moved on, so this is the address from before the move: the key just
      // stored in `blocks`.
      return next - size - 64
    },
    _engine_free: (address: number) => blocks.delete(address),
  } as unknown as EngineModule
  return { exports: new Exports(module) as EngineExports, memory, blocks }
}

test('small inputs share one growing memory area; large ones get their own block, which is always freed', () => {
  const { exports, memory, blocks } = exportsOver()
  const pairs = exports.withBytes([new Uint8Array(13).fill(1), Uint8Array.of(7, 8, 9)], (found) => found)
  // Each input starts at a multiple of 8 bytes from the first: 13 is rounded up to 16, so the
  // second lies at `scratch + 16`. The lengths that are passed on stay exact.
  expect(pairs).toEqual([exports.scratch, 13, exports.scratch + 16, 3])
  expect([...memory.subarray(pairs[2]!, pairs[2]! + 3)]).toEqual([7, 8, 9])
  const { scratch, scratchSize } = exports
  // An input that fills the area exactly still fits. One byte more makes it grow from 16,384 to
  // 32,768 bytes.
  exports.withBytes([new Uint8Array(scratchSize)], () => {})
  expect(exports.scratch).toBe(scratch)
  exports.withBytes([new Uint8Array(scratchSize + 1)], () => {})
  expect(exports.scratchSize).toBeGreaterThanOrEqual(scratchSize * 2)
  const kept = blocks.size
  // 2 MiB is above the limit of 1 MiB for the shared area, so this input gets its own block. It
  // must be freed even though the callback throws, which leaves the number of blocks as it was.
  expect(() =>
    exports.withBytes([new Uint8Array(2 << 20)], () => {
      throw new Error('no')
    }),
  ).toThrow('no')
  expect(blocks.size).toBe(kept)
  // The 9 bytes don't matter here: the shared area is requested with at least 16,384 bytes, which
  // is above the 8 allowed.
  expect(() => exportsOver(8).exports.withBytes([new Uint8Array(9)], () => {})).toThrow(
    'engine: out of memory',
  )
  expect(() => exports.getFunction('missing')).toThrow('the module has no engine_missing')
})

test('the graphics option has priority over the page’s URL', () => {
  // In the URL, "webgl" means the same as "webgl2". A preference other than "auto" is returned
  // before the URL is looked at.
  expect([
    resolveGfxPreference('auto', '?gfx=webgl'),
    resolveGfxPreference('auto', ''),
    resolveGfxPreference('webgpu', '?gfx=webgl'),
  ]).toEqual(['webgl2', 'auto', 'webgpu'])
})

test('consecutive frames show the display’s refresh interval and the number of dropped frames', () => {
  const frames = new Telemetry()
  frames.recordFrame(1, 0)
  frames.recordFrame(2, 16.7)
  frames.recordFrame(3, 66.7)
  frames.recordFrame(60, 400)
  // The first gaps are 16.7 and 50 ms. The second is three intervals long, so two frames were
  // dropped. The mean is (1 + 2 + 3 + 60) / 4 = 16.5.
  expect(frames.report()).toMatchObject({
    frame_count: 4,
    mean_frame_ms: 16.5,
    max_frame_ms: 60,
    dropped: { '0': 1, '2': 1 },
    slow: [[4, 60, 400]],
  })
})

test('every listener receives events once and in order, even if a handler calls the engine or fails', async () => {
  const engine = await createEngine(null, { wire: 'json' })
  engine.load({
    type: 'NODE_CHANGES',
    sessionID: 0,
    nodeChanges: [
      { guid: '0:0', type: 'DOCUMENT' },
      { guid: '0:1', type: 'CANVAS', name: 'A', parentIndex: { guid: '0:0', position: '!' } },
      { guid: '0:5', type: 'CANVAS', name: 'B', parentIndex: { guid: '0:0', position: '"' } },
      { guid: '1:1', type: 'FRAME', size: { x: 9, y: 9 }, parentIndex: { guid: '0:1', position: '!' } },
    ],
  })
  const failure = vi.spyOn(console, 'error').mockImplementation(() => {})
  const heard: string[] = []
  engine.on('SELECTION_CHANGED', ({ refs }) => {
    heard.push(`first ${refs}`)
    // The check for an empty selection matters: changing the page clears the selection, which
    // calls this handler again.
    if (refs.length) engine.setCurrentPage('0:5')
    throw new Error('mine')
  })
  engine.on('SELECTION_CHANGED', ({ refs }) => heard.push(`second ${refs}`))
  engine.on('CURRENT_PAGE_CHANGED', ({ pageId }) => heard.push(`page ${pageId}`))
  engine.setSelection(['1:1'])
  // The page change happens inside the first handler, yet its events wait until the second one has
  // heard of the selection. The error thrown by the first handler doesn't keep the second from
  // being called.
  expect(heard).toEqual(['first 1:1', 'second 1:1', 'page 0:5', 'first ', 'second '])
  expect(failure).toHaveBeenCalled()
  failure.mockRestore()

  const changes: unknown[] = []
  engine.onDocumentChanged((nodes, event) => changes.push([event.type, nodes[0]?.guid, nodes[0]?.name]))
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // An unknown field is refused with a warning and reports no change, so `changes` below starts
  // with the rename to "x".
  expect(engine.setProps(['1:1'], { nam: 'x' } as object)).toBe(E_INVALID)
  expect(warning.mock.calls).toEqual([['[engine] setProps: no field nam']])
  warning.mockRestore()
  engine.setProps(['1:1'], { name: 'x' })
  engine.applyChanges(
    { type: 'NODE_CHANGES', sessionID: 4, nodeChanges: [{ guid: '1:1', name: 'y' }] },
    'peer',
  )
  expect(changes).toEqual([
    ['DOCUMENT_CHANGED', '1:1', 'x'],
    ['PEER_CHANGED', '1:1', 'y'],
  ])
  // Within `together`, changes are reported once at the end, even if one of the calls fails.
  const touched: unknown[] = []
  engine.on('NODES_CHANGED', ({ refs }) => touched.push(refs))
  const rename = () => {
    for (const name of ['a', 'b']) engine.setProps(['1:1'], { name })
    expect(touched).toEqual([])
    throw new Error('mine')
  }
  // The inner `together` must not report when it ends; only the outer one does. The two renames of
  // one node then give a single event with one ref.
  expect(() => engine.together(() => engine.together(rename))).toThrow('mine')
  expect(touched).toEqual([['1:1']])
  // Two more than before, although NODES_CHANGED came only once for both renames.
  expect(changes).toHaveLength(4)
  engine.destroy()
  expect(engine.readNode('1:1')).toBeNull()
  // After `destroy`, calls don't throw: reads return null and writes a negative status.
  expect(engine.setProps(['1:1'], {})).toBe(-1)
})

test('a failed read returns an empty result, a failed write an error status', async () => {
  const engine = await createEngine(null)
  const failure = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { pages, undo, load } = hooks.calls
  const fails = () => {
    throw new Error('broken')
  }
  // `hooks.calls` is shared by all engines, so the originals are restored in `finally`, even if an
  // expectation fails.
  Object.assign(hooks.calls, { pages: fails, undo: fails, load: fails })
  try {
    expect([engine.pages(), engine.undo(), engine.load({} as never)]).toEqual([[], false, E_INTERNAL])
  } finally {
    Object.assign(hooks.calls, { pages, undo, load })
    failure.mockRestore()
    engine.destroy()
  }
})

test('facets have the same values as the whole record', async () => {
  const engine = await createEngine(null)
  const star = { type: 'STAR', size: { x: 10, y: 20 }, count: 7, strokeWeight: 3, strokeAlign: 'OUTSIDE' }
  engine.load(documentOf(layer('1:1', '0:1', '!', star)))
  // Rows come in the order of the ids, with null for a node that doesn't exist. Naming a facet
  // twice is allowed.
  const [row, missing] = engine.readFacets(['1:1', '9:9'], ['stroke', 'geometry', 'shape', 'geometry'])
  expect(missing).toBeNull()
  expect(row).toMatchObject({
    type: 'STAR',
    visible: true,
    opacity: 1,
    size: { x: 10, y: 20 },
    count: 7,
    strokeWeight: 3,
    strokeAlign: 'OUTSIDE',
    miterLimit: 4,
  })
  // The node doesn't set this field, and the row leaves it out. `miterLimit` isn't set either but
  // is reported as 4.
  expect(row).not.toHaveProperty('starInnerScale')
  expect(engine.readFacets(['1:1'], [])).toEqual([null])
  engine.destroy()
})

test.each([
  { what: 'small', id: '1', scale: 1, isThere: true, loads: ['small'] },
  { what: 'small without a small copy', id: '2', scale: 1, isThere: false, loads: ['small', 'photo'] },
  { what: 'large', id: '3', scale: 10, isThere: true, loads: ['photo'] },
])(
  'an export of another document loads what it needs of a photo that is $what in it',
  async ({ id, scale, isThere, loads }) => {
    // Makes 40 hex digits, which are 20 bytes. The case's id is part of them, so no two cases
    // share an image that could already be loaded.
    const [photo, small] = ['7', '8'].map((each) => `${id}${each}`.repeat(20)) as [string, string]
    const engine = await createEngine(null)
    const asked: string[] = []
    engine.setImageSource(async (hash) => {
      asked.push(hash)
      // Null means that the source has no such image. In the second case the engine then asks for
      // the full photo as well.
      return isThere ? new Uint8Array(1) : null
    })
    const image = (hash: string) => ({ hash: [...Buffer.from(hash, 'hex')] })
    const fill = {
      type: 'IMAGE',
      image: image(photo),
      imageThumbnail: image(small),
      originalImageWidth: 6000,
      originalImageHeight: 6000,
    }
    engine.load(documentOf(layer('1:1', '0:1', '!', { fillPaints: [fill] })))
    // Only the requests that the export causes are of interest, not its result. They are compared
    // once all images have settled, so that a second request after a failed one is included.
    engine.exportNodes(['1:1'], { constraint: { type: 'CONTENT_SCALE', value: scale } })
    await engine.imagesSettled()
    expect(asked.map((hash) => (hash === photo ? 'photo' : 'small'))).toEqual(loads)
    engine.destroy()
  },
)
