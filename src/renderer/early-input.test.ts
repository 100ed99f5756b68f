/*
 * Tests the recording of input before the file is open, with `addEventListener` replaced so that
 * no real events are needed. The first test feeds events through `add` and looks at what `next`
 * hands back, while the second calls the captured listeners itself. The replaced globals are
 * restored after each test, so each sets up its own.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { UserInputEvent } from '../shared/early-input.ts'
import { recordEarlyInput } from './early-input.ts'

afterEach(() => void vi.unstubAllGlobals())

test('input passed on by another page is kept only while a file is open or opening', async () => {
  const listen = vi.fn()
  vi.stubGlobal('addEventListener', listen)
  let tellAll = () => {}
  const early = recordEarlyInput(() => new Promise((done) => (tellAll = done)))
  const key: UserInputEvent = { type: 'keydown', at: 1, init: { key: 'Tab' } }
  early.add([key])
  expect(early.next()).toBe(key)
  early.drop()

  listen.mockClear()
  early.add([key])
  expect([listen.mock.calls.length, early.next()]).toEqual([0, null])

  const play = vi.fn()
  early.onMore(play)
  // Even an empty list starts the recording again and begins the wait for all input, which sets
  // `tellAll`. The next two calls find the recording running, so `play` runs once.
  early.add([])
  const before = { ...key, at: 0 }
  early.add([key])
  early.add([before])
  expect(play).not.toHaveBeenCalled()
  tellAll()
  await vi.waitFor(() => expect(play).toHaveBeenCalledOnce())
  expect([early.next(), early.next(), early.next()]).toEqual([before, key, null])
})

test('a paste is replayed right after its key, even if the browser reports it after later keys', () => {
  const take = new Map<string, (event: unknown) => void>()
  vi.stubGlobal('addEventListener', (type: string, run: (event: unknown) => void) => take.set(type, run))
  class Page {
    matches = () => true
  }
  class Key {}
  class Paste {}
  for (const [name, kind] of Object.entries({ Element: Page, KeyboardEvent: Key, ClipboardEvent: Paste }))
    vi.stubGlobal(name, kind)
  for (const name of ['PointerEvent', 'DataTransfer']) vi.stubGlobal(name, class {})
  const early = recordEarlyInput()
  let timeStamp = 0
  const does = (event: object, type: string, more = {}) => {
    const calls = { preventDefault() {}, stopImmediatePropagation() {} }
    const common = { type, timeStamp: ++timeStamp, isTrusted: true, target: new Page() }
    take.get(type)!(Object.assign(event, common, calls, more))
  }
  does(new Key(), 'keydown', { key: 'v', code: 'KeyV', ctrlKey: true })
  does(new Key(), 'keydown', { key: 't', code: 'KeyT' })
  does(new Paste(), 'paste')
  // Adding nothing still sorts the queue by `at`. The paste took over the `at` of its key, so it
  // stays between `v` and `t`.
  early.add([])
  const done = [early.next(), early.next(), early.next()]
  expect(done.map((event) => event?.init.key ?? event?.type)).toEqual(['v', 'paste', 't'])
})
