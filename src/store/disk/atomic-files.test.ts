import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atomicWrite, createDurableFolder } from './atomic-files.ts'

let held = 0
let isFull = false
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>()
  const rename: typeof fs.rename = async (from, to) => {
    if (held-- > 0) throw Object.assign(new Error('held'), { code: 'EPERM' })
    return fs.rename(from, to)
  }
  // Behaves like Node.js on a full disk.
  const mkdir = (async (path: string, options?: { recursive: boolean }) => {
    if (!isFull) return fs.mkdir(path, options)
    if (options?.recursive && path === tmpdir()) return undefined
    const code = options?.recursive ? 'ENOENT' : 'ENOSPC'
    throw Object.assign(new Error(code), { code })
  }) as typeof fs.mkdir
  return { ...fs, rename, mkdir }
})

test('creating a folder on a full disk reports that the disk is full', async () => {
  isFull = true
  try {
    await expect(createDurableFolder(join(tmpdir(), 'new', 'folder'))).rejects.toMatchObject({
      code: 'ENOSPC',
    })
  } finally {
    isFull = false
  }
})

test('on Windows, a file is saved even if a virus scanner locks it for a moment', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'atomic-'))
  const path = join(folder, 'record')
  const { platform } = process
  const runsOn = (name: string) => Object.defineProperty(process, 'platform', { value: name })
  try {
    runsOn('win32')
    held = 3
    await atomicWrite(folder, path, 'kept')
    expect(readFileSync(path, 'utf8')).toBe('kept')
    runsOn('linux')
    held = 1
    await expect(atomicWrite(folder, path, 'other')).rejects.toThrow('held')
  } finally {
    runsOn(platform)
    rmSync(folder, { recursive: true })
  }
})
