import { readFile, realpath, rm, stat } from 'node:fs/promises'
import type { ConnectAnswer, OutsideApp } from '../../../shared/agents/calls.ts'
import { writeWhole } from '../../fonts/disk.ts'
import { APPS, type App, type Endpoint, entryOf, isInstalled, type Surroundings, type Way } from './apps.ts'
import { entryIn, serverNames, withEntry, withoutEntry } from './config.ts'

export function appOf(id: string): App {
  const app = APPS.find((one) => one.id === id)
  if (!app) throw new Error(`Unknown client ${id}`)
  return app
}

export const mainFile = (app: App, it: Surroundings): string => app.files(it)[0]!

const textOf = (path: string): Promise<string | null> =>
  readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null
    throw error
  })

/** People keep such files elsewhere and link to them: the link stays one. */
const behindLinks = (path: string) => realpath(path).catch(() => path)

/** A file that its owner locked would be replaced all the same. */
async function checkOpen(path: string): Promise<void> {
  if (!((await stat(path)).mode & 0o200)) throw new Error('the file is read-only')
}

const backupOf = (path: string) => `${path}.quorix-backup`

async function filesOf(app: App, it: Surroundings): Promise<string[]> {
  const [main, ...others] = app.files(it)
  const there = await Promise.all(others.map((path) => it.exists(path)))
  return [main!, ...others.filter((_, at) => there[at])]
}

/** Names of all servers that a program's settings hold. One that we can't read, it can't either. */
export async function serversOf(id: string, it: Surroundings): Promise<string[]> {
  const app = appOf(id)
  const names = app.files(it).map(async (path) => serverNames(app.format, (await textOf(path)) ?? ''))
  const found = await Promise.all(names.map((each) => each.catch(() => [])))
  return [...new Set(found.flat())]
}

/** `ways`: those by which a program gets in. */
export async function listClients(
  it: Surroundings,
  ways: (id: string) => readonly Way[],
): Promise<OutsideApp[]> {
  return Promise.all(
    APPS.map(async (app) => ({
      id: app.id,
      label: app.label,
      installed: await isInstalled(app, it),
      configPath: mainFile(app, it),
      connected: await isConnected(app, it, ways(app.id)),
    })),
  )
}

/** Whether it would get in: an entry with an old token doesn't. */
async function isConnected(app: App, it: Surroundings, ways: readonly Way[]): Promise<boolean> {
  try {
    const entry = entryIn(app.format, (await textOf(mainFile(app, it))) ?? '')
    const values = entry ? Object.values(entry).map((value) => JSON.stringify(value)) : []
    return ways.some((way) =>
      Object.values(entryOf(app, way)).every((value) => values.includes(JSON.stringify(value))),
    )
  } catch {
    return false
  }
}

export function configText(id: string, endpoint: Endpoint, it: Surroundings): { path: string; text: string } {
  const app = appOf(id)
  return { path: mainFile(app, it), text: app.format.paste(app.entry(endpoint)) }
}

export async function connectClient(id: string, way: Way, it: Surroundings): Promise<ConnectAnswer> {
  const app = appOf(id)
  const main = mainFile(app, it)
  let backup: string | undefined
  const answer = (error?: string) => ({
    ok: !error,
    path: main,
    ...(backup && { backup }),
    ...(error && { error }),
  })
  for (const path of await filesOf(app, it)) {
    try {
      const text = await textOf(path)
      if (text !== null) await checkOpen(path)
      // an older entry of ours goes first, so that the file can always be what it was
      const plain = text === null ? null : withoutEntry(app.format, text, await textOf(backupOf(path)))
      const next = withEntry(app.format, plain ?? '', entryOf(app, way))
      // the copy shows the file as it was before we came, however often this is done
      if (text !== null && !entryIn(app.format, text)) {
        await writeWhole(backupOf(path), text)
        backup ??= backupOf(path)
      } else if (text === null) await rm(backupOf(path), { force: true })
      await writeWhole(await behindLinks(path), next)
    } catch (error) {
      return answer(`${path}: ${(error as Error).message} — use Copy config instead.`)
    }
  }
  return answer()
}

export async function disconnectClient(id: string, it: Surroundings): Promise<ConnectAnswer> {
  const app = appOf(id)
  const main = mainFile(app, it)
  try {
    for (const path of await filesOf(app, it)) {
      const text = await textOf(path)
      if (text === null) continue
      const before = await textOf(backupOf(path))
      const next = withoutEntry(app.format, text, before)
      if (next === text) continue
      await checkOpen(path)
      if (next === null) await rm(path)
      else await writeWhole(await behindLinks(path), next)
      if (next === before) await rm(backupOf(path), { force: true })
    }
    return { ok: true, path: main }
  } catch (error) {
    return { ok: false, path: main, error: (error as Error).message }
  }
}
