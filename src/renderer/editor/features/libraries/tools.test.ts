import { expect, test } from 'vitest'
import { createTestAgent } from '../../agents/tools/fixture.ts'
import { registerFeature } from '../../registry.ts'
import { tools } from './tools.ts'

const KIT = { version: 1, assets: [{ key: 'k', kind: 'COMPONENT', name: 'Button', dependencyOnly: false }] }

test('agents list, add and remove libraries, and get an error for anything that is missing', async () => {
  // Registers the tools under test as a feature, which is how the agent finds them; the returned
  // function takes the registration back.
  const forget = registerFeature('libraries', { tools: async () => tools })
  const { ed, json, text } = await createTestAgent()
  // Plays the part of the file's record of enabled libraries: the source below reads and changes
  // it, and the last check looks at it directly.
  const enabled = new Set<string>()
  Object.assign(ed.source, {
    libraries: {
      libraryKey: 'file',
      inDrafts: () => true,
      enabled: () => [...enabled],
      onChange: () => () => {},
      available: async () => [{ fileKey: 'kit', name: 'Kit' }],
      record: async () => null,
      org: async () => null,
      fileName: async () => 'Kit',
      version: async () => KIT,
      payloads: async () => [],
      setEnabled: async (key: string, on: boolean) => void (on ? enabled.add(key) : enabled.delete(key)),
    },
  })
  expect(await json('get_libraries')).toMatchObject({
    enabled: [],
    available: [{ fileKey: 'kit' }],
    updates: [],
  })
  // The manifest's version and the dependencyOnly flag don't reach the agent.
  expect((await json('get_libraries', { assets: 'kit' })).assets).toEqual([
    { key: 'k', kind: 'COMPONENT', name: 'Button' },
  ])
  expect(await text('set_library_enabled', { library: 'other' })).toContain('No library other')
  await json('set_library_enabled', { library: 'kit' })
  // The library is enabled but nothing from it has been imported, so inUse is empty.
  expect((await json('get_libraries')).enabled).toMatchObject([{ fileKey: 'kit', name: 'Kit', inUse: [] }])
  expect(await text('insert_library_component', { library: 'kit', key: 'x' })).toContain(
    'No component x in kit',
  )
  expect(await text('accept_library_updates')).toBe('There are no updates to take.')
  expect(await text('swap_library', { from: 'kit', to: 'kit' })).toBe('from, to: two libraries.')
  // The source reports that the file is in Drafts, so the call ends before a draft is made.
  expect(await text('publish_library')).toContain('Drafts')
  await json('set_library_enabled', { library: 'kit', enabled: false })
  expect(enabled.size).toBe(0)
  forget()
})
