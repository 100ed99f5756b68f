/*
 * Exercises the store's calls on a store connected to the cloud, with a cloud method replaced in
 * each test so that it can act or listen at that moment. Each test opens its store in a new
 * temporary directory, works through the calls of `store.api`, and shuts the store down before it
 * removes the directory.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { encodeMessage } from '../../shared/schema/index.ts'
import { LocalStore } from '../root.ts'
import { connectCloud } from './connect.ts'

test('emptying the trash spares what came into it, or left it, while the service was told', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  const { drafts } = await connectCloud(store)
  const { workspace } = store.api({})
  const make = async (name: string) => (await workspace.createFile({ name })).fileKey
  const [old, back, late] = [await make('Old'), await make('Back'), await make('Late')]
  // Late stays out of the trash for now, so only Old and Back are in it when `emptyTrash` begins.
  await workspace.trash({ files: [old, back] })
  drafts.deleteFirst = async () => {
    await workspace.restore({ files: [back] })
    await workspace.trash({ files: [late] })
  }
  await workspace.emptyTrash()
  expect([...store.ws.files.keys()].sort()).toEqual([back, late].sort())
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})

test('whoever answers for a page that went knows whether its changes came', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  const { renderers } = await connectCloud(store)
  const page = {}
  const { workspace, files } = store.api(page)
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  const { sessionID } = await files.open(fileKey, { mode: 'edit' })
  const heard: unknown[] = []
  // `saved` is the promise that `append` returns, handed over before the change is stored.
  renderers.changing = (file, owner, saved) => void heard.push(file, owner === page, saved)
  const message = encodeMessage({
    type: 'NODE_CHANGES',
    nodeChanges: [{ guid: { sessionID: 0, localID: 1 } }],
  })
  const batch = { sessionID, batchSeq: 1, kind: 'edit', message, wallClock: 0 } as const
  const { seq } = await files.append(fileKey, batch)
  // `Promise.all` passes the key and the boolean through and waits for `saved`, which must give
  // the same `seq` that the caller of `append` got.
  expect(await Promise.all(heard)).toMatchObject([fileKey, true, { seq }])
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})
