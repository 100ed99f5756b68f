import { readFile, realpath, rm, stat } from 'node:fs/promises'
import type { ConnectableApp, ConnectResult } from '../../../shared/agents/calls.ts'
import { writeFileAtomically } from '../../fonts/file-access.ts'
import { APPS, type ConnectCommand, type Device, isInstalled, type OutsideProgram } from './apps.ts'
import { addOurEntry, findOurEntry, readServerNames, removeOurEntry, type ServerEntry } from './config.ts'

export function findApp(id: string): OutsideProgram {
  const app = APPS.find((one) => one.id === id)
  if (!app) throw new Error(`Unknown client ${id}`)
  return app
}

export const mainSettingsFile = (app: OutsideProgram, it: Device): string => app.files(it)[0]!

const readTextOrNull = (path: string): Promise<string | null> =>
  readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null
    throw error
  })

/**
 * Returns the file that a symbolic link leads to, or else the path itself. Some users store their settings files
 * elsewhere and link to them. Writing to the path would replace the link.
 */
const resolveLinks = (path: string) => realpath(path).catch(() => path)

/**
 * Throws if a file is read-only. Without this check it would be overwritten anyway, because writing replaces the whole
 * file.
 */
async function checkWritable(path: string): Promise<void> {
  if (!((await stat(path)).mode & 0o200)) throw new Error('the file is read-only')
}

const backupPathOf = (path: string) => `${path}.quorix-backup`

async function settingsFilesOf(app: OutsideProgram, device: Device): Promise<string[]> {
  const [main, ...others] = app.files(device)
  const there = await Promise.all(others.map((path) => device.exists(path)))
  return [main!, ...others.filter((_, at) => there[at])]
}

/**
 * Returns the names of all servers in a program's settings. Unreadable files are skipped, since the program can't read
 * them either.
 */
export async function listServerNames(appId: string, device: Device): Promise<string[]> {
  const app = findApp(appId)
  const names = app
    .files(device)
    .map(async (path) => readServerNames(app.format, (await readTextOrNull(path)) ?? ''))
  const found = await Promise.all(names.map((each) => each.catch(() => [])))
  return [...new Set(found.flat())]
}

/** What gives a program access to our server: the command in its settings, or a token that a user has pasted there. */
export interface AppAccess {
  command: ConnectCommand
  tokens: readonly string[]
}

/**
 * Lists the supported programs, and whether each one is installed and connected. `accessOf` returns null while our
 * server isn't running.
 */
export async function listOutsideApps(
  it: Device,
  accessOf: (id: string) => AppAccess | null,
): Promise<ConnectableApp[]> {
  return Promise.all(
    APPS.map(async (app) => {
      const keys = accessOf(app.id)
      const [main, ...others] = await readOurEntries(app, it)
      const holdsToken = [main, ...others].some((entry) => findTokens(entry, keys?.tokens).length > 0)
      return {
        id: app.id,
        label: app.label,
        installed: await isInstalled(app, it),
        configPath: mainSettingsFile(app, it),
        connected: hasCommand(main, keys?.command),
        ...(holdsToken && { holdsToken }),
      }
    }),
  )
}

/** Returns our entry from each of a program's settings files. Null if a file has none or can't be read. */
const readOurEntries = async (app: OutsideProgram, it: Device): Promise<(ServerEntry | null)[]> =>
  Promise.all(
    (await settingsFilesOf(app, it)).map((path) =>
      readTextOrNull(path)
        .then((text) => findOurEntry(app.format, text ?? ''))
        .catch(() => null),
    ),
  )

/**
 * Whether an entry contains the current command. An entry from before the program was last disconnected has an older
 * command, which no longer gives access.
 */
function hasCommand(entry: ServerEntry | null | undefined, command: ConnectCommand | undefined): boolean {
  const values = Object.values(entry ?? {}).map((value) => JSON.stringify(value))
  return !!command && Object.values(command).every((value) => values.includes(JSON.stringify(value)))
}

const findTokens = (entry: ServerEntry | null | undefined, tokens: readonly string[] = []): string[] => {
  const text = JSON.stringify(entry ?? null)
  return tokens.filter((token) => text.includes(token))
}

/** Returns which of the tokens appear in a program's settings files. Anyone who can read these files can use them. */
export const findTokensInSettings = async (
  appId: string,
  device: Device,
  tokens: readonly string[],
): Promise<string[]> =>
  (await readOurEntries(findApp(appId), device)).flatMap((entry) => findTokens(entry, tokens))

export function settingsToPaste(
  appId: string,
  command: ConnectCommand,
  device: Device,
): { path: string; text: string } {
  const app = findApp(appId)
  return { path: mainSettingsFile(app, device), text: app.format.textToPaste({ ...command }) }
}

export async function addServerToSettings(
  appId: string,
  command: ConnectCommand,
  device: Device,
): Promise<ConnectResult> {
  const app = findApp(appId)
  const main = mainSettingsFile(app, device)
  let backup: string | undefined
  const answer = (error?: string) => ({
    ok: !error,
    path: main,
    ...(backup && { backup }),
    ...(error && { error }),
  })
  for (const path of await settingsFilesOf(app, device)) {
    try {
      const text = await readTextOrNull(path)
      if (text !== null) await checkWritable(path)
      // remove an older entry of ours first, so that the original text can still be restored later
      const plain =
        text === null ? null : removeOurEntry(app.format, text, await readTextOrNull(backupPathOf(path)))
      const next = addOurEntry(app.format, plain ?? '', { ...command })
      // don't overwrite the backup if the program is connected again: it must contain the file from before our first
      // change
      if (text !== null && !findOurEntry(app.format, text)) {
        await writeFileAtomically(backupPathOf(path), text)
        backup ??= backupPathOf(path)
      } else if (text === null) await rm(backupPathOf(path), { force: true })
      await writeFileAtomically(await resolveLinks(path), next)
    } catch (error) {
      return answer(`${path}: ${(error as Error).message} — use Copy config instead.`)
    }
  }
  return answer()
}

export async function removeServerFromSettings(appId: string, device: Device): Promise<ConnectResult> {
  const app = findApp(appId)
  const main = mainSettingsFile(app, device)
  try {
    for (const path of await settingsFilesOf(app, device)) {
      const text = await readTextOrNull(path)
      if (text === null) continue
      const before = await readTextOrNull(backupPathOf(path))
      const next = removeOurEntry(app.format, text, before)
      if (next === text) continue
      await checkWritable(path)
      if (next === null) await rm(path)
      else await writeFileAtomically(await resolveLinks(path), next)
      if (next === before) await rm(backupPathOf(path), { force: true })
    }
    return { ok: true, path: main }
  } catch (error) {
    return { ok: false, path: main, error: (error as Error).message }
  }
}
