/*
 * Tests the pulse fallback of `lockWorkspace` on a real folder, with 30 ms beats.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { lockWorkspace } from './lock.ts'

afterEach(() => vi.unstubAllEnvs())

test('without locks of the system a workspace is held by its pulse, and what a kill leaves behind is taken', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  // On Linux, `flock` can't be found in this folder, so spawning it fails.
  vi.stubEnv('PATH', folder)
  const lock = () => lockWorkspace(folder, 0, () => {}, 30)
  const first = await lock()
  await expect(lock()).rejects.toThrow(`in use by another process (pid ${process.pid})`)
  // Read before the release, which empties the file; written back, it is a pulse that stopped.
  const killed = readFileSync(join(folder, '.owner'))
  await first.release()
  writeFileSync(join(folder, '.owner'), killed)
  // two at once
  const both = await Promise.allSettled([lock(), lock()])
  // Both wait 5 × 30 ms, then write; the later write stays.
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  for (const each of both) if (each.status === 'fulfilled') await each.value.release()
  rmSync(folder, { recursive: true })
})
