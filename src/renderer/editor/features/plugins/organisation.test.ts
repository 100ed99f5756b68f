/*
 * Checks which version of an organisation's plugin loadPublished settles on. A stub service lists
 * one version, or fails as if offline, and loads only the chosen versions. The tests read the
 * version from the returned reference, or match the error.
 */
import { expect, test } from 'vitest'
import type { PluginRef } from '../../../../shared/plugins/ref.ts'
import { StoreError } from '../../../../shared/store/index.ts'
import { loadPublished } from './organisation.ts'

/**
 * Version 1 is what the runs fall back to when the listed version fails or the list can't be read.
 */
const FIRST: PluginRef = {
  id: 'p',
  name: 'Lint',
  kind: 'plugin',
  source: { type: 'private', orgId: 'o', version: 1 },
  editorTypes: ['vuzir'],
}

/** `listed`: what the organisation's list says; `here`: the versions that load. */
const versionRun = async (listed: number | null, here: readonly number[], current?: number) => {
  const plugins = {
    async listPrivate() {
      if (listed === null) throw new StoreError('offline', 'away')
      return [{ id: 'p', version: listed }]
    },
    // A version outside `here` fails with a conflict, which carries `current` only if the test
    // gives one.
    async bundle(_: string, version: number) {
      if (here.includes(version)) return {}
      throw new StoreError('conflict', `no version ${version}`, current ? { current } : undefined)
    },
  }
  const { ref } = await loadPublished(plugins as never, FIRST)
  return ref.source.type === 'private' && ref.source.version
}

// In the last row, version 2 is listed but fails, and the error's `current: 3` leads to version 3.
test.each([
  ['the current version, though an older one lies here', 2, [1, 2], undefined, 2],
  ['the one that lies here where the current one does not load', 2, [1], undefined, 1],
  ['the one that lies here without a list', null, [1], undefined, 1],
  ['the one that the service names', 2, [3], 3, 3],
])('a plugin of a list runs as %s', async (_, listed, here, current, version) => {
  expect(await versionRun(listed, here, current)).toBe(version)
})

test('what loads in no version says why the current one did not', async () => {
  await expect(versionRun(2, [])).rejects.toThrow('no version 2')
})

test('what the organisation removed runs no more, though its files lie here', async () => {
  // Any version would load here, so the rejection can only come from the empty list.
  const plugins = { listPrivate: async () => [], bundle: async () => ({}) }
  await expect(loadPublished(plugins as never, FIRST)).rejects.toThrow('Your organization removed it')
})
