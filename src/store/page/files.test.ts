/*
 * Checks that PageFiles.merge finishes without waiting for the storage to flush, and that a second
 * merge continues the numbering of the first.
 */
import { expect, test } from 'vitest'
import { encodeMessage, FIRST_PAGE_GUID } from '../../shared/schema/index.ts'
import { type FileData, lastSeqOf, PageFiles, type PageFilesParts } from './files.ts'
import { KEYS, writeRecord } from './records.ts'
import { memoryStorage } from './storage.ts'

test("colleagues' changes don't wait for the disk, which takes what came meanwhile at once", async () => {
  const fileKey = 'file-1234567890'
  // This flush never finishes, so a merge that waited for it would hang until the test times out.
  const storage = { ...memoryStorage(), flush: () => new Promise<void>(() => {}) }
  // No snapshot is stored, since merge only needs the record and the journal.
  writeRecord(storage, KEYS.file(fileKey), { snapshotSeq: 0, nextLocal: 1, lastBatchSeq: {}, blobRefs: [] })
  const files = new PageFiles({
    storage,
    workspace: { getMeta: () => ({}), clock: { now: () => 0 } },
    hlc: { now: () => '', observe() {} },
  } as unknown as PageFilesParts)
  const message = encodeMessage({ nodeChanges: [{ guid: FIRST_PAGE_GUID, name: 'Theirs' }] })
  const heads: number[] = []
  for (let i = 0; i < 2; i++) {
    await files.merge(fileKey, async (_, data: FileData) => {
      heads.push(lastSeqOf(data))
      return [{ kind: 'remote', message }]
    })
  }
  // Each number is read before that round's change is added: 0 from the snapshot, then 1 from the
  // first entry.
  expect(heads).toEqual([0, 1])
  expect(storage.keys(KEYS.frames(fileKey))).toHaveLength(2)
})
