import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { AgentChat } from '../../shared/agents/chats.ts'
import { createChatFileStorage } from './disk.ts'
import { createChatsService } from './service.ts'

const folders: string[] = []
afterEach(async () => {
  for (const folder of folders.splice(0)) await rm(folder, { recursive: true })
})

async function service() {
  const root = await mkdtemp(join(tmpdir(), 'chats-'))
  folders.push(root)
  const checkFile = (fileKey: string) => {
    if (fileKey !== 'file') throw new Error('No such file')
  }
  const chats = createChatsService({ texts: createChatFileStorage(root, root), checkFile, log: () => {} })
  return { chats, folder: join(root, 'file', 'chats') }
}
const chat = (id: string, updatedAt: number): AgentChat => ({
  id,
  title: id,
  updatedAt,
  providerId: null,
  messages: [],
})

test('lists the newest chats first, and a damaged chat doesn’t affect the others', async () => {
  const { chats, folder } = await service()
  expect(await chats.list('file')).toEqual([])
  await Promise.all([1, 3, 2].map((n) => chats.save('file', chat(`c${n}`, n))))
  await writeFile(join(folder, 'c3.json'), '{"id":"c3","mess')
  expect((await chats.list('file')).map(({ id }) => id)).toEqual(['c2', 'c1'])
  expect((await readdir(folder)).some((name) => name.startsWith('c3.json.damaged'))).toBe(true)
  await chats.remove('file', 'c2')
  expect(await chats.list('file')).toEqual([chat('c1', 1)])
})

test('attachments are unused if no chat of any file mentions them, not even a damaged one', async () => {
  const { chats, folder } = await service()
  const path = (name: string) => `/work/c1/attachments/${name}`
  const attachments = [{ id: 'a', name: 'a', mime: 'image/png', size: 1, path: path('a-Ev.png') }]
  const messages = [{ id: 'm', role: 'user' as const, text: '', attachments }]
  await chats.save('file', { ...chat('c1', 1), messages })
  await writeFile(join(folder, 'c2.json.damaged-1'), `{"path":"${path('b-Plan.pdf')}"`)
  const kept = { c1: ['a-Ev.png', 'x-Ev.png'], c2: ['b-Plan.pdf'], c3: ['c.png'] }
  expect(await chats.unusedAttachments(kept)).toEqual({ c1: ['x-Ev.png'], c2: [], c3: ['c.png'] })
  expect(await chats.gone(Object.keys(kept))).toEqual(['c3'])
})

test('chat ids can’t point outside the folder', async () => {
  const { chats } = await service()
  await expect(chats.save('file', chat('../x', 1))).rejects.toThrow()
  await expect(chats.remove('file', '../../file')).rejects.toThrow()
  await expect(chats.list('other')).rejects.toThrow('No such file')
})
