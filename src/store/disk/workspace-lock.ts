import { spawn } from 'node:child_process'
import { closeSync, constants, ftruncateSync, openSync, write, writeSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { t } from '../../shared/i18n/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { isMissing, readJsonOrNull } from './atomic-files.ts'

/** The content of `.lock`: which process uses the workspace, and since when. */
interface LockHolder {
  pid: number
  startedAt: number
}

export interface WorkspaceLock {
  release(): Promise<void>
}

/**
 * Makes sure that only one store at a time uses a workspace, even if stores open it through different paths. For this,
 * the store locks the file `.owner` with a file lock of the operating system. Such a lock ends with the process, so a
 * crash or a power failure never leaves a workspace locked. It also works across sandboxes, bind mounts and devices
 * that share a disk, where socket names and process ids would fail.
 * Any user who can open a file can lock it, so only the owner of `.owner` may open it. The file is never deleted,
 * because one process could then lock the old file and another the new one. `.lock` only says who holds the lock.
 */
export async function lockWorkspace(
  root: string,
  now: number,
  log: Log,
  writeIntervalMs = 1000,
): Promise<WorkspaceLock> {
  const record = join(root, '.lock')
  const letGo = await lockFile(join(root, '.owner'), log, writeIntervalMs)
  if (!letGo) {
    const holder = await readJsonOrNull<LockHolder>(record).catch(() => null)
    const pid = holder?.pid ?? '?'
    throw new StoreError('io', t('The workspace is in use by another process (pid {pid})', { pid }))
  }
  const holder = JSON.stringify({ pid: process.pid, startedAt: now } satisfies LockHolder)
  // Don't fail if the disk is full, because users must still be able to open their files.
  await writeFile(record, holder, { mode: 0o644 }).catch((error) =>
    log('warn', "couldn't write .lock", error),
  )
  return {
    async release() {
      await rm(record, { force: true })
      letGo()
    },
  }
}

type ReleaseLock = () => void

/** Flags that lock a file while it is being opened. Linux has no such flags. */
const LOCKING_FLAGS = { darwin: 0x20 | constants.O_NONBLOCK, win32: 0x10000000 }[process.platform as string]

/** Locks a file. Returns a function that releases the lock, or null if another process holds it. */
async function lockFile(path: string, log: Log, writeIntervalMs: number): Promise<ReleaseLock | null> {
  if (LOCKING_FLAGS) {
    try {
      return createRelease(openOrCreate(path, LOCKING_FLAGS))
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (code === 'EAGAIN' || code === 'EBUSY') return null
      if (code !== 'ENOTSUP') throw error
    }
  }
  const file = openOrCreate(path)
  if (file === null) {
    log('warn', 'the workspace takes no new files, not even its lock')
    return () => {}
  }
  const answer = LOCKING_FLAGS ? 'unable' : await lockWithFlock(file)
  const letGo =
    answer === 'held'
      ? createRelease(file)
      : answer === 'unable'
        ? await lockByWriting(file, path, writeIntervalMs)
        : null
  if (!letGo) closeSync(file)
  return letGo
}

const createRelease = (file: number | null) => () => {
  if (file !== null) closeSync(file)
}

/**
 * Opens the file to lock, and creates it if it is missing. Returns null if it can't be created, for example on a full
 * disk. No lock is needed then, because no store can save anything.
 */
function openOrCreate(path: string, flags = 0): number | null {
  try {
    return openSync(path, constants.O_RDWR | constants.O_CREAT | flags, 0o600)
  } catch (error) {
    if (!['EACCES', 'EDQUOT', 'ENOSPC', 'EROFS'].includes((error as NodeJS.ErrnoException).code ?? ''))
      throw error
    try {
      return openSync(path, constants.O_RDONLY | flags)
    } catch (second) {
      if (isMissing(second)) return null
      throw second
    }
  }
}

/**
 * Locks an open file on Linux. Node.js has no function for this, but every Linux has the program `flock`. It shares the
 * open file with this process, so the lock remains when the program has ended.
 */
function lockWithFlock(fileDescriptor: number): Promise<'held' | 'taken' | 'unable'> {
  return new Promise((resolve) => {
    const child = spawn('flock', ['-x', '-n', '3'], { stdio: ['ignore', 'ignore', 'pipe', fileDescriptor] })
    let complaint = ''
    child.stderr!.on('data', (text) => {
      complaint += text
    })
    child.on('error', () => resolve('unable'))
    child.on('close', (code) => resolve(code === 0 ? 'held' : code === 1 && !complaint ? 'taken' : 'unable'))
  })
}

/** After this many missed writes, the store that holds the lock counts as gone. A busy store may miss a few. */
const MISSED_WRITES_ALLOWED = 5

/**
 * Locks a file on the few disks and systems without file locks. The holder of the lock keeps writing to the file, so a
 * file whose content changes is locked. After a crash, the next start waits a few seconds to see that the content no
 * longer changes.
 */
async function lockByWriting(
  file: number,
  path: string,
  writeIntervalMs: number,
): Promise<ReleaseLock | null> {
  const read = () => readFile(path, 'latin1')
  const found = await read()
  if (found) {
    await sleep(MISSED_WRITES_ALLOWED * writeIntervalMs)
    if ((await read()) !== found) return null
  }
  const name = `${process.pid} ${Math.random()} `.padEnd(40)
  let beats = 0
  const next = () => name + String(++beats).padStart(12)
  try {
    writeSync(file, next(), 0)
  } catch {
    // Nothing can be written to this disk, so no other store can change the workspace either.
    return createRelease(file)
  }
  // If two stores start at once, the store that writes last gets the lock.
  await sleep(writeIntervalMs)
  if (!(await read()).startsWith(name)) return null
  const timer = setInterval(() => write(file, next(), 0, () => {}), writeIntervalMs).unref()
  return () => {
    clearInterval(timer)
    ftruncateSync(file)
    closeSync(file)
  }
}
