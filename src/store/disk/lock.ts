import { spawn } from 'node:child_process'
import { closeSync, constants, ftruncateSync, openSync, write, writeSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { t } from '../../shared/i18n/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { isMissing, readJsonOrNull } from './atomic.ts'

interface Holder {
  pid: number
  startedAt: number
}

export interface WorkspaceLock {
  release(): Promise<void>
}

/**
 * One store a workspace, whatever path leads to it. The lock is the kernel's own, on a file in the workspace: it holds
 * across bind mounts, sandboxes with processes and networks of their own, and computers that share a disk, and it ends
 * with its process, so that no kill and no power cut keeps people out. Names of sockets and processes do none of that.
 *
 * Whoever can open a file can lock it, so this one opens for its owner only. It is never removed: one process could
 * hold the old file and another one the new. `.lock` just tells everybody who holds it.
 */
export async function lockWorkspace(
  root: string,
  now: number,
  log: Log,
  pulseMs = 1000,
): Promise<WorkspaceLock> {
  const record = join(root, '.lock')
  const letGo = await hold(join(root, '.owner'), log, pulseMs)
  if (!letGo) {
    const holder = await readJsonOrNull<Holder>(record).catch(() => null)
    const pid = holder?.pid ?? '?'
    throw new StoreError('io', t('The workspace is in use by another process (pid {pid})', { pid }))
  }
  const holder = JSON.stringify({ pid: process.pid, startedAt: now } satisfies Holder)
  // with a full disk people still have to get at their files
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

type LetGo = () => void

/** Flags that lock a file as it is opened; Linux has none. */
const LOCKING = { darwin: 0x20 | constants.O_NONBLOCK, win32: 0x10000000 }[process.platform as string]

/** Null when somebody else holds the file. */
async function hold(path: string, log: Log, pulseMs: number): Promise<LetGo | null> {
  if (LOCKING) {
    try {
      return letGoOf(open(path, LOCKING))
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      if (code === 'EAGAIN' || code === 'EBUSY') return null
      if (code !== 'ENOTSUP') throw error
    }
  }
  const file = open(path)
  if (file === null) {
    log('warn', 'the workspace takes no new files, not even its lock')
    return () => {}
  }
  const answer = LOCKING ? 'unable' : await lockOpenFile(file)
  const letGo =
    answer === 'held' ? letGoOf(file) : answer === 'unable' ? await holdByPulse(file, path, pulseMs) : null
  if (!letGo) closeSync(file)
  return letGo
}

const letGoOf = (file: number | null) => () => {
  if (file !== null) closeSync(file)
}

/** Null where the file is missing and can't be made, so that nobody can save anything either. */
function open(path: string, flags = 0): number | null {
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
 * Node.js can't lock, but every Linux has a program that does. The lock belongs to the open file, which this process
 * shares with it for a moment, and stays when the program has ended.
 */
function lockOpenFile(file: number): Promise<'held' | 'taken' | 'unable'> {
  return new Promise((resolve) => {
    const child = spawn('flock', ['-x', '-n', '3'], { stdio: ['ignore', 'ignore', 'pipe', file] })
    let complaint = ''
    child.stderr!.on('data', (text) => {
      complaint += text
    })
    child.on('error', () => resolve('unable'))
    child.on('close', (code) => resolve(code === 0 ? 'held' : code === 1 && !complaint ? 'taken' : 'unable'))
  })
}

/** A store that is busy misses some beats. */
const SILENT_BEATS = 5

/**
 * For the few disks and systems without locks: the holder writes into the file all the time, and a file that changes
 * is held. What a kill leaves behind costs the next start some seconds.
 */
async function holdByPulse(file: number, path: string, pulseMs: number): Promise<LetGo | null> {
  const read = () => readFile(path, 'latin1')
  const found = await read()
  if (found) {
    await sleep(SILENT_BEATS * pulseMs)
    if ((await read()) !== found) return null
  }
  const name = `${process.pid} ${Math.random()} `.padEnd(40)
  let beats = 0
  const next = () => name + String(++beats).padStart(12)
  try {
    writeSync(file, next(), 0)
  } catch {
    // a disk that takes nothing
    return letGoOf(file)
  }
  // of two that start at once the later one stays
  await sleep(pulseMs)
  if (!(await read()).startsWith(name)) return null
  const timer = setInterval(() => write(file, next(), 0, () => {}), pulseMs).unref()
  return () => {
    clearInterval(timer)
    ftruncateSync(file)
    closeSync(file)
  }
}
