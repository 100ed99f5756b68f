import { expect, test } from 'vitest'
import type { PluginReference } from '../../../../shared/plugins/plugin-lists.ts'
import { StoreError } from '../../../../shared/store/index.ts'
import { loadPublishedPlugin } from './organisation-plugins.ts'

const FIRST: PluginReference = {
  id: 'p',
  name: 'Lint',
  kind: 'plugin',
  source: { type: 'private', orgId: 'o', version: 1 },
  editorTypes: ['vuzir'],
}

/**
 * Returns the version that is loaded for a plugin. `listed` is the version in the organisation's list, or null if the
 * list can't be read. `here` contains the versions that can be loaded. `current` is the version that the service
 * reports as current in its error.
 */
const versionRun = async (listed: number | null, here: readonly number[], current?: number) => {
  const plugins = {
    async listPrivate() {
      if (listed === null) throw new StoreError('offline', 'away')
      return [{ id: 'p', version: listed }]
    },
    async bundle(_: string, version: number) {
      if (here.includes(version)) return {}
      throw new StoreError('conflict', `no version ${version}`, current ? { current } : undefined)
    },
  }
  const { ref } = await loadPublishedPlugin(plugins as never, FIRST)
  return ref.source.type === 'private' && ref.source.version
}

test.each([
  ['the current version, although an older one is stored', 2, [1, 2], undefined, 2],
  ['the stored version if the current one can’t be loaded', 2, [1], undefined, 1],
  ['the stored version if the list can’t be read', null, [1], undefined, 1],
  ['the version that the service names as current', 2, [3], 3, 3],
])('loads %s', async (_, listed, here, current, version) => {
  expect(await versionRun(listed, here, current)).toBe(version)
})

test('if no version can be loaded, reports the error for the current one', async () => {
  await expect(versionRun(2, [])).rejects.toThrow('no version 2')
})

test('refuses to load a plugin that the organisation has removed, although its files are still stored', async () => {
  const plugins = { listPrivate: async () => [], bundle: async () => ({}) }
  await expect(loadPublishedPlugin(plugins as never, FIRST)).rejects.toThrow('Your organization removed it')
})
