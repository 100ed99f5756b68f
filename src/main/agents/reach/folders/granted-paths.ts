import { lstat, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, parse, resolve, sep } from 'node:path'
import { mayHoldSecrets } from '../../../../shared/agents/reach/secrets.ts'

/**
 * Decides which files agents may read: those in folders that the user has granted, except for files that may contain
 * secrets.
 */

/** The message for every forbidden path. It is always the same, so that it doesn't reveal which files exist. */
export const OFF_LIMITS =
  "That path is off limits: it lies outside the granted folders or may hold secrets. Don't look for another way there."
export const NO_FOLDER =
  'No folder is granted. The owner can add one in Agent settings › Access › Local files.'

const TOO_WIDE = [
  ...['/', '/System', '/Library', '/usr', '/bin', '/sbin', '/etc', '/private', '/var', '/opt'],
  ...['/Applications', '/Users', '/Volumes', '/home', '/root'],
]

const isWithin = (path: string, folder: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep)

/**
 * Whether agents must never read a path, even in a granted folder, because it may contain secrets. `forbiddenFolders`
 * are further folders that are off limits, such as this application's data. `path` must be a real path, without
 * symbolic links.
 */
export const isForbiddenPath = (path: string, forbiddenFolders: readonly string[] = []): boolean =>
  mayHoldSecrets(path) ||
  /(?:^|[\\/])\.git(?:[\\/]|$)/i.test(path) ||
  forbiddenFolders.some((folder) => isWithin(path.toLowerCase(), folder.toLowerCase()))

/** Returns why a folder can't be granted to agents, or null if it can. The messages are keys for translation. */
export function findGrantProblem(
  realPath: string,
  home = homedir(),
  forbiddenFolders: readonly string[] = [],
): string | null {
  const folder = resolve(realPath)
  const { root } = parse(folder)
  const wide = [root, ...TOO_WIDE.map((each) => resolve(each)), join(resolve(home), 'Library')]
  // also refuse folders that contain the home folder, which may be in an unusual place
  const holdsHome = isWithin(resolve(home), folder)
  if (wide.includes(folder) || holdsHome || /^[a-z]:\\?$/i.test(realPath))
    return "That folder is too wide to grant: pick the project's own folder."
  if (isForbiddenPath(folder, forbiddenFolders)) return "That folder may hold secrets and can't be granted."
  return null
}

export interface Grants {
  folders: readonly string[]
  closed: readonly string[]
}
export type ResolvedPath = { ok: true; real: string; grant: string } | { ok: false; reason: string }

const refusedPath = (reason: string): ResolvedPath => ({ ok: false, reason })

export async function resolveGrantedPath(
  requestedPath: unknown,
  { folders, closed }: Grants,
): Promise<ResolvedPath> {
  const input = typeof requestedPath === 'string' ? requestedPath.trim() : ''
  if (folders.length === 0) return refusedPath(NO_FOLDER)
  if (!input) return refusedPath('Give a path.')
  if (input.includes('\0')) return refusedPath(OFF_LIMITS)
  const isFromHome = /^~(?:[\\/]|$)/.test(input)
  if (!isFromHome && !isAbsolute(input) && folders.length > 1)
    return refusedPath(
      `Give an absolute path: more than one folder is granted (${folders.map(plainFolderName).join(', ')}).`,
    )
  const path = isFromHome ? join(homedir(), input.slice(1)) : resolve(folders[0]!, input)

  const grantOf = (real: string) =>
    isForbiddenPath(real, closed) ? undefined : folders.find((folder) => isWithin(real, folder))
  const real = await realpath(path).catch(() => null)
  const grant = real === null ? undefined : grantOf(real)
  if (real !== null) return grant === undefined ? refusedPath(OFF_LIMITS) : { ok: true, real, grant }
  return refusedPath(
    grantOf(path) && grantOf(await realPathOfMissing(path)) ? 'No such file or folder.' : OFF_LIMITS,
  )
}

/**
 * Returns the real path that a missing file would have, with the symbolic links of its parent folders resolved. It
 * shows whether the path leads out of the granted folder, because agents must not learn which files exist there.
 */
async function realPathOfMissing(path: string): Promise<string> {
  const parent = dirname(path)
  if (parent === path) return path
  const real = await realpath(parent).catch(() => null)
  if (real === null) return realPathOfMissing(parent)
  const place = join(real, basename(path))
  // if the path itself exists, it is a broken link or in a folder that can't be accessed: return the root, which can't
  // be granted
  const isThere = await lstat(place).then(
    () => true,
    () => false,
  )
  return isThere ? parse(path).root : place
}

/**
 * Removes special characters from a folder's name, so that it can't contain a sentence with instructions for the agent.
 */
const plainFolderName = (folder: string): string =>
  basename(folder)
    .replace(/[^\p{L}\p{N} ._-]/gu, '')
    .slice(0, 40)
