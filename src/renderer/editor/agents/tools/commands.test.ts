/*
 * Tests the agent tools `run_command`, `list_commands` and `pathfinder` through a test agent. They
 * cover which commands run, how refusals are worded, and that the user's selection, undo state and
 * toasts are left alone. Each test calls `shapes` for its own agent and rectangles, while the
 * basic-commands feature is registered once for all of them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { takeToastMessages } from '../../controller/fixture.ts'
import { feature } from '../../features/basic-commands/index.ts'
import { registerFeature } from '../../registry.ts'
import { createTestAgent } from './fixture.ts'

/**
 * Does nothing at first, so that `afterAll` can call it even if registering fails.
 */
let forget = () => {}
beforeAll(() => {
  forget = registerFeature('basic-commands', feature)
})
afterAll(() => forget())

async function shapes() {
  const it = await createTestAgent()
  // The first two rectangles overlap, from 30 to 60. The third lies apart, from 200 to 260.
  const { created } = await it.json('create_nodes', {
    nodes: [0, 30, 200].map((x) => ({ type: 'RECTANGLE', x, y: 0, width: 60, height: 60 })),
  })
  return { ...it, ids: created.map(({ id }: { id: string }) => id) as string[] }
}

test('runs commands without changing the user’s selection', async () => {
  const { ed, json, ids } = await shapes()
  const [a, b, c] = ids as [string, string, string]
  // Selects a layer that the next three commands don't use, so that any change to the selection
  // would show.
  ed.engine.setSelection([c])
  const union = await json('run_command', { engineCommand: 'boolean_union', nodeIds: [a, b] })
  // The union reaches from 0 to 30 + 60, hence the width of 90.
  expect(union).toMatchObject({ ran: 'BOOLEAN_UNION', selection: [{ type: 'BOOLEAN_OPERATION', width: 90 }] })
  const component = await json('run_command', {
    command: 'object.create-component',
    nodeId: union.selection[0].id,
  })
  expect(component).toMatchObject({ label: 'Create component', selection: [{ type: 'COMPONENT' }] })
  const variant = await json('run_command', {
    command: 'object.add-variant',
    nodeId: component.selection[0].id,
  })
  expect(variant.selection).toHaveLength(1)
  expect(ed.selection).toEqual([c])
  expect(takeToastMessages()).toEqual([])
  // The copy covers 230 to 290 and so overlaps its original, which gives the pathfinder two shapes
  // to work on.
  const cut = await json('duplicate_nodes', { nodeIds: [c], x: 230 })
  const nodeIds = [c, cut.copies[0].id]
  expect(await json('pathfinder', { operation: 'minus back', nodeIds })).toMatchObject({
    ran: 'PATHFINDER_MINUS_BACK',
  })
})

test('rejects a command with the reason, without notifying the user', async () => {
  const { ed, text, ids } = await shapes()
  // Compared again at the end, to show that no refused call has added an undo step.
  const undo = ed.engine.undoState()
  const [nodeId] = ids
  expect(await text('run_command', { command: 'edit.undo' })).toBe(
    '"Undo" is not available to agents. It is for the user alone.',
  )
  const instead = {
    'theme.dark': 'set_app_setting',
    'text.bold': 'update_nodes',
    'file.rename': 'file_action',
  }
  for (const [command, tool] of Object.entries(instead))
    expect(await text('run_command', { command })).toContain(`Use ${tool}.`)
  expect(await text('run_command', { engineCommand: 'UNDO' })).toContain('for the user alone')
  expect(await text('run_command', { command: 'object.group' })).toBe(
    `"Group selection" is not available with no layers given — pass nodeIds (disabled in the app's menus).`,
  )
  expect(await text('run_command', { command: 'vector.union', nodeId })).toContain(
    `not available for ${nodeId}`,
  )
  // This name passes the tool's own checks, so the refusal comes from the engine.
  expect(await text('run_command', { engineCommand: 'BOOLEAN_UNION' })).toMatch(/^BOOLEAN_UNION was refused/)
  expect(await text('run_command', { engineCommand: 'TOSTRING' })).toContain('No engine command')
  expect(await text('run_command', {})).toMatch(/^Give command/)
  expect(await text('pathfinder', { operation: 'union', nodeId })).toMatch(/^operation: one of DIVIDE/)
  expect(ed.engine.undoState()).toEqual(undo)
  expect(takeToastMessages()).toEqual([])
})

test('searches the commands and says which ones agents may run', async () => {
  const { ed, json, ids } = await shapes()
  const { engineCommands, editorCommands } = await json('list_commands', { query: 'union' })
  expect(engineCommands.map(({ name }: { name: string }) => name)).toContain('BOOLEAN_UNION')
  expect(editorCommands).toMatchObject([{ id: 'vector.union', enabled: false }])
  // In a search by words, "of" is too short to count, and the name contains two of the other three
  // words.
  const loose = await json('list_commands', { query: 'Boolean union of shapes' })
  expect(loose.engineCommands.map(({ name }: { name: string }) => name)).toEqual(['BOOLEAN_UNION'])
  // No word matches here, so the best score must not count as a match when it is zero.
  expect((await json('list_commands', { query: 'xyzzy' })).engineCommands).toEqual([])
  ed.engine.setSelection(ids)
  const all = (await json('list_commands')).editorCommands as { id: string; enabled: boolean }[]
  const state = new Map(all.map(({ id, enabled }) => [id, enabled]))
  expect(state.get('vector.union')).toBe(true)
  expect([state.get('edit.undo'), state.get('edit.copy-link'), state.get('view.zoom-fit')]).toEqual([
    ...[false, false, false],
  ])
  // The exact comparison also checks that a view command's reply has no `selection`.
  expect(await json('run_command', { command: 'view.rulers' })).toEqual({
    ran: 'view.rulers',
    label: 'Rulers',
  })
  expect(ed.ui.get().rulers).toBe(true)
})
