import { randomBytes, randomInt } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { type FolderIdentity, isSameFolder } from '../../shared/folder-identity.ts'
import { readJsonOrNull, writeJsonAtomic } from './atomic-files.ts'

/**
 * The location of a workspace folder. A folder that was copied to another device or restored from a backup must not
 * give new layers and changes the same ids as the original. Other clients would take them for the same layers and
 * changes.
 */
export interface WorkspaceLocation {
  /** An empty text for the folder's first location. */
  id: string
  /** The first session number to use until the cloud service has assigned a device number to this location. */
  countFrom: number
}

interface KnownLocation extends FolderIdentity {
  id: string
}

/** How many locations a folder remembers. Folders that are synchronised between devices have several. */
const MAX_KNOWN_LOCATIONS = 32
/** Highest random value of `countFrom`. It leaves most of a file's session numbers unused. */
const MAX_RANDOM_FIRST_SESSION = 2 ** 17

/** Returns the location of a workspace folder. New locations are saved in `place.json`. */
export async function readOrSaveLocation(folder: string, tmpDir: string): Promise<WorkspaceLocation> {
  const path = join(folder, 'place.json')
  const saved = await readJsonOrNull<{ places?: KnownLocation[] }>(path).catch(() => null)
  const known = Array.isArray(saved?.places) ? saved.places : []
  const { ino, birthtimeMs: born } = await stat(folder)
  const here = { computer: hostname(), path: await realpath(folder), ino, born }
  const same = known.find((place) => isSameFolder(place, here))
  const id = same?.id ?? (known.length ? randomBytes(18).toString('base64url') : '')
  if (!same || same.path !== here.path)
    await writeJsonAtomic(tmpDir, path, {
      places: [...known.filter((place) => place !== same), { id, ...here }].slice(-MAX_KNOWN_LOCATIONS),
    })
  return { id, countFrom: id ? randomInt(1, MAX_RANDOM_FIRST_SESSION) : 1 }
}
