/*
 * Builds a home bridge on a fake connection and checks that its theme and language getters follow
 * pushes, although the test never subscribes through the bridge.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { BridgeStart } from '../../shared/page-messages.ts'
import type { MainConnection } from './main-connection.ts'

afterEach(() => vi.unstubAllGlobals())

test('theme and language are up to date, even if the page starts to listen late', async () => {
  vi.stubGlobal('window', {})
  // Building the bridge registers activity listeners through this global.
  vi.stubGlobal('addEventListener', () => {})
  const { buildBridge } = await import('./build-bridge.ts')
  // Keeps one callback per channel, which is enough because only the bridge itself subscribes
  // here.
  const pushes = new Map<string, (value: unknown) => void>()
  const line = {
    onPush(channel: string, run: (value: unknown) => void) {
      pushes.set(channel, run)
      return () => {}
    },
  } as unknown as MainConnection
  const start = { role: 'home', theme: 'light:light:off:off', locale: 'en', calls: {} } as BridgeStart
  const bridge = buildBridge(start, line, null, null)
  expect([bridge.theme.resolved, bridge.locale]).toEqual(['light', 'en'])
  const dark = { preference: 'dark', resolved: 'dark', contrast: false, underlineLinks: false }
  pushes.get('theme:changed')!(dark)
  pushes.get('locale:changed')!('tr')
  // Reads the getters again, so a bridge that had copied their first values would fail.
  expect([bridge.theme, bridge.locale]).toEqual([dark, 'tr'])
})
