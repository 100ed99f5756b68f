import { randomBytes } from 'node:crypto'
import { type BigIntStats, constants } from 'node:fs'
import { copyFile, link, mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { readWhole } from './read.ts'

const MODE = 0o644

/** Gives the first folder that was missing. */
async function makeFolders(path: string): Promise<string | undefined> {
  try {
    return await mkdir(path, { recursive: true })
  } catch (error) {
    // so Node.js calls a full disk, too: a single step says what is wrong
    if (!isMissing(error) || path === dirname(path)) throw error
    const first = await makeFolders(dirname(path))
    await mkdir(path)
    return first ?? path
  }
}

/** What is written into the folder afterwards would be lost with it in a power cut. */
export const ensureDir = async (path: string): Promise<void> => {
  const first = await makeFolders(path)
  if (first) await fsyncDir(dirname(first))
}

/** Makes a rename or a new name in the folder outlast a power cut. Some systems can't open a folder. */
export async function fsyncDir(path: string): Promise<void> {
  const folder = await open(path, 'r').catch(() => null)
  if (!folder) return
  try {
    await folder.sync()
  } catch {
  } finally {
    await folder.close()
  }
}

/**
 * Tells a file from its copies, and from all that were ever at its place: one that came back from a backup is another.
 * Linux gives the number of a deleted file to the next one; elsewhere copies may keep its date.
 */
const nameOnDisk = ({ ino, birthtimeNs }: BigIntStats): string =>
  String((process.platform === 'linux' && birthtimeNs) || ino)

/** May need the name that its file has on the disk. */
type Data = string | Uint8Array | ((name: string) => string)

async function writeTemporary(tmpDir: string, data: Data): Promise<string> {
  const path = join(tmpDir, `${randomBytes(8).toString('hex')}.tmp`)
  const file = await open(path, 'wx', MODE)
  try {
    await file.writeFile(
      typeof data === 'function' ? data(nameOnDisk(await file.stat({ bigint: true }))) : data,
    )
    await file.sync()
  } catch (error) {
    await file.close()
    await rm(path, { force: true })
    throw error
  }
  await file.close()
  return path
}

const HELD: readonly unknown[] = ['EACCES', 'EBUSY', 'EPERM']
const LONGEST_HELD_MS = 1000

/** Scanners on Windows hold a file for a moment after it was written, and nobody can rename it meanwhile. */
export async function renameHeld(from: string, to: string): Promise<void> {
  for (let wait = 10; ; wait *= 2) {
    try {
      return await rename(from, to)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (process.platform !== 'win32' || !HELD.includes(code) || wait > LONGEST_HELD_MS) throw error
    }
    await new Promise((resolve) => setTimeout(resolve, wait))
  }
}

async function moveInto(temporary: string, path: string): Promise<void> {
  try {
    await renameHeld(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
  await fsyncDir(dirname(path))
}

/** The file is either its old or its new content, whatever happens. `tmpDir` is on the same volume. */
export async function atomicWrite(tmpDir: string, path: string, data: Data): Promise<void> {
  await moveInto(await writeTemporary(tmpDir, data), path)
}

const toJson = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`

export function writeJsonAtomic(tmpDir: string, path: string, value: unknown): Promise<void> {
  return atomicWrite(tmpDir, path, toJson(value))
}

/** As `writeJsonAtomic`, for what must notice later that it was copied or came back from a backup: see `isMoved`. */
export function writeJsonInPlace(tmpDir: string, path: string, value: object): Promise<void> {
  return atomicWrite(tmpDir, path, (writtenTo) => toJson({ ...value, writtenTo }))
}

/**
 * Whether a record lies in another file than it was written to. Those of earlier builds don't say, nor do lost and damaged ones.
 * Both are asked of one open file: a store that is just ending may still put another one at its place.
 */
export async function isMoved(path: string): Promise<boolean> {
  const file = await open(path, 'r').catch(unlessMissing(null))
  if (!file) return false
  try {
    const record = parsedOrNull<{ writtenTo?: string }>(await file.readFile('utf8'))
    return !!record?.writtenTo && nameOnDisk(await file.stat({ bigint: true })) !== record.writtenTo
  } finally {
    await file.close()
  }
}

/** Null for a file that is missing or no JSON. A file that can't be read now is an error: it may be fine. */
export async function readJsonOrNull<T>(path: string): Promise<T | null> {
  let text: string
  try {
    text = (await readWhole(path)).toString()
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  return parsedOrNull(text)
}

function parsedOrNull<T>(text: string): T | null {
  try {
    return JSON.parse(text) as T
  } catch {
    return null
  }
}

/** Keeps the previous record as `.bak`, as long as it was a good one. */
export async function writeJsonWithBackup(tmpDir: string, path: string, value: unknown): Promise<void> {
  const temporary = await writeTemporary(tmpDir, toJson(value))
  if ((await readJsonOrNull(path)) !== null) await renameHeld(path, `${path}.bak`)
  await moveInto(temporary, path)
}

export async function readJsonWithBackup<T>(
  path: string,
  isSound: (value: T) => boolean = () => true,
): Promise<{ value: T; fromBackup: boolean } | null> {
  const value = await readJsonOrNull<T>(path)
  if (value !== null && isSound(value)) return { value, fromBackup: false }
  const backup = await readJsonOrNull<T>(`${path}.bak`)
  return backup === null || !isSound(backup) ? null : { value: backup, fromBackup: true }
}

export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT'
}

/** For files that are never changed in place. Some disks know no links. */
export async function linkOrCopy(from: string, to: string): Promise<void> {
  try {
    await link(from, to)
  } catch (error) {
    if (isMissing(error)) throw error
    // never over a file that is there: others may share its bytes
    await copyFile(from, to, constants.COPYFILE_EXCL)
    const copy = await open(to, 'r+')
    await copy.sync().finally(() => copy.close())
  }
}

/** Takes a missing file for `answer`; any other failure goes on. */
export const unlessMissing =
  <T>(answer: T) =>
  (error: unknown): T => {
    if (isMissing(error)) return answer
    throw error
  }
