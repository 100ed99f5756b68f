import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { workerCompactor } from './compactor.ts'
import type { FoldInput } from './fold.ts'

test('an import without end keeps neither folds nor other imports waiting', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'compactor-'))
  const entry = join(folder, 'thread.mjs')
  writeFileSync(
    entry,
    `import { parentPort } from 'node:worker_threads'
    parentPort.on('message', ({ id, fold, options }) => {
      while (options?.name === 'endless') {}
      parentPort.postMessage({ id, ok: true, out: fold ? 'folded' : 'imported' })
    })`,
  )
  const compactor = workerCompactor(entry, 1500)
  const take = (name: string) => compactor.prepareImport(new Uint8Array(), { name, sessionID: 1 })
  const endless = take('endless')
  const next = take('honest')
  const first = Promise.race([endless.catch(() => 'ended'), compactor.compact({} as FoldInput)])
  expect(await first).toBe('folded')
  await expect(endless).rejects.toMatchObject({ code: 'too-large' })
  expect(await next).toBe('imported')
  await compactor.close()
  rmSync(folder, { recursive: true })
})
