import { lstat, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join, parse, resolve, sep } from 'node:path'
import { mayHoldSecrets } from '../../../../shared/agents/reach/secrets.ts'

/** Which places of this computer agents may read: the folders that the owner granted, less what may hold secrets. */

/** One sentence for all of them: it must not tell what there is. */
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

/** Of a real path. `closed` are folders with secrets of our own, such as this application's data. */
export const isDeniedPath = (path: string, closed: readonly string[] = []): boolean =>
  mayHoldSecrets(path) ||
  /(?:^|[\\/])\.git(?:[\\/]|$)/i.test(path) ||
  closed.some((folder) => isWithin(path.toLowerCase(), folder.toLowerCase()))

/** Why a folder can't be granted; the sentences are keys of the translations. */
export function grantProblem(real: string, home = homedir(), closed: readonly string[] = []): string | null {
  const folder = resolve(real)
  const { root } = parse(folder)
  const wide = [root, ...TOO_WIDE.map((each) => resolve(each)), join(resolve(home), 'Library')]
  // also where homes lie elsewhere than usual
  const holdsHome = isWithin(resolve(home), folder)
  if (wide.includes(folder) || holdsHome || /^[a-z]:\\?$/i.test(real))
    return "That folder is too wide to grant: pick the project's own folder."
  if (isDeniedPath(folder, closed)) return "That folder may hold secrets and can't be granted."
  return null
}

export interface Grants {
  folders: readonly string[]
  closed: readonly string[]
}
export type Resolved = { ok: true; real: string; grant: string } | { ok: false; reason: string }

const no = (reason: string): Resolved => ({ ok: false, reason })

export async function resolveGrantedPath(given: unknown, { folders, closed }: Grants): Promise<Resolved> {
  const input = typeof given === 'string' ? given.trim() : ''
  if (folders.length === 0) return no(NO_FOLDER)
  if (!input) return no('Give a path.')
  if (input.includes('\0')) return no(OFF_LIMITS)
  const isFromHome = /^~(?:[\\/]|$)/.test(input)
  if (!isFromHome && !isAbsolute(input) && folders.length > 1)
    return no(
      `Give an absolute path: more than one folder is granted (${folders.map(plainName).join(', ')}).`,
    )
  const path = isFromHome ? join(homedir(), input.slice(1)) : resolve(folders[0]!, input)

  const grantOf = (real: string) =>
    isDeniedPath(real, closed) ? undefined : folders.find((folder) => isWithin(real, folder))
  const real = await realpath(path).catch(() => null)
  const grant = real === null ? undefined : grantOf(real)
  if (real !== null) return grant === undefined ? no(OFF_LIMITS) : { ok: true, real, grant }
  return no(grantOf(path) && grantOf(await wouldBe(path)) ? 'No such file or folder.' : OFF_LIMITS)
}

/**
 * Where something that isn't there would lie. A link may lead out of the folder: whoever asks for what is behind it
 * must not learn whether it exists.
 */
async function wouldBe(path: string): Promise<string> {
  const parent = dirname(path)
  if (parent === path) return path
  const real = await realpath(parent).catch(() => null)
  if (real === null) return wouldBe(parent)
  const place = join(real, basename(path))
  // it is there and leads nowhere: a link whose end is gone, or a place that we may not enter
  const isThere = await lstat(place).then(
    () => true,
    () => false,
  )
  return isThere ? parse(path).root : place
}

/** A folder's name in a sentence, which is no place for somebody's own sentences. */
const plainName = (folder: string): string =>
  basename(folder)
    .replace(/[^\p{L}\p{N} ._-]/gu, '')
    .slice(0, 40)
