/*
 * These tests build the plugin menus from a fake service and compare their labels, ids and results
 * of running an item. A test first registers what it needs, such as commands and a service lookup,
 * and keeps the returned functions in a shared list, which is worked off after each test. The
 * first test registers nothing, so it covers the state without a service.
 */
import { afterEach, expect, test } from 'vitest'
import type { MenuEntry } from '../../design/index.ts'
import { registerCommands } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { createFakePluginService, createTestPluginRef } from './fixture.ts'
import { canvasPluginsMenu, createPluginMenuItem, pluginsMenu, runPluginMenuItem } from './menus.ts'
import { registerPluginServiceLookup } from './service.ts'

const ed = { engine: { destroyed: false } } as EditorController

const ends: (() => void)[] = []
// `splice(0)` empties the list while reading it, so a function kept by one test isn't called again
// after the next.
afterEach(() => ends.splice(0).forEach((end) => void end()))

/** Returns the labels of menu entries, with submenus as nested lists. */
const shape = (entries: readonly MenuEntry[]): unknown[] =>
  entries.map((entry) =>
    entry === '-'
      ? '-'
      : 'header' in entry
        ? `# ${entry.header}`
        : entry.items
          ? [entry.label, ...shape(entry.items)]
          : entry.label,
  )

test('menus don’t mention plugins until a plugin service is provided', () => {
  expect(pluginsMenu(ed)).toBeNull()
  expect(canvasPluginsMenu(ed)).toBeNull()
  // The id has the right prefix, so the false comes from the absent service and not from the check
  // of the prefix.
  expect(runPluginMenuItem(ed, 'plugin-item:private:a:')).toBe(false)
})

test('the menu lists plugins by their origin', () => {
  // Menu lines whose command isn't registered are left out. That is why `stop-all`, `api-docs` and
  // others don't appear in the expected menu.
  const names = ['run-last', 'none', 'manage', 'manage-development', 'new', 'import']
  const command = (name: string) => ({ id: `plugins.${name}`, label: name, run() {} })
  ends.push(registerCommands(names.map(command)))
  const service = createFakePluginService({
    development: [
      { ref: createTestPluginRef('d', 'Mine', 'development'), disabled: 'Needs a newer version' },
    ],
    organization: [{ ref: createTestPluginRef('o', 'Ours'), disabled: null }],
    orgName: 'Acme',
    recents: [createTestPluginRef('o', 'Ours')],
  })
  ends.push(registerPluginServiceLookup(() => service))
  expect(shape(pluginsMenu(ed)!.items!)).toEqual([
    ...['# Recents', 'Ours', '-', 'run-last', '-', ['Saved plugins', 'none'], ['Acme', 'Ours']],
    // the only plugin in development can't run, so there is nothing to manage
    ...[['Development', 'Mine', '-', 'new', 'import', '-'], '-', 'manage'],
  ])
  // The width depends on the platform, 181 or 212, so the test only sets a lower bound that both
  // meet.
  expect(pluginsMenu(ed)?.width).toBeGreaterThan(100)
  expect(canvasPluginsMenu(ed)).not.toHaveProperty('width')
})

test('a plugin’s own menu runs its commands, even if their names contain special characters', () => {
  // The colon in this id, and the one in the command `x:y z`, would break the splitting of item
  // ids at `:` if they weren't encoded. The id becomes `a%3Ab`, the command `x%3Ay%20z`.
  const ref = createTestPluginRef('a:b', 'Fill')
  const menu = [
    { name: 'Texts', command: 'x:y z' },
    { separator: true as const },
    { name: 'More', menu: [{ name: 'Deep', command: 'deep' }] },
  ]
  const service = createFakePluginService({ saved: [ref] }, { 'a:b': { menu } })
  ends.push(registerPluginServiceLookup(() => service))
  const entry = createPluginMenuItem(service, ref)
  expect(shape([entry])).toEqual([['Fill', 'Texts', '-', ['More', 'Deep']]])
  const [first, , more] = entry.items as unknown as { id: string }[]
  // The separator counts as index 1, so the submenu after it ends in 2. Submenu ids keep the
  // plugin id unencoded, as they lack the prefix of runnable items and are never split.
  expect(more?.id).toBe('submenu:plugin:a:b:2')
  expect(runPluginMenuItem(ed, first!.id)).toBe(true)
  expect(service.ran).toEqual([['a:b', 'x:y z']])

  // a plugin that can't run here is a disabled item, which shows the reason
  expect(createPluginMenuItem(service, ref, 'Needs a newer version')).toMatchObject({
    disabled: true,
    hint: 'Needs a newer version',
  })
  // The plugin id matches the saved plugin, but the source type doesn't, and both must match.
  expect(runPluginMenuItem(ed, 'plugin-item:development:a%3Ab:')).toBe(false)
})
