/** The browser's profile folder, put in order before each start. */

import { mkdirSync, readFileSync, readlinkSync, renameSync, unlinkSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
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
