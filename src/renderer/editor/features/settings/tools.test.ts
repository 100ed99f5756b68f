/*
 * Runs the agent tools for settings, dev mode and plugins against a test editor. The three
 * features are registered before the tests and removed after them, and most tests call the tools
 * by name through the helpers from `createTestAgent`, comparing JSON answers or the text of a
 * refusal. The plugin service is a stub whose `run` just records its calls, so no plugin is
 * executed.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ToolEnv } from '../../agents/calls/tool-env.ts'
import { createTestAgent } from '../../agents/tools/fixture.ts'
import { registerFeature } from '../../registry.ts'
import { tools as devMode } from '../dev-mode/tools.ts'
import { createPluginTools } from '../plugins/tools.ts'
import { tools } from './tools.ts'

const started = vi.fn(async () => ({}) as never)
const service = {
  entries: () => [
    { ref: { id: 'a1', name: 'Palette', kind: 'plugin', source: { type: 'organization' } }, disabled: null },
    {
      ref: { id: 'b2', name: 'Broken', kind: 'plugin', source: { type: 'organization' } },
      disabled: 'No code',
    },
  ],
  // Both plugins get this menu. The separator and the submenu 'More' mustn't be listed as
  // commands, only the entry nested in it.
  manifestOf: () => ({
    menu: [{ separator: true }, { name: 'More', menu: [{ name: 'Make', command: 'make' }] }],
  }),
  run: started,
}

// No media query matches, so the results don't depend on the system's theme.
vi.stubGlobal('matchMedia', () => ({ matches: false }))

const forget: (() => void)[] = []
beforeAll(() => {
  forget.push(
    registerFeature('settings', { tools: async () => tools }),
    registerFeature('dev-mode', { tools: async () => devMode }),
    registerFeature('plugins', { tools: async () => createPluginTools(() => service as never) }),
  )
})
afterAll(() => {
  for (const each of forget) each()
})

test('changes settings by their names, but not those that protect the user’s data', async () => {
  const { ed, json, text } = await createTestAgent()
  // Returns the answer as text, which for an invalid value is the message of the refusal.
  const set = (key: string, value: unknown) => text('set_app_setting', { key, value })
  await set('view.rulers', true)
  await set('view.comments', false)
  await set('preferences.smartQuotes', false)
  // The setting is 'view.comments', but the state holds the opposite in `commentsHidden`, so false
  // is stored as true.
  expect(ed.ui.get()).toMatchObject({ rulers: true, commentsHidden: true, smartQuotes: false })
  const settings = await json('get_app_settings')
  expect(settings).toMatchObject({ language: 'en', mode: 'design', view: { 'view.comments': false } })
  expect(await set('theme', 'blue')).toBe('theme: "light", "dark" or "system".')
  expect(await set('mode', 'sleep')).toMatch(/^mode: one of design, /)
  // One distance out of range is enough to refuse the pair.
  expect(await set('nudge', { small: 0, big: 10 })).toContain('0 < n ≤ 1000')
  // Plain objects inherit `toString` and `constructor`, so these cases would fail if a lookup
  // accepted inherited names.
  expect(await set('preferences.toString', true)).toContain('No preference toString')
  expect(await set('view.rulers', 'yes')).toBe('view.rulers: true or false.')
  // The capital letter checks that protected names are recognized regardless of case.
  expect(await set('Providers.openai', 'x')).toContain("isn't a setting an agent can change")
  expect(await set('constructor', 1)).toContain('No setting constructor')
})

test('marks frames as ready for development, but not layers inside them', async () => {
  const { ed, json, text } = await createTestAgent()
  const { created, nodes } = await json('create_nodes', {
    nodes: [{ type: 'FRAME', name: 'Screen', children: [{ type: 'FRAME', name: 'Inner' }] }],
  })
  const nodeId = created[0].id
  // The status may be written in lower case with spaces. The answer has the normalized form, while
  // the document stores it as 'BUILD'.
  const done = await json('set_dev_status', { nodeId, status: 'ready for dev' })
  expect(done).toEqual({ status: 'READY_FOR_DEV', nodes: [nodeId] })
  expect(ed.engine.readNode(nodeId)?.sectionStatusInfo?.status).toBe('BUILD')
  const inner = nodes.find(({ name }: { name: string }) => name === 'Inner').nodeId
  expect(await text('set_dev_status', { nodeId: inner, status: 'COMPLETED' })).toContain(`${inner}: a status`)
  expect(await text('set_dev_status', { nodeId, status: 'later' })).toMatch(/^status: /)
})

test('a version saved with a status is part of the agent’s answer, even if the user changes something in the meantime', async () => {
  const { ed, turns, json } = await createTestAgent()
  const { created } = await json('create_nodes', { nodes: [{ type: 'FRAME' }, { type: 'FRAME' }] })
  const [nodeId, other] = created.map(({ id }: { id: string }) => id)
  // Stands for a user who renames another frame while the version is being saved: the rename
  // happens before the save resolves.
  ed.source.saveVersion = async () => {
    await ed.whenFree()
    ed.setProps([other], { name: 'Theirs' }, 'Rename')
    return { id: 'version-1' } as never
  }
  // The tool is called directly with an environment of its own, so that its writes belong to the
  // turn 'answer', which the test can finish and undo.
  const env: ToolEnv = {
    ed,
    isOneStep: true,
    write: (_label, fn, refs) => turns.write('answer', 'Agent', fn, { refs }),
  }
  await devMode.set_dev_status!(env, { nodeId, status: 'COMPLETED' })
  turns.finishTurn('answer')
  // Nothing counts as overwritten, since the rename concerned a different frame from the one with
  // the status.
  expect(turns.get('answer')).toMatchObject({ state: 'applied', overwritten: [] })
  const data = () => JSON.stringify(ed.engine.readNode(nodeId)?.pluginData ?? [])
  // This undo takes back the user's rename alone: the name is 'Frame' again, but the version's id
  // is still in the other frame's plugin data.
  ed.engine.undo()
  expect([ed.engine.readNode(other)?.name, data()]).toEqual(['Frame', expect.stringContaining('version-1')])
  // Undoing the turn then empties the plugin data, so the version's id was written as part of the
  // turn.
  turns.undo('answer')
  expect(data()).toBe('[]')
})

test('runs a plugin by its name, with parameters', async () => {
  const { json, text } = await createTestAgent()
  const { plugins } = await json('list_plugins')
  expect(plugins[0]).toEqual({ id: 'a1', name: 'Palette', commands: [{ command: 'make', name: 'Make' }] })
  // The plugin is given by its name here, and the service is expected to receive the ref with the
  // id 'a1'.
  await json('run_plugin', { id: 'Palette', command: 'make', parameters: { colours: 3 } })
  expect(started).toHaveBeenCalledWith(expect.objectContaining({ id: 'a1' }), 'make', {
    parameters: { colours: 3 },
  })
  expect(await text('run_plugin', { id: 'b2' })).toBe("Broken can't run here: No code")
  expect(await text('run_plugin', { id: 'c3' })).toBe('No plugin c3 (list_plugins lists them).')
})
