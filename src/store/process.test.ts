import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { bundleStore, StoreHost } from '../../scripts/bench/_store-process.ts'
import { NodeTable } from '../shared/document/index.ts'
import { decodeMessage, encodeMessage } from '../shared/schema/index.ts'
import type { OpenedFile } from '../shared/store/index.ts'

let entry = ''
const folder = mkdtempSync(join(tmpdir(), 'process-'))
beforeAll(async () => {
  entry = await bundleStore('src/store/main.ts')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const layer = (sessionID: number, localID: number) =>
  encodeMessage({
    type: 'NODE_CHANGES',
    sessionID,
    ackID: 0,
    nodeChanges: [{ guid: { sessionID, localID }, phase: 'CREATED', type: 'ELLIPSE', name: `${localID}` }],
  })

function tableOf(opened: OpenedFile): NodeTable {
  const table = NodeTable.fromMessage(decodeMessage(opened.snapshot))
  for (const { message } of opened.journal) table.apply(decodeMessage(message))
  return table
}

test('an editing page and a viewing page have the same document after the store was killed twice', async () => {
  const host = new StoreHost(entry, join(folder, 'watched'))
  await host.start()
  const [typist, watcher] = [host.connectClient(), host.connectClient()]
  const { fileKey } = await host.main.workspace.createFile({ name: 'Shared' })
  const { sessionID } = await typist.files.open(fileKey, { mode: 'edit' })
  const opened = await watcher.files.open(fileKey)
  const table = tableOf(opened)
  const heard: number[] = []
  watcher.files.subscribe(fileKey, opened.headSeq, (change) => {
    heard.push(change.seq)
    table.apply(decodeMessage(change.message))
  })
  const acknowledged: Promise<unknown>[] = []
  for (let batchSeq = 1; batchSeq <= 600; batchSeq++) {
    const message = layer(sessionID, batchSeq)
    acknowledged.push(typist.files.append(fileKey, { sessionID, batchSeq, kind: 'edit', message }))
    if (batchSeq % 20 === 0) await new Promise((resolve) => setTimeout(resolve, 2))
    if (batchSeq === 200 || batchSeq === 400) {
      await host.kill()
      await host.start()
    }
  }
  await Promise.all(acknowledged)
  await expect.poll(() => heard.length, { timeout: 5000 }).toBe(600)
  expect(heard).toEqual(Array.from({ length: 600 }, (_, i) => i + 1))
  expect(table.toMessage()).toEqual(tableOf(await host.main.files.open(fileKey)).toMessage())
  await host.stop()
})

test('files that a page opens at the same time each get their own snapshot, sent ahead of the response', async () => {
  const host = new StoreHost(entry, join(folder, 'ahead'))
  await host.start()
  const view = host.connectClient()
  const keys: string[] = []
  for (const name of ['Edited', 'Empty']) keys.push((await host.main.workspace.createFile({ name })).fileKey)
  const { sessionID, snapshot } = await view.files.open(keys[0]!, { mode: 'edit' })
  const table = NodeTable.fromMessage(decodeMessage(snapshot))
  table.apply(decodeMessage(layer(sessionID, 1)))
  await view.files.saveSnapshot(keys[0]!, {
    sessionID,
    headSeq: 0,
    message: encodeMessage(table.toMessage()),
  })
  await expect(view.files.open(keys[0]!, { mode: 'edit' })).rejects.toMatchObject({ code: 'already-open' })

  // the second request is answered first, since viewing a file needs no edit session
  const opened = await Promise.all([view.files.open(keys[1]!, { mode: 'edit' }), view.files.open(keys[0]!)])
  expect(opened.map((each) => tableOf(each).size)).toEqual([table.size - 1, table.size])
  await host.stop()
})

test('pages can’t call methods of the main process, and a workspace in use can’t be opened again', async () => {
  const host = new StoreHost(entry, join(folder, 'roles'))
  await host.start()
  const view = host.connectClient()
  await expect(view.store.info()).rejects.toMatchObject({
    code: 'forbidden',
    message: 'editor may not call store.info',
  })
  await expect(view.files.open('../../secret')).rejects.toMatchObject({ code: 'not-found' })
  expect(await host.main.store.info()).toMatchObject({ generation: 1, connections: 2 })

  // a page that disconnects while a file opens doesn't keep it locked
  const { fileKey } = await host.main.workspace.createFile({ name: 'Busy' })
  const hasty = host.connectClient()
  await hasty.workspace.listFolders()
  hasty.files.open(fileKey, { mode: 'edit' }).catch(() => {})
  hasty.close()
  await vi.waitFor(() => view.files.open(fileKey, { mode: 'edit' }), { timeout: 4000 })

  const second = new StoreHost(entry, join(folder, 'roles'))
  await expect(second.start()).rejects.toThrow(`in use by another process (pid ${host.child.pid})`)
  await host.stop()
})
