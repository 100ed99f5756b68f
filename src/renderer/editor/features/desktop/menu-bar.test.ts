/*
 * Checks who handles a menu command during text editing, which state changes are sent to the menu
 * bar, and what attaching and detaching send. The commands are registered for each test and
 * removed again, because the registry is shared.
 */
import { expect, test, vi } from 'vitest'
import type { EditorBridge, MenuStatePatch } from '../../../../shared/bridge.ts'
import { registerCommands } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { attachMenuBar, commandHandlingInTextField, diffMenuState } from './menu-bar.ts'

test.each([
  ['edit.undo', 'accelerator', 'dom', false, 'native'],
  ['object.group', 'menu', 'dom', false, 'run'],
  ['object.group', 'accelerator', 'dom', false, 'drop'],
  ['object.group', 'accelerator', 'canvas-text', false, 'run'],
  ['object.group', 'accelerator', 'canvas-text', true, 'drop'],
  ['view.rulers', 'accelerator', 'canvas-text', false, 'drop'],
] as const)('%s from the %s in %s text (blocked: %s): %s', (id, source, field, blocked, who) => {
  // Shift+R types a letter, so it has to stay with the text, whereas a shortcut with the primary
  // modifier can run.
  const forget = registerCommands([
    { id: 'object.group', label: '', run: () => {}, keys: [{ code: 'KeyG', mod: true }] },
    { id: 'view.rulers', label: '', run: () => {}, keys: [{ code: 'KeyR', shift: true }] },
  ])
  expect(commandHandlingInTextField(id, source, field, blocked)).toBe(who)
  forget()
})

test('sends only changed entries to the menu bar', () => {
  const first = { enabled: { a: true, b: false }, checked: { c: true } }
  expect(diffMenuState(null, first)).toEqual(first)
  expect(diffMenuState(first, { ...first })).toBeNull()
  // `b` is missing from the new state and isn't reported, because only entries of the new state
  // are compared.
  expect(diffMenuState(first, { enabled: { a: false }, checked: { c: true } })).toEqual({
    enabled: { a: false },
  })
})

test('disables all menu entries when the editor closes, for example because the user lost access to the file', () => {
  // Detaching cancels its animation frame even if none was requested.
  vi.stubGlobal('cancelAnimationFrame', () => {})
  const forget = registerCommands([{ id: 'file.duplicate', label: '', run: () => {} }])
  const on = () => () => {}
  const ed = { engine: { on }, store: { subscribe: on }, ui: { subscribe: on, get: () => ({}) } }
  let offered: MenuStatePatch['enabled'] = {}
  const setState = ({ enabled }: MenuStatePatch) => {
    // Each patch holds only changed entries, so they are merged to get what the menu bar shows.
    offered = { ...offered, ...enabled }
  }
  const menu = { onCommand: on, setState } as unknown as EditorBridge['menu']
  const detach = attachMenuBar(ed as unknown as EditorController, menu)
  // Attaching publishes the first state at once, without waiting for a frame.
  expect(offered['file.duplicate']).toBe(true)
  detach()
  expect(Object.values(offered)).not.toContain(true)
  forget()
  vi.unstubAllGlobals()
})
