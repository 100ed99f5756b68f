/**
 * Ensures that only one instance of the application uses a data folder. A second start sends its arguments to the
 * running instance and ends.
 */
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

/** Maximum length of a socket's path. The operating system rejects longer ones. */
const MAX_SOCKET_PATH = 100
const HEARD = '…'
const TAKEN = 'ok'
/** Age from which a lock is considered to be left over from a crash, in ms. */
const STALE_LOCK_MS = 5000
/**
 * How often a start tries to claim the data folder. The attempts are 50 ms apart, so together they take longer than
 * `STALE_LOCK_MS`.
 */
const MAX_ATTEMPTS = 150

/** Returns the path of the socket on which the running instance listens. */
async function socketPathOf(userDataFolder: string): Promise<string> {
  // Load `node:crypto` only when it is needed. The browser starts only after this module has loaded, so loading it here
  // would delay the first window.
  const digest = () =>
    process
      .getBuiltinModule('node:crypto')
      .createHash('sha1')
      .update(userDataFolder)
      .digest('hex')
      .slice(0, 16)
  if (process.platform === 'win32') return `\\\\.\\pipe\\mirelo-${digest()}`
  const inside = join(userDataFolder, 'instance.sock')
  if (inside.length <= MAX_SOCKET_PATH) return inside
  // The socket must be in a folder that belongs to this user. Otherwise another user could create a socket there first
  // and receive the arguments.
  const folder = join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), `mirelo-${userInfo().uid}`)
  return join(
    ensurePrivateFolder(folder) ? folder : await findOrCreateRandomFolder(userDataFolder),
    `${digest()}.sock`,
  )
}

/** Whether a folder belongs to this user and other users can't access it. Creates the folder if it is missing. */
function ensurePrivateFolder(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
  } catch {
    // The path belongs to a file or a broken link, or the folder can't be created.
    return false
  }
  const found = lstatSync(folder)
  return found.isDirectory() && found.uid === userInfo().uid && (found.mode & 0o077) === 0
}

/**
 * Returns another folder for the socket if a different user has already created the usual one. The folder's name is
 * random, so it is stored in the file `door` in the data folder for later starts.
 */
async function findOrCreateRandomFolder(userDataFolder: string): Promise<string> {
  const name = join(userDataFolder, 'door')
  const known = () => {
    const folder = existsSync(name) ? readFileSync(name, 'utf8') : ''
    return folder && existsSync(folder) && ensurePrivateFolder(folder) ? folder : null
  }
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const folder =
      known() ??
      (await tryRunLocked(name, () => {
        const made = known() ?? mkdtempSync(join(tmpdir(), 'mirelo-'))
        writeFileSync(name, made, { mode: 0o600 })
        return made
      }))
    if (folder) return folder
  }
  throw new Error(`Mirelo can't write in ${userDataFolder}`)
}

/**
 * Runs a function under a lock, so that only one of several simultaneous starts runs it. If another start has the lock,
 * waits briefly and returns null.
 */
async function tryRunLocked<Result>(
  lockedPath: string,
  run: () => Result | Promise<Result>,
): Promise<Result | null> {
  const lock = `${lockedPath}.lock`
  try {
    mkdirSync(lock)
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    // On a full disk no lock can be created. Run the function without it, so that the remains of a crash are removed
    // nevertheless.
    if (code === 'ENOSPC' || code === 'EDQUOT') return run()
    if (code === 'EROFS') throw error
    // Use the absolute difference. After a power failure the clock may be wrong, so that the lock seems to be from the
    // future.
    const age = Math.abs(Date.now() - (statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? 0))
    if (age > STALE_LOCK_MS) rmSync(lock, { recursive: true, force: true })
    await sleep(50)
    return null
  }
  try {
    return await run()
  } finally {
    rmSync(lock, { recursive: true, force: true })
  }
}

/**
 * Handles the arguments of a later start of the application. The later process ends when the promise resolves. If this
 * instance ends first, the later process takes its place.
 */
type HandleArguments = (args: string[]) => Promise<void> | void

export interface Instance {
  /**
   * Sets the function that handles the arguments of later starts. It is also called for later starts that have already
   * happened.
   */
  listen(run: HandleArguments): void
  end(): void
}

/**
 * Makes this process the only instance for a data folder. If another instance is already running, sends it the
 * arguments and returns null.
 */
export async function becomeOnlyInstance(userDataFolder: string, args: string[]): Promise<Instance | null> {
  try {
    return await claimDataFolder(userDataFolder, args)
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    // Users see only this message when they start the application on a read-only disk or with another user's folder.
    if (!['EACCES', 'EPERM', 'EROFS'].includes(code)) throw error
    throw new Error(`Mirelo can't write in ${userDataFolder} (${code})`, { cause: error })
  }
}

async function claimDataFolder(userDataFolder: string, args: string[]): Promise<Instance | null> {
  const early: string[][] = []
  let onSecond: HandleArguments = (given) => void early.push(given)
  const waiting = new Set<Socket>()
  ensureOwnerOnlyFolder(userDataFolder)
  const door = await socketPathOf(userDataFolder)
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const server = await listenOnSocket(door, waiting, (given) => onSecond(given))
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
    const answer = await sendArguments(door, args)
    if (answer === 'taken') return null
    if (answer === 'silent') break
    if (answer === 'nobody' && (await sendArgumentsOrRemoveSocket(door, args))) return null
  }
  throw new Error('Mirelo already runs on this folder and does not answer')
}

/** Makes the data folder inaccessible to other users of this device, because it contains documents and accounts. */
function ensureOwnerOnlyFolder(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    chmodSync(folder, 0o700)
  } catch (error) {
    // The folder belongs to another user, or the disk doesn't support permissions.
    console.warn('[instance] other users may be able to read the application’s folder:', error)
  }
}

/**
 * Removes the socket if it was left by a crash. The lock prevents simultaneous starts from removing each other's
 * socket. Returns true if another instance is running after all and has received the arguments.
 */
async function sendArgumentsOrRemoveSocket(socketPath: string, args: string[]): Promise<boolean> {
  const taken = await tryRunLocked(socketPath, async () => {
    const answer = await sendArguments(socketPath, args)
    if (answer === 'nobody') rmSync(socketPath, { force: true })
    return answer === 'taken'
  })
  return taken ?? false
}

function listenOnSocket(
  socketPath: string,
  openSockets: Set<Socket>,
  onSecondStart: HandleArguments,
): Promise<Server | null> {
  return new Promise((done, fail) => {
    const server = createServer((socket) => {
      let text = ''
      socket.setEncoding('utf8')
      openSockets.add(socket)
      socket.on('error', () => {}).on('close', () => openSockets.delete(socket))
      socket.on('data', async (part: string) => {
        text += part
        if (!text.endsWith('\n') || text.length > 1e6) return
        socket.write(HEARD)
        try {
          const given: unknown = JSON.parse(text)
          if (Array.isArray(given)) await onSecondStart(given.map(String))
        } catch (error) {
          console.warn('[instance] a second start was not understood:', error)
        }
        socket.end(TAKEN)
      })
    })
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? done(null) : fail(error),
    )
    server.listen(socketPath, () => {
      server.unref()
      done(server)
    })
  })
}

function sendArguments(socketPath: string, args: string[]): Promise<'taken' | 'left' | 'nobody' | 'silent'> {
  return new Promise((done) => {
    const socket = connect(socketPath)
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
      // An instance that is just ending may close the connection without a response.
      done(answer.endsWith(TAKEN) ? 'taken' : silent ? 'silent' : reached ? 'left' : 'nobody')
    })
  })
}
