/*
 * Tests the agent tools for exporting, versions and sharing through the results and messages that
 * an agent gets. The first two tests register a feature with its tools, call them by name through
 * a test agent and remove the registration at the end. The sharing test calls its tool directly,
 * with a fake service that records what it is asked to do.
 */
import { expect, test, vi } from 'vitest'
import { createTestAgent } from '../../agents/tools/fixture.ts'
import { registerFeature } from '../../registry.ts'
import { createShareTool } from '../sharing/tools.ts'
import { tools as versions } from '../versions/tools.ts'
import { tools } from './tools.ts'

test('exports layers and whole pages, even if another page is shown', async () => {
  const forget = registerFeature('export', { tools: async () => tools })
  const { call, json, text } = await createTestAgent()
  const square = { type: 'RECTANGLE', name: 'Square', width: 10, height: 10, fills: '#FF0000' }
  // 0:9 is Page 2, which isn't the page being shown.
  const { created } = await json('create_nodes', { nodes: [square], parentId: '0:9' })
  // The same call exports a layer and a page. The lower-case format is accepted too.
  const { files, content } = await call('export_nodes', { nodeIds: [created[0].id, '0:9'], format: 'svg' })
  expect(content).toHaveLength(1)
  expect(files).toMatchObject([
    { name: 'Square.svg', mimeType: 'image/svg+xml' },
    { name: 'Page 2.svg', mimeType: 'image/svg+xml' },
  ])
  // The square is the only layer on the page, so the image of the page is as wide as the square.
  expect(new TextDecoder().decode(files![1]!.data)).toContain('width="10"')
  const nodeIds = [created[0].id]
  expect(await text('export_nodes', { nodeIds, format: 'GIF' })).toBe('format: PNG, JPG, SVG or PDF.')
  expect(await text('export_nodes', { nodeIds, scale: 'big' })).toContain('(got "big")')
  expect(await text('export_nodes', { nodeIds, useNodeSettings: true })).toContain('None of these layers')
  // One setting of each kind: the SVG is exported, while the MP4 is reported as failed without
  // stopping the call.
  const film = { exportSettings: [{ imageType: 'MP4' }, { imageType: 'SVG' }] }
  await json('set_properties', { nodeIds, properties: film })
  expect(await json('export_nodes', { nodeIds, useNodeSettings: true })).toMatchObject({
    exported: [{ name: 'Square.svg' }],
    failed: ['Square: MP4 is made by export_animation'],
  })
  expect(await text('export_nodes', { nodeIds: ['0:1'] })).toBe('The page Page 1 is empty.')
  // export_nodes ignores repeated ids, so eleven separate copies are needed to exceed the limit of
  // 10 files.
  const many = await json('duplicate_nodes', { nodeIds: Array(11).fill(created[0].id) })
  const ids = many.copies.map(({ id }: { id: string }) => id)
  expect(await text('export_nodes', { nodeIds: ids })).toContain('at most 10 files')
  forget()
})

test('lists versions, and saves pending edits before creating one', async () => {
  const forget = registerFeature('versions', { tools: async () => versions })
  const { ed, json, text } = await createTestAgent()
  // Gives v0 and v2 as named versions and v1 as an autosave.
  const list = ['named', 'autosave', 'named'].map((kind, i) => ({
    id: `v${i}`,
    kind,
    title: null,
    createdAt: i,
  }))
  const order: string[] = []
  Object.assign(ed.source, {
    listVersions: async () => list,
    saveVersion: async (input: object) => {
      order.push('save')
      return { id: 'new', kind: 'named', createdAt: 9, ...input }
    },
    restoreVersion: undefined,
  })
  // Records the flush in the same list as the save, so that their order can be compared.
  vi.spyOn(ed, 'flush').mockImplementation(async () => void order.push('flush'))
  // Two versions are named, but only v0 comes back: a limit of 0 still returns one version.
  expect((await json('list_versions', { named: true, limit: 0 })).versions).toMatchObject([{ id: 'v0' }])
  expect((await json('save_version', { title: 'x'.repeat(300) })).saved.title).toHaveLength(200)
  expect(order).toEqual(['flush', 'save'])
  // An unknown id is reported even though restoring isn't supported here. Only a known id gets the
  // message about that.
  expect(await text('restore_version', { id: 'v7' })).toBe('No version v7 (list_versions lists them).')
  expect(await text('restore_version', { id: 'v1' })).toBe("Versions can't be restored here.")
  // copying a version requires the same permission as copying the file
  const duplicateVersion = vi.fn()
  Object.assign(ed.source, { duplicateVersion })
  ed.ui.set({ exportBlocked: true })
  expect(await text('restore_version', { id: 'v1', duplicate: true })).toContain(
    "doesn't allow viewers to copy",
  )
  // The refusal has to come before the source is called, not after a copy has been made.
  expect(duplicateVersion).not.toHaveBeenCalled()
  forget()
})

test('shares a file only with complete email addresses', async () => {
  const { env } = await createTestAgent()
  Object.assign(env.ed.source, { fileKey: 'file' })
  const done: unknown[] = []
  // Each call adds its arguments to the list. Looking up people fails on purpose, and sharing has
  // to work regardless.
  const share = createShareTool(() => ({
    invite: async (...given) => (done.push(given), []),
    setLinkAccess: async (...given) => (done.push(given), {}) as never,
    fileInfo: async () => ({ name: 'File' }) as never,
    people: () => Promise.reject(new Error('offline')),
  }))
  // The spaces around the address are removed, and the role owner is lowered to viewer.
  await share(env, { invite: { email: ' a@b.co ', role: 'owner' }, linkAccess: 'viewer' })
  expect(done).toEqual([
    ['file', 'a@b.co', 'viewer'],
    ['file', 'viewer'],
  ])
  // These have no dot in the domain, a space in the name, and no address at all.
  for (const email of ['a@b', 'a b@c.de', undefined])
    await expect(share(env, { invite: { email } })).rejects.toThrow('invite.email: an email address.')
  // The invitation is valid, but the link access isn't. The list stays at 2 entries, so everything
  // is checked before anyone is invited.
  await expect(share(env, { invite: { email: 'a@b.co' }, linkAccess: 'all' })).rejects.toThrow('linkAccess: ')
  expect(done).toHaveLength(2)
})
