/*
 * Checks how ShortcutPrefs merges the settings saved by several tabs and follows the system's
 * keyboard layout, with stubs in place of the browser's globals.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { typedCharactersByCode } from '../../../shared/shortcuts/keyboard-layouts.ts'
import { ShortcutPrefs } from './shortcut-prefs.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('saves only what was changed in this tab, and keeps shortcuts set in another one', () => {
  vi.useFakeTimers()
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
  })
  const stored = () => JSON.parse([...kept.values()][0]!)
  // Neither instance is started, so neither hears of the other's saves, and the merge has to
  // happen on writing.
  const [one, other] = [new ShortcutPrefs(), new ShortcutPrefs()]
  const bindings = { 'tool.frame': [{ code: 'KeyG' }] }
  one.update({ bindings })
  other.markUsed('tool.frame')
  vi.runAllTimers()
  expect(stored()).toMatchObject({ bindings, used: ['tool.frame'] })
  other.update({ layout: 'dvorak' })
  // This instance doesn't know that `tool.frame` was used. Saving joins the stored ids with its
  // own.
  one.markUsed('object.group')
  vi.runAllTimers()
  expect(stored()).toMatchObject({ bindings, layout: 'dvorak', used: ['tool.frame', 'object.group'] })
  // Stopping also resets the key layout and shortcut context, which live outside the instances.
  for (const prefs of [one, other]) prefs.stopAndReset()
})

test('notices a new keyboard layout when Ctrl is pressed', async () => {
  let layout = 'us'
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('navigator', {
    keyboard: { getLayoutMap: async () => new Map(typedCharactersByCode(layout)) },
  })
  const prefs = new ShortcutPrefs()
  prefs.start()
  const atCtrl = () => {
    window.dispatchEvent(Object.assign(new Event('keydown'), { key: 'Control', repeat: false }))
    return vi.waitFor(() => expect(prefs.get().layout).toBe(layout))
  }
  // The loop assigns the outer `layout`, which the stubbed keyboard reads at each check.
  for (layout of ['de', 'fr']) await atCtrl()
  prefs.stopAndReset()
})
