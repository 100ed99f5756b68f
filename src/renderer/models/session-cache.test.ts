/*
 * Checks where `SessionCache` opens models and when it releases them, using a fake backend.
 * `opened` records the key and the preferred provider of each load, in order.
 */
import { expect, test, vi } from 'vitest'
import { type Backend, SessionCache } from './session-cache.ts'

function cacheOn(gpu: boolean) {
  const opened: string[] = []
  const backend: Backend<string> = {
    hasGpu: async () => gpu,
    open: async (key, [first]) => {
      opened.push(`${key} ${first}`)
      // The session is just the provider's name, so `work` can tell where it runs and fail only on
      // the graphics card.
      return first!
    },
    release: vi.fn(async () => {}),
    log: () => {},
  }
  return { opened, backend, cache: new SessionCache(backend, { cpuOnly: (key) => key.startsWith('lama/') }) }
}

test('a model that fails on the graphics card runs on the processor from then on', async () => {
  const { opened, cache } = cacheOn(true)
  const work = async (session: string) => {
    if (session === 'webgpu') throw new Error('too many storage buffers')
    return session
  }
  expect(await cache.run('isnet/a', work)).toBe('wasm')
  expect(await cache.run('other/b', async (session) => session)).toBe('webgpu')
  // `other/b` has replaced this model, so it is loaded again, but straight on wasm: the failure is
  // remembered per key.
  expect(await cache.run('isnet/a', work)).toBe('wasm')
  expect(await cache.run('lama/c', work)).toBe('wasm')
  expect(opened).toEqual(['isnet/a webgpu', 'isnet/a wasm', 'other/b webgpu', 'isnet/a wasm', 'lama/c wasm'])
})

test('a model stays loaded between runs, and is released before another one is loaded', async () => {
  const { opened, backend, cache } = cacheOn(false)
  for (const key of ['a', 'a', 'b']) await cache.run(key, async () => {})
  // Only `a` is released; `b` is still loaded at the end.
  expect([opened, vi.mocked(backend.release).mock.calls]).toEqual([['a wasm', 'b wasm'], [['wasm']]])
})
