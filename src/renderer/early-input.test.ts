import { afterEach, expect, test, vi } from 'vitest'
import type { HandEvent } from '../shared/hands.ts'
import { keepEarlyInput } from './early-input.ts'

afterEach(() => void vi.unstubAllGlobals())

test('what is done elsewhere for a page takes its keys only while a file is there or comes', async () => {
  const listen = vi.fn()
  vi.stubGlobal('addEventListener', listen)
  let tellAll = () => {}
  const early = keepEarlyInput(() => new Promise((done) => (tellAll = done)))
  const key: HandEvent = { type: 'keydown', at: 1, init: { key: 'Tab' } }
  early.add([key])
  expect(early.next()).toBe(key)
  early.drop()

  listen.mockClear()
  early.add([key])
  expect([listen.mock.calls.length, early.next()]).toEqual([0, null])

  const play = vi.fn()
  early.onMore(play)
  early.add([])
  const before = { ...key, at: 0 }
  early.add([key])
  early.add([before])
  expect(play).not.toHaveBeenCalled()
  tellAll()
  await vi.waitFor(() => expect(play).toHaveBeenCalledOnce())
  expect([early.next(), early.next(), early.next()]).toEqual([before, key, null])
})
