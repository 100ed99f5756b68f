import { afterEach, expect, test, vi } from 'vitest'
import type { UserInputEvent } from '../../shared/early-input.ts'
import { forwardPageInput } from './page-input.ts'

afterEach(() => void vi.unstubAllGlobals())

test('a paste key that reaches the window pastes once, in the page that opens', () => {
  const listeners = new Map<string, (event: unknown) => void>()
  vi.stubGlobal('addEventListener', (type: string, run: (event: unknown) => void) => listeners.set(type, run))
  vi.stubGlobal('document', { querySelector: () => null })
  class Page {
    matches = () => true
  }
  class Key {}
  vi.stubGlobal('Element', Page)
  vi.stubGlobal('KeyboardEvent', Key)
  const sent: UserInputEvent[] = []
  forwardPageInput((events) => sent.push(...events))
  const press = (type: 'keydown' | 'keyup', key: string, altKey = false) => {
    const preventDefault = vi.fn()
    const fields = { type, key, code: `Key${key.toUpperCase()}`, ctrlKey: true, altKey, timeStamp: 1 }
    listeners.get(type)!(Object.assign(new Key(), fields, { target: new Page(), preventDefault }))
    return preventDefault
  }
  press('keydown', 'a')
  press('keydown', 'v', true)
  expect(press('keydown', 'v')).toHaveBeenCalled()
  press('keyup', 'v')
  expect(sent.map(({ type }) => type)).toEqual(['keydown', 'keydown', 'keydown', 'paste', 'keyup'])
})
