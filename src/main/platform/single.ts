/** One running application for each user-data folder: a second start hands its arguments over and leaves. */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** Longer paths can't name a socket. */
const LONGEST = 100
const HEARD = '…'
const TAKEN = 'ok'
/** An older lock was left by a crash. */
const LOCK_MS = 5000
/** With a pause between two, they outlast such a lock. */
const MOST_ATTEMPTS = 150

async function doorOf(userData: string): Promise<string> {
  // loaded only where it is needed: the browser's start waits for this file
  const digest = () =>
    process.getBuiltinModule('node:crypto').createHash('sha1').update(userData).digest('hex').slice(0, 16)
  if (process.platform === 'win32') return `\\\\.\\pipe\\mirelo-${digest()}`
  const inside = join(userData, 'instance.sock')
  if (inside.length <= LONGEST) return inside
  // a folder of our own, so that nobody else can stand at the door
  const folder = join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), `mirelo-${userInfo().uid}`)
  return join(isOurs(folder) ? folder : await namedFolder(userData), `${digest()}.sock`)
}

/** Whether a folder is this user's own and closed to others. Where it is missing, it is made. */
function isOurs(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
  } catch {
    // a file stands there, a link that leads nowhere, or nothing can be made
    return false
  }
  const found = lstatSync(folder)
  return found.isDirectory() && found.uid === userInfo().uid && (found.mode & 0o077) === 0
}

/** Somebody else made the usual folder first: one whose name nobody can guess, which the data folder tells. */
async function namedFolder(userData: string): Promise<string> {
  const name = join(userData, 'door')
  const known = () => {
    const folder = existsSync(name) ? readFileSync(name, 'utf8') : ''
    return folder && existsSync(folder) && isOurs(folder) ? folder : null
  }
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const folder =
      known() ??
      (await alone(name, () => {
        const made = known() ?? mkdtempSync(join(tmpdir(), 'mirelo-'))
        writeFileSync(name, made, { mode: 0o600 })
        return made
      }))
    if (folder) return folder
  }
  throw new Error(`Mirelo can't write in ${userData}`)
}

/** Of two starts at once only one does this; the other one gets null after a moment. */
async function alone<Result>(place: string, run: () => Result | Promise<Result>): Promise<Result | null> {
  const lock = `${place}.lock`
  try {
    mkdirSync(lock)
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    // a full disk has no room for the lock, and what a crash left behind goes all the same
    if (code === 'ENOSPC' || code === 'EDQUOT') return run()
    if (code === 'EROFS') throw error
    // after a power cut the clock may show a time before the crash
    const age = Math.abs(Date.now() - (statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? 0))
    if (age > LOCK_MS) rmSync(lock, { recursive: true, force: true })
    await sleep(50)
    return null
  }
  try {
    return await run()
  } finally {
    rmSync(lock, { recursive: true, force: true })
  }
}

/** The later start leaves when this is done; if this application ends before, it starts by itself. */
type Take = (args: string[]) => Promise<void> | void

export interface Instance {
  /** Hears the arguments of every later start, also of those that came before. */
  listen(run: Take): void
  end(): void
}

/** Null when another instance runs and has taken the arguments. */
export async function becomeOnly(userData: string, args: string[]): Promise<Instance | null> {
  try {
    return await findPlace(userData, args)
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    // this is all that somebody reads who starts it on a locked disk or in another's folder
    if (!['EACCES', 'EPERM', 'EROFS'].includes(code)) throw error
    throw new Error(`Mirelo can't write in ${userData} (${code})`, { cause: error })
  }
}

async function findPlace(userData: string, args: string[]): Promise<Instance | null> {
  const early: string[][] = []
  let onSecond: Take = (given) => void early.push(given)
  const waiting = new Set<Socket>()
  keepToOwner(userData)
  const door = await doorOf(userData)
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const server = await listen(door, waiting, (given) => onSecond(given))
    if (server) {
      return {
        listen(run) {
          onSecond = run
          for (const given of early.splice(0)) run(given)
        },
        end() {
          server.close()
          if (process.platform !== 'win32') rmSync(door, { force: true })
          for (const socket of waiting) socket.destroy()
        },
      }
    }
    const answer = await handOver(door, args)
    if (answer === 'taken') return null
    if (answer === 'silent') break
    if (answer === 'nobody' && (await clearDoor(door, args))) return null
  }
  throw new Error('Mirelo already runs on this folder and does not answer')
}

/** Documents, names and accounts lie in it: other people on this computer don't get in, whatever the files allow. */
function keepToOwner(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    chmodSync(folder, 0o700)
  } catch (error) {
    // somebody else's folder, or a disk without rights
    console.warn('[instance] other users may be able to read the application’s folder:', error)
  }
}

/**
 * Removes what a crash left behind. Two starts at once must not remove each other's door: true when the other one
 * has taken the arguments.
 */
async function clearDoor(door: string, args: string[]): Promise<boolean> {
  const taken = await alone(door, async () => {
    const answer = await handOver(door, args)
    if (answer === 'nobody') rmSync(door, { force: true })
    return answer === 'taken'
  })
  return taken ?? false
}

function listen(door: string, waiting: Set<Socket>, onSecond: Take): Promise<Server | null> {
  return new Promise((done, fail) => {
    const server = createServer((socket) => {
      let text = ''
      socket.setEncoding('utf8')
      waiting.add(socket)
      socket.on('error', () => {}).on('close', () => waiting.delete(socket))
      socket.on('data', async (part: string) => {
        text += part
        if (!text.endsWith('\n') || text.length > 1e6) return
        socket.write(HEARD)
        try {
          const given: unknown = JSON.parse(text)
          if (Array.isArray(given)) await onSecond(given.map(String))
        } catch (error) {
          console.warn('[instance] a second start was not understood:', error)
        }
        socket.end(TAKEN)
      })
    })
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? done(null) : fail(error),
    )
    server.listen(door, () => {
      server.unref()
      done(server)
    })
  })
}

function handOver(door: string, args: string[]): Promise<'taken' | 'left' | 'nobody' | 'silent'> {
  return new Promise((done) => {
    const socket = connect(door)
    let reached = false
    let silent = false
    let answer = ''
    const late = setTimeout(() => {
      silent = reached
      socket.destroy()
    }, 3000)
    socket.on('connect', () => {
      reached = true
      socket.write(`${JSON.stringify(args)}\n`)
    })
    socket.on('data', (part) => {
      clearTimeout(late)
      answer += part
    })
    socket.on('error', () => {})
    socket.on('close', () => {
      clearTimeout(late)
      // one that ends just now may hang up before it has said anything
      done(answer.endsWith(TAKEN) ? 'taken' : silent ? 'silent' : reached ? 'left' : 'nobody')
    })
  })
}
