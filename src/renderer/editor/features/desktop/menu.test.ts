/*
 * Checks which menu commands a text field keeps, runs or drops, and that a menu patch holds only
 * differences.
 */
import { expect, test } from 'vitest'
import { registerCommands } from '../../commands/index.ts'
import { menuCommandInField, menuPatch } from './menu.ts'

test.each([
  ['edit.undo', 'accelerator', 'dom', false, 'native'],
  ['object.group', 'menu', 'dom', false, 'run'],
  ['object.group', 'accelerator', 'dom', false, 'drop'],
  ['object.group', 'accelerator', 'canvas-text', false, 'run'],
  ['object.group', 'accelerator', 'canvas-text', true, 'drop'],
  ['view.rulers', 'accelerator', 'canvas-text', false, 'drop'],
] as const)('%s from the %s in %s text (blocked: %s): %s', (id, source, field, blocked, who) => {
  // The two shortcuts differ in their modifier: on canvas text, the one with `mod` runs unless
  // blocked, while Shift+R is dropped.
  const forget = registerCommands([
    { id: 'object.group', label: '', run: () => {}, keys: [{ code: 'KeyG', mod: true }] },
    { id: 'view.rulers', label: '', run: () => {}, keys: [{ code: 'KeyR', shift: true }] },
  ])
  expect(menuCommandInField(id, source, field, blocked)).toBe(who)
  forget()
})

test('only what changed crosses to the menu bar', () => {
  const first = { enabled: { a: true, b: false }, checked: { c: true } }
  // Without a previous state, everything counts as changed.
  expect(menuPatch(null, first)).toEqual(first)
  expect(menuPatch(first, { ...first })).toBeNull()
  // `checked` is equal in both states, so the patch leaves it out, as it does the absent `b`.
  expect(menuPatch(first, { enabled: { a: false }, checked: { c: true } })).toEqual({ enabled: { a: false } })
})
