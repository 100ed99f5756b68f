/*
 * Runs the worker compactor against a stub thread script, to check that a stuck import is ended by
 * its time limit while compaction carries on.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { CompactionInput } from './compact-journal.ts'
import { createWorkerCompactor } from './compactor.ts'

test('an import that never ends delays neither compaction nor other imports', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'compactor-'))
  const entry = join(folder, 'thread.mjs')
  // The endless loop blocks the stub's event loop, so only terminating the thread can end that
  // import.
  writeFileSync(
    entry,
    `import { parentPort } from 'node:worker_threads'
    parentPort.on('message', ({ id, fold, options }) => {
      while (options?.name === 'endless') {}
      parentPort.postMessage({ id, ok: true, out: fold ? 'folded' : 'imported' })
    })`,
  )
  // The 4000 ms include starting the thread, and each import gets its own limit once its turn in
  // the queue comes.
  const compactor = createWorkerCompactor(entry, 4000)
  const take = (name: string) => compactor.prepareImport(new Uint8Array(), { name, sessionID: 1 })
  // The rejection handler is attached now but awaited later, so the failure can't surface as an
  // unhandled rejection in between.
  const refused = expect(take('endless')).rejects.toMatchObject({ code: 'too-large' })
  const next = take('honest')
  expect(await compactor.compact({} as CompactionInput)).toBe('folded')
  await refused
  expect(await next).toBe('imported')
  await compactor.close()
  rmSync(folder, { recursive: true })
})
