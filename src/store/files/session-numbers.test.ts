/*
 * Runs a real store in a temporary folder and checks that a session block saved late, over numbers
 * already in use, doesn't make a second session repeat one.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { LocalStore } from '../root.ts'

test('session numbers that arrive late aren’t given to two sessions', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'numbers-'))
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  const { workspace, files } = store.api({})
  const { fileKey } = await workspace.createFile({ name: 'Shared' })
  const documents = store.documents.store
  const { used } = await documents.countSessionNumbers(fileKey)
  const early = await files.open(fileKey, { mode: 'edit' })
  await files.close(fileKey, early.sessionID)
  const branch = await documents.reserveSessionNumbers(fileKey, 10)
  const ordinal = store.documents.files.deviceOrdinal
  // This block starts at `used + 1` again, so it overlaps the ten numbers just reserved.
  await documents.saveSessionBlock(fileKey, { ordinal, next: used + 1, end: used + 1001 })
  const late = await files.open(fileKey, { mode: 'edit' })
  // With `used` 4 and `branch` 6 the distance is 11: from 5 to 16, just past 6 to 15.
  expect(late.sessionID - early.sessionID).toBe(branch + 10 - (used + 1))
  await store.shutdown()
  rmSync(workspaceDir, { recursive: true })
})
