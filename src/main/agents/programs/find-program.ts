import { constants } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

const isWindows = process.platform === 'win32'

/**
 * Returns the folders in which to search for programs. Common ones are added to PATH, which is often incomplete if the
 * application wasn't started from a shell.
 */
export function programFolders(home = homedir(), path = process.env.PATH ?? ''): string[] {
  const inHome = (...parts: string[]) => join(home, ...parts)
  const { APPDATA = inHome('AppData', 'Roaming'), LOCALAPPDATA = inHome('AppData', 'Local') } = process.env
  const extra = isWindows
    ? [
        inHome('.local', 'bin'),
        join(APPDATA, 'npm'),
        inHome('.bun', 'bin'),
        join(LOCALAPPDATA, 'Volta', 'bin'),
        join(LOCALAPPDATA, 'Programs', 'cursor', 'resources', 'app', 'bin'),
        inHome('.lmstudio', 'bin'),
      ]
    : [
        inHome('.local/bin'),
        '/opt/homebrew/bin',
        '/usr/local/bin',
        inHome('.npm-global/bin'),
        inHome('.bun/bin'),
        inHome('.volta/bin'),
        inHome('.cursor/bin'),
        inHome('.lmstudio/bin'),
        '/usr/bin',
        '/bin',
      ]
  // tests must not start agents that are installed on the tester's device
  const own = process.env.QUORIX_TEST === '1' ? extra.filter((folder) => folder.startsWith(home)) : extra
  return [...new Set([...path.split(delimiter), ...own])].filter(Boolean)
}

function possibleExtensions(name: string): string[] {
  if (!isWindows || /\.[a-z0-9]+$/i.test(name)) return ['']
  const listed = (process.env.PATHEXT ?? '.COM;.EXE;.BAT;.CMD').toLowerCase().split(';')
  return ['.exe', ...listed.filter((one) => one && one !== '.exe')]
}

const isProgram = (path: string) =>
  Promise.all([stat(path), access(path, constants.X_OK)]).then(
    ([found]) => found.isFile(),
    () => false,
  )

/** Returns the path of the first executable program with this name, or null. */
export async function findProgram(name: string, folders = programFolders()): Promise<string | null> {
  for (const folder of folders) {
    for (const extension of possibleExtensions(name)) {
      const path = join(folder, name + extension)
      if (await isProgram(path)) return path
    }
  }
  return null
}

/** Returns the path of an agent's program, which may be installed under one of several names. Null if there is none. */
export async function cliPath(
  { bins }: { bins: readonly string[] },
  find: (name: string) => Promise<string | null> = findProgram,
): Promise<string | null> {
  for (const name of bins) {
    const path = await find(name)
    if (path) return path
  }
  return null
}
