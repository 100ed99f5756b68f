/** The browser's profile folder, put in order before each start. */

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

export function prepareProfile(profile: string, settings: object) {
  unlock(profile)
  const file = join(profile, 'Default/Preferences')
  const kept = read(file)
  if (kept && !fill(kept, settings as Settings)) return
  try {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(`${file}.new`, JSON.stringify(kept ?? settings))
    renameSync(`${file}.new`, file)
  } catch (error) {
    // on a full disk people still have to get at their files
    console.warn("[browser] its settings couldn't be written:", error)
  }
}

/** Bytes with which the browser can begin. */
const ENOUGH = 16 * 1024 * 1024

/**
 * The browser doesn't begin on a full disk. What it has fetched and compiled before makes room then, and comes again.
 * `data` is the folder in which applications keep theirs: of profiles in it the browser has such things elsewhere.
 * False on a disk that isn't full.
 */
export function makeRoom(profile: string, data: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(profile)
    if (bavail * bsize >= ENOUGH) return false
    const caches =
      process.platform === 'darwin'
        ? join(homedir(), 'Library/Caches')
        : (process.env.XDG_CACHE_HOME ?? join(homedir(), '.cache'))
    const inside = relative(data, profile)
    const folders = inside.startsWith('..') ? [profile] : [profile, join(caches, inside)]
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
 * A crash leaves the profile locked in the name of the computer. Once that has another name, the browser takes the lock
 * for a second computer's and never starts again. Who may use the folder is settled before: `becomeOnly`, the store.
 */
function unlock(profile: string) {
  const lock = join(profile, 'SingletonLock')
  try {
    const holder = readlinkSync(lock)
    if (holder.slice(0, holder.lastIndexOf('-')) !== hostname()) unlinkSync(lock)
  } catch {
    // there is none
  }
}

/** Null for a file that is missing or damaged, in whose place the browser would begin with its own settings. */
function read(file: string): Settings | null {
  try {
    const kept: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isObject(kept) ? kept : null
  } catch {
    return null
  }
}

/** Adds what is missing, such as a setting that an older build didn't have; true when anything was. */
function fill(kept: Settings, wanted: Settings): boolean {
  let changed = false
  for (const [name, value] of Object.entries(wanted)) {
    const own = kept[name]
    if (own === undefined) kept[name] = value
    else if (!isObject(own) || !isObject(value) || !fill(own, value)) continue
    changed = true
  }
  return changed
}
