import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { LocalStore } from '../root.ts'
import { connectCloud } from './connect.ts'

test('emptying the trash spares what came into it, or left it, while the service was told', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'served-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  const { drafts } = await connectCloud(store)
  const { workspace } = store.api({})
  const make = async (name: string) => (await workspace.createFile({ name })).fileKey
  const [old, back, late] = [await make('Old'), await make('Back'), await make('Late')]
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
