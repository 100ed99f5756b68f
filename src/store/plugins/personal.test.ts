import { expect, test } from 'vitest'
import { PersonalPlugins } from './personal.ts'

const plugin = (id: string, name = id) => ({
  id,
  name,
  kind: 'plugin' as const,
  source: { type: 'development' as const, path: `/${id}/manifest.json` },
  editorTypes: ['vuzir' as const],
})

test('saved and recently used plugins are still listed after a restart', async () => {
  let record: unknown = {
    v: 1,
    saved: [{ id: 'broken' }],
    recents: [],
    published: { a: '1234567890123456789', b: '../x' },
  }
  let events = 0
  const open = () => {
    const plugins = new PersonalPlugins({
      load: async () => record,
      save: async (next) => void (record = JSON.parse(JSON.stringify(next))),
    })
    plugins.events.on(() => events++)
    return plugins.createRepository()
  }
  const api = open()
  await Promise.all([
    api.setSaved(plugin('a'), true),
    api.ranRecently(plugin('b')),
    api.ranRecently(plugin('a', 'New name')),
  ])
  await api.setSaved(plugin('never'), false)
  expect(events).toBe(3)
  const { saved, recents } = await open().local()
  expect([saved.map(({ name }) => name), recents.map(({ id }) => id)]).toEqual([['New name'], ['a', 'b']])
  expect(record).toMatchObject({ published: { a: '1234567890123456789' } })
  await expect(api.setSaved({ id: '' } as never, true)).rejects.toMatchObject({ code: 'invalid' })
  await expect(api.listPrivate('org')).rejects.toMatchObject({ code: 'unavailable' })
})
