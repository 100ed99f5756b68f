import { afterEach, expect, test, vi } from 'vitest'
import { findCommandForKey } from './keyboard.ts'
import { registerCommands } from './registry.ts'

const system = vi.hoisted(() => ({ isMac: false }))
vi.mock('../../../shared/design/keys.ts', async (original) => ({
  ...(await original<object>()),
  get IS_MAC() {
    return system.isMac
  },
}))

let forget = () => {}
afterEach(() => forget())

test.each([
  ['AltGr writes a sign', false, {}, undefined],
  ['Option on a Mac, which some browsers call AltGr, has its shortcuts', true, { altKey: true }, 'align'],
])('%s', (_, isMac, keys, id) => {
  system.isMac = isMac
  const run = () => {}
  forget = registerCommands([
    { id: 'align', label: 'Align left', keys: [{ code: 'KeyQ', alt: true }], run },
    { id: 'lasso', label: 'Lasso', keys: [{ code: 'KeyQ' }], run },
  ])
  const held = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false, ...keys }
  const event = { code: 'KeyQ', key: '@', getModifierState: (key: string) => key === 'AltGraph', ...held }
  expect(findCommandForKey(event as unknown as KeyboardEvent)?.id).toBe(id)
})
