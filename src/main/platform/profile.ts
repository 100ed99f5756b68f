/** Prepares the browser's profile folder before each start. */

import {
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statfsSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir, hostname } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { isObject } from '../../shared/json.ts'

type Settings = Record<string, unknown>

export function prepareBrowserProfile(profileFolder: string, settings: object) {
  removeStaleLock(profileFolder)
  const file = join(profileFolder, 'Default/Preferences')
  const kept = readSettings(file)
  if (kept && !addMissingSettings(kept, settings as Settings)) return
  try {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(`${file}.new`, JSON.stringify(kept ?? settings))
    renameSync(`${file}.new`, file)
  } catch (error) {
    // The disk may be full. The application must start nevertheless, so that users can open their files.
    console.warn("[browser] its settings couldn't be written:", error)
  }
}

/** Free disk space that the browser needs to start, in bytes. */
const MIN_FREE_BYTES = 16 * 1024 * 1024

/**
 * Deletes the browser's caches if the disk is full, because the browser couldn't start otherwise. Returns false if
 * there is enough space. If the profile is inside `dataFolder`, where applications store their data, the browser has
 * more caches in the system's cache folder.
 */
export function clearCachesIfDiskFull(profileFolder: string, dataFolder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(profileFolder)
    if (bavail * bsize >= MIN_FREE_BYTES) return false
    const caches =
      process.platform === 'darwin'
        ? join(homedir(), 'Library/Caches')
        : (process.env.XDG_CACHE_HOME ?? join(homedir(), '.cache'))
    const inside = relative(dataFolder, profileFolder)
    const folders = inside.startsWith('..') ? [profileFolder] : [profileFolder, join(caches, inside)]
    for (const folder of folders)
      for (const name of ['Cache', 'Code Cache'])
        rmSync(join(folder, 'Default', name), { recursive: true, force: true })
    return true
  } catch (error) {
    console.warn('[browser] no room could be made for it:', error)
    return false
  }
}

/**
 * Removes the profile's lock if it was left by a crash and the device has been renamed since. The lock contains the
 * device's name. The browser would think that another device is using the profile, and never start. No other instance
 * is using the folder: `becomeOnlyInstance` has already ensured that.
 */
function removeStaleLock(profileFolder: string) {
  const lock = join(profileFolder, 'SingletonLock')
  try {
    const holder = readlinkSync(lock)
    if (holder.slice(0, holder.lastIndexOf('-')) !== hostname()) unlinkSync(lock)
  } catch {
    // there is no lock
  }
}

/**
 * Reads the profile's settings. Returns null if the file is missing or damaged; the browser would then start with its
 * default settings.
 */
function readSettings(file: string): Settings | null {
  try {
    const kept: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isObject(kept) ? kept : null
  } catch {
    return null
  }
}

/** Adds missing settings, for example settings that are new in this version. Returns whether any were missing. */
function addMissingSettings(settings: Settings, defaults: Settings): boolean {
  let changed = false
  for (const [name, value] of Object.entries(defaults)) {
    const own = settings[name]
    if (own === undefined) settings[name] = value
    else if (!isObject(own) || !isObject(value) || !addMissingSettings(own, value)) continue
    changed = true
  }
  return changed
}
