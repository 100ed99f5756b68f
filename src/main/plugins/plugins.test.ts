/*
 * Runs plugin creation, path checks and per-plugin storage against real files on disk. Every test
 * works in a fresh temporary folder that holds both the made-up plugins and whatever the tested
 * classes store. Permanence is checked by building a second instance on the same folder, which
 * can't know anything from the first one's memory.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { TemplateId } from '../../shared/plugins/plugin-calls.ts'
import { ClientStorage } from './client-storage.ts'
import { DevelopmentPlugins } from './development.ts'
import { createPluginFiles } from './templates.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'mirelo-plugin-files-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Returns the manifest's path even if no manifest was passed in. A second call with the same name
 * overwrites files in the same folder and leaves its other files in place.
 */
function write(files: Record<string, string>, name = 'made') {
  const own = join(folder, name)
  mkdirSync(own, { recursive: true })
  for (const [file, text] of Object.entries(files)) writeFileSync(join(own, file), text)
  return join(own, 'manifest.json')
}

const TEMPLATES: TemplateId[] = ['default', 'run-once', 'custom-ui', 'inspect', 'codegen']

test.each(TEMPLATES)('the template %s creates a complete plugin', async (template) => {
  const plugins = new DevelopmentPlugins(folder)
  const { plugin, manifest, warnings } = await plugins.add(write(createPluginFiles(template, 'Mine')))
  expect([plugin.name, manifest.id.length, warnings]).toEqual(['Mine', 19, []])
  const { code } = await plugins.read(plugin.id)
  // `new Function` only parses the code and doesn't run it, so it doesn't matter that the global
  // `vuzir` is missing here.
  expect(() => new Function(code)).not.toThrow()
  // the list is stored on disk, so a second instance returns it too
  expect(await new DevelopmentPlugins(folder).list()).toEqual([plugin])
})

test('rejects plugin files outside the plugin’s folder', async () => {
  writeFileSync(join(folder, 'secret'), 'secret')
  const plugins = new DevelopmentPlugins(folder)
  const add = (main: string) => {
    const files = createPluginFiles('default', 'Mine')
    const manifest = { ...JSON.parse(files['manifest.json']!), main }
    return plugins.add(write({ 'manifest.json': JSON.stringify(manifest) }))
  }
  // Seen from the folder `made`, this path leads to the file written above. It exists, so the
  // rejection can't come from a missing file.
  await expect(add('../secret')).rejects.toThrow()
  await expect(add(join(folder, 'secret'))).rejects.toThrow()
  write({})
  // The link itself lies inside the plugin's folder and only its target is outside, so a check of
  // the path's text alone would let it through.
  symlinkSync(join(folder, 'secret'), join(folder, 'made/link.js'))
  await expect(add('link.js')).rejects.toThrow('isn’t inside')
  expect(await plugins.list()).toEqual([])
})

test('stores the data of each plugin separately and permanently', async () => {
  const value = { text: 'é', bytes: new Uint8Array([1, 2, 255]), $bytes: 'no bytes', list: [1, null, true] }
  const storage = new ClientStorage(folder)
  // simultaneous calls take effect in their order
  const writes = [1, 2, value].map((each) =>
    storage.call({ pluginId: 'a', op: 'set', key: '__proto__', value: each }),
  )
  await Promise.all(writes)
  const later = new ClientStorage(folder)
  // Only the last of the three writes may remain. On a plain object, assigning to `__proto__`
  // would change the prototype instead of adding a key, so this name shows that any key is stored
  // as data.
  expect(await later.call({ pluginId: 'a', op: 'get', key: '__proto__' })).toEqual(value)
  expect(await later.call({ pluginId: 'a', op: 'keys' })).toEqual(['__proto__'])
  expect(await later.call({ pluginId: 'b', op: 'keys' })).toEqual([])
  await later.call({ pluginId: 'a', op: 'delete', key: '__proto__' })
  // Deleting the last key removes the storage file too, and listing the keys of `b` didn't create
  // one.
  expect(readdirSync(folder)).toEqual([])
})

test('rejects values that exceed a plugin’s quota, and keeps the existing data', async () => {
  const storage = new ClientStorage(folder, 100)
  const set = (key: string, length: number) =>
    storage.call({ pluginId: 'a', op: 'set', key, value: 'x'.repeat(length) })
  await set('a', 80)
  await expect(set('b', 30)).rejects.toThrow('storage')
  // With a quota of 100, this fits only if the old 80 characters of the same key no longer count,
  // since 80 + 90 would be 170.
  await set('a', 90)
  expect(await storage.call({ pluginId: 'a', op: 'get', key: 'a' })).toHaveLength(90)
})

test('renames a damaged storage file instead of deleting it', async () => {
  const storage = new ClientStorage(folder)
  await storage.call({ pluginId: 'a', op: 'set', key: 'a', value: 1 })
  const [file] = readdirSync(folder)
  writeFileSync(join(folder, file!), '{"a": 1')
  // A new instance is needed here, because the first one could still answer from memory.
  expect(await new ClientStorage(folder).call({ pluginId: 'a', op: 'get', key: 'a' })).toBeUndefined()
  expect(readdirSync(folder)).toEqual([`${file}.broken`])
})
