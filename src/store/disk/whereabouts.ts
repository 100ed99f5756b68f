import { randomBytes, randomInt } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { type FolderPlace, isSamePlace } from '../../shared/folder-place.ts'
import { readJsonOrNull, writeJsonAtomic } from './atomic.ts'

/**
 * Where a workspace folder stands. One that was copied to another computer, or came back from a backup, must not number
 * layers and changes on as the original does: colleagues would take both for one.
 */
export interface Place {
  /** "" for the folder's first place. */
  id: string
  /** Nobody has given this place a number yet: until then its sessions count from here. */
  countFrom: number
}

interface KnownPlace extends FolderPlace {
  id: string
}

/** Folders that several computers keep in step are at home in each of them. */
const KEPT = 32
/** Leaves most of a file's session numbers to come. */
const HIGHEST_START = 2 ** 17

export async function placeOf(folder: string, tmpDir: string): Promise<Place> {
  const path = join(folder, 'place.json')
  const saved = await readJsonOrNull<{ places?: KnownPlace[] }>(path).catch(() => null)
  const known = Array.isArray(saved?.places) ? saved.places : []
  const { ino, birthtimeMs: born } = await stat(folder)
  const here = { computer: hostname(), path: await realpath(folder), ino, born }
  const same = known.find((place) => isSamePlace(place, here))
  const id = same?.id ?? (known.length ? randomBytes(18).toString('base64url') : '')
  if (!same || same.path !== here.path)
    await writeJsonAtomic(tmpDir, path, {
      places: [...known.filter((place) => place !== same), { id, ...here }].slice(-KEPT),
    })
  return { id, countFrom: id ? randomInt(1, HIGHEST_START) : 1 }
}
