import { lstatSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { prepareProfile } from './profile.ts'

const wanted = { download: { ask: true }, saved: { folder: '/home' } }

test('a profile keeps its own settings, gets those that are missing, and is freed of a renamed computer’s lock', () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  const lock = join(profile, 'SingletonLock')
  const file = join(profile, 'Default/Preferences')
  const settings = () => JSON.parse(readFileSync(file, 'utf8'))
  prepareProfile(profile, wanted)
  expect(settings()).toEqual(wanted)
  writeFileSync(file, '{"saved":{"folder":"/work"},"theirs":1}')
  prepareProfile(profile, wanted)
  expect(settings()).toEqual({ download: { ask: true }, saved: { folder: '/work' }, theirs: 1 })
  writeFileSync(file, '{"saved":')
  prepareProfile(profile, wanted)
  expect(settings()).toEqual(wanted)

  for (const [holder, stays] of [
    [`${hostname()}-42`, true],
    ['my-old-name-42', false],
  ] as const) {
    symlinkSync(holder, lock)
    prepareProfile(profile, wanted)
    expect(lstatSync(lock, { throwIfNoEntry: false }) !== undefined).toBe(stays)
    rmSync(lock, { force: true })
  }
  rmSync(profile, { recursive: true })
})
