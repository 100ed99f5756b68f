import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { clearCachesIfDiskFull, prepareBrowserProfile } from './profile.ts'

let free = 0
vi.mock('node:fs', async (original) => ({
  ...(await original<typeof import('node:fs')>()),
  statfsSync: () => ({ bavail: free, bsize: 1024 }),
}))

const wanted = { download: { ask: true }, saved: { folder: '/home' } }

test('adds missing settings to a profile, and removes the lock of a device that was renamed', () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  const lock = join(profile, 'SingletonLock')
  const file = join(profile, 'Default/Preferences')
  const settings = () => JSON.parse(readFileSync(file, 'utf8'))
  prepareBrowserProfile(profile, wanted)
  expect(settings()).toEqual(wanted)
  writeFileSync(file, '{"saved":{"folder":"/work"},"theirs":1}')
  prepareBrowserProfile(profile, wanted)
  expect(settings()).toEqual({ download: { ask: true }, saved: { folder: '/work' }, theirs: 1 })
  writeFileSync(file, '{"saved":')
  prepareBrowserProfile(profile, wanted)
  expect(settings()).toEqual(wanted)

  for (const [holder, stays] of [
    [`${hostname()}-42`, true],
    ['my-old-name-42', false],
  ] as const) {
    symlinkSync(holder, lock)
    prepareBrowserProfile(profile, wanted)
    expect(lstatSync(lock, { throwIfNoEntry: false }) !== undefined).toBe(stays)
    rmSync(lock, { force: true })
  }
  rmSync(profile, { recursive: true })
})

test('deletes only the browser’s caches, and only on a full disk', () => {
  const data = mkdtempSync(join(tmpdir(), 'profile-'))
  const kept = join(data, 'config/app/Default/Local Storage')
  const caches = ['config/app/Default/Cache', 'cache/app/Default/Code Cache'].map((path) => join(data, path))
  for (const folder of [kept, ...caches]) mkdirSync(folder, { recursive: true })
  vi.stubEnv('XDG_CACHE_HOME', join(data, 'cache'))
  const make = () => clearCachesIfDiskFull(join(data, 'config/app'), join(data, 'config'))
  free = 1_000_000
  expect([make(), caches.every(existsSync)]).toEqual([false, true])
  free = 10
  expect([make(), caches.some(existsSync), existsSync(kept)]).toEqual([true, false, true])
  vi.unstubAllEnvs()
  rmSync(data, { recursive: true })
})
