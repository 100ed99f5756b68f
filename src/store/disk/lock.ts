import { createHash } from 'node:crypto'
import { realpath, rename, rm, writeFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { readJsonOrNull } from './atomic.ts'

interface Holder {
  pid: number
  startedAt: number
}

export interface WorkspaceLock {
  release(): Promise<void>
}

/**
 * One store a workspace. Where the system has names that die with their process, a listening socket of the
 * workspace's name is the lock: nothing stale is ever left, and two processes can't both win. The file tells
 * who holds it, and is the lock itself elsewhere.
 */
export async function lockWorkspace(root: string, now: number, log: Log): Promise<WorkspaceLock> {
  const file = join(root, '.lock')
  const name = socketName(await realpath(root))
  const holder = JSON.stringify({ pid: process.pid, startedAt: now } satisfies Holder)
  if (name === null) return lockByFile(file, holder, log)
  const server = await listen(name)
  if (!server) throw inUse((await readJsonOrNull<Holder>(file).catch(() => null))?.pid)
  // it only names the holder: with a full disk people still have to get at their files
  await writeFile(file, holder, { mode: 0o644 }).catch((error) => log('warn', "couldn't write .lock", error))
  return {
    async release() {
      await rm(file, { force: true })
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

const inUse = (pid: number | undefined) =>
  new StoreError('io', t('The workspace is in use by another process (pid {pid})', { pid: pid ?? '?' }))

function socketName(root: string): string | null {
  const digest = createHash('sha256').update(root).digest('hex').slice(0, 32)
  if (process.platform === 'linux') return `\0mirelo-${digest}`
  return process.platform === 'win32' ? `\\\\?\\pipe\\mirelo-${digest}` : null
}

function listen(name: string): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => socket.destroy())
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(null) : reject(error),
    )
    server.listen(name, () => {
      server.unref()
      resolve(server)
    })
  })
}

/** Files locked by this very process: its own id proves nothing about them. */
const LOCKED_HERE = new Set<string>()

async function lockByFile(file: string, holder: string, log: Log): Promise<WorkspaceLock> {
  for (let attempt = 0; attempt < 2; attempt++) {
    try {
      await writeFile(file, holder, { flag: 'wx', mode: 0o644 })
      LOCKED_HERE.add(file)
      return {
        async release() {
          LOCKED_HERE.delete(file)
          await rm(file, { force: true })
        },
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
    const found = await readJsonOrNull<Holder>(file)
    if (found && isAlive(found.pid, file)) throw inUse(found.pid)
    log('warn', `taking over a stale workspace lock (pid ${found?.pid ?? '?'})`)
    await removeStale(file, found)
  }
  throw new StoreError('io', t("Couldn't lock the workspace"))
}

function isAlive(pid: number, file: string): boolean {
  if (pid === process.pid) return LOCKED_HERE.has(file)
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** Moves the file aside first: if somebody took the lock meanwhile, theirs is put back. */
async function removeStale(file: string, stale: Holder | null) {
  const aside = `${file}.${process.pid}`
  await rename(file, aside).catch(() => {})
  const moved = await readJsonOrNull<Holder>(aside)
  if (moved && moved.startedAt !== stale?.startedAt) await rename(aside, file)
  else await rm(aside, { force: true })
}
