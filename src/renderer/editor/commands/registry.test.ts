/*
 * Registers six dummy commands and checks, for several states of the UI, that those acting on the
 * canvas are disabled for the user while something covers it, yet can still be applied to the
 * file.
 */
import { afterAll, expect, test } from 'vitest'
import type { EditorController } from '../controller/controller.ts'
import { type EditorUiState, initialUiState } from '../controller/ui-state.ts'
import { canApply, isEnabled, registerCommands, requireCommand } from './registry.ts'

const ids = ['edit.cut', 'edit.undo', 'object.group', 'file.save', 'view.toggle-ui', 'tool.actions']
const forget = registerCommands(ids.map((id) => ({ id, label: id, run: () => {} })))
afterAll(forget)

test('disables commands for the canvas while something hides it', () => {
  const enabled = (ui: Partial<EditorUiState>) => {
    const now = { ...initialUiState('Poster'), ...ui }
    // The dummy commands have no `enabled` of their own and the engine isn't destroyed, so
    // differences in the result come from the UI state alone.
    const ed = { engine: { destroyed: false }, ui: { get: () => now } } as unknown as EditorController
    expect(ids.every((id) => canApply(ed, requireCommand(id)))).toBe(true)
    return ids.filter((id) => isEnabled(ed, requireCommand(id)))
  }
  // `tool.actions` has the prefix of a canvas command but is exempt, so it stays enabled.
  const elsewhere = ['file.save', 'view.toggle-ui', 'tool.actions']
  expect(enabled({})).toEqual(ids)
  expect(enabled({ presenting: { page: '0:1' } })).toEqual(elsewhere)
  expect(enabled({ railTab: 'brands' })).toEqual(elsewhere)
  expect(enabled({ versionDialog: 'history', historyVersion: 'v1' })).toEqual(elsewhere)
  // The canvas is visible next to the list of versions. The variables are shown instead of the brands, and don't cover
  // the canvas.
  expect(enabled({ versionDialog: 'history', historyVersion: null })).toEqual(ids)
  expect(enabled({ railTab: 'brands', variablesOpen: true })).toEqual(ids)
})
