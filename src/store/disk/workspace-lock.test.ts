/*
 * Takes one workspace through a held lock, a simulated crash and a race between two stores.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { lockWorkspace } from './workspace-lock.ts'

afterEach(() => vi.unstubAllEnvs())

test('without file locks, a workspace is locked by regular writes, and available again after a crash', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  // The folder is empty, so `flock` isn't found on Linux and the lock falls back to writes.
  vi.stubEnv('PATH', folder)
  const lock = () => lockWorkspace(folder, 0, () => {}, 30)
  const first = await lock()
  await expect(lock()).rejects.toThrow(`in use by another process (pid ${process.pid})`)
  // Releasing empties `.owner`, so its content is kept and put back to look like a crash.
  const killed = readFileSync(join(folder, '.owner'))
  await first.release()
  writeFileSync(join(folder, '.owner'), killed)
  // Two stores start at the same time.
  const both = await Promise.allSettled([lock(), lock()])
  // Both wait 5 × 30 ms, see unchanged content and write; the last writer wins.
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  for (const each of both) if (each.status === 'fulfilled') await each.value.release()
  rmSync(folder, { recursive: true })
})
