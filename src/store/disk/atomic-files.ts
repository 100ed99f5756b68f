import { randomBytes } from 'node:crypto'
import { type BigIntStats, constants } from 'node:fs'
import { copyFile, link, mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { readFileBytes } from './read-file.ts'

const FILE_PERMISSIONS = 0o644

/** Creates a folder and its missing parents. Returns the first folder that was created. */
async function createFolderWithParents(path: string): Promise<string | undefined> {
  try {
    return await mkdir(path, { recursive: true })
  } catch (error) {
    // On a full disk, Node.js reports that a parent is missing. Creating the folders one by one gives the real error.
    if (!isMissing(error) || path === dirname(path)) throw error
    const first = await createFolderWithParents(dirname(path))
    await mkdir(path)
    return first ?? path
  }
}

/**
 * Creates a folder if it is missing. Also makes sure that it survives a power failure, because everything written into
 * it would be lost with it.
 */
export const createDurableFolder = async (path: string): Promise<void> => {
  const first = await createFolderWithParents(path)
  if (first) await syncFolder(dirname(first))
}

/**
 * Makes sure that new and renamed files in a folder survive a power failure. Does nothing on systems that can't open
 * folders.
 */
export async function syncFolder(path: string): Promise<void> {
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
 * Returns an id that differs between a file and its copies. It also changes if another file takes the file's path, for
 * example from a backup. On Linux this is the creation time, because inode numbers are reused. On other systems it is
 * the inode number, because copies may keep the creation time.
 */
const fileIdentity = ({ ino, birthtimeNs }: BigIntStats): string =>
  String((process.platform === 'linux' && birthtimeNs) || ino)

/** The content of a file, or a function that creates it from the file's id (see `fileIdentity`). */
type FileContent = string | Uint8Array | ((name: string) => string)

/** Writes data to a new temporary file, and returns its path once the data is on disk. */
async function writeTemporary(tmpDir: string, data: FileContent): Promise<string> {
  const path = join(tmpDir, `${randomBytes(8).toString('hex')}.tmp`)
  const file = await open(path, 'wx', FILE_PERMISSIONS)
  try {
    await file.writeFile(
      typeof data === 'function' ? data(fileIdentity(await file.stat({ bigint: true }))) : data,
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

/** Error codes for a file that another program has locked. */
const LOCKED_FILE_CODES: readonly unknown[] = ['EACCES', 'EBUSY', 'EPERM']
/** Longest pause between two attempts to rename a locked file, in ms. */
const MAX_RETRY_PAUSE_MS = 1000

/** Renames a file. On Windows, virus scanners lock new files for a moment, so several attempts are made. */
export async function renameWithRetries(from: string, to: string): Promise<void> {
  for (let wait = 10; ; wait *= 2) {
    try {
      return await rename(from, to)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (process.platform !== 'win32' || !LOCKED_FILE_CODES.includes(code) || wait > MAX_RETRY_PAUSE_MS)
        throw error
    }
    await new Promise((resolve) => setTimeout(resolve, wait))
  }
}

async function replaceFile(temporaryPath: string, path: string): Promise<void> {
  try {
    await renameWithRetries(temporaryPath, path)
  } catch (error) {
    await rm(temporaryPath, { force: true })
    throw error
  }
  await syncFolder(dirname(path))
}

/**
 * Replaces a file's content. Whatever happens, the file has either the old or the new content. `tmpDir` must be on the
 * same volume.
 */
export async function atomicWrite(tmpDir: string, path: string, data: FileContent): Promise<void> {
  await replaceFile(await writeTemporary(tmpDir, data), path)
}

const toJson = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`

export function writeJsonAtomic(tmpDir: string, path: string, value: unknown): Promise<void> {
  return atomicWrite(tmpDir, path, toJson(value))
}

/**
 * Like `writeJsonAtomic`, for records that must later notice if they were copied or restored from a backup, see
 * `wasCopiedOrRestored`.
 */
export function writeJsonWithIdentity(tmpDir: string, path: string, value: object): Promise<void> {
  return atomicWrite(tmpDir, path, (writtenTo) => toJson({ ...value, writtenTo }))
}

/**
 * Whether a record was copied or restored from a backup since `writeJsonWithIdentity` saved it. False for missing and
 * damaged records, and for records of earlier versions of the application, which don't contain the file's id. The
 * content and the id are read from the same open file, because another store that is just closing may still replace the
 * file.
 */
export async function wasCopiedOrRestored(path: string): Promise<boolean> {
  const file = await open(path, 'r').catch(fallbackIfMissing(null))
  if (!file) return false
  try {
    const record = parseJsonOrNull<{ writtenTo?: string }>(await file.readFile('utf8'))
    return !!record?.writtenTo && fileIdentity(await file.stat({ bigint: true })) !== record.writtenTo
  } finally {
    await file.close()
  }
}

/**
 * Reads a JSON file. Returns null if it is missing or damaged. Throws if it can't be read at the moment, because its
 * content may be intact.
 */
export async function readJsonOrNull<T>(path: string): Promise<T | null> {
  let text: string
  try {
    text = (await readFileBytes(path)).toString()
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  return parseJsonOrNull(text)
}

function parseJsonOrNull<T>(text: string): T | null {
  try {
    return JSON.parse(text) as T
  } catch {
    return null
  }
}

/** Writes a JSON file. The previous one is kept as `.bak`, unless it was damaged. */
export async function writeJsonWithBackup(tmpDir: string, path: string, value: unknown): Promise<void> {
  const temporary = await writeTemporary(tmpDir, toJson(value))
  if ((await readJsonOrNull(path)) !== null) await renameWithRetries(path, `${path}.bak`)
  await replaceFile(temporary, path)
}

/** Reads a JSON file, or its `.bak` if the file is missing or damaged. */
export async function readJsonWithBackup<T>(
  path: string,
  isValid: (value: T) => boolean = () => true,
): Promise<{ value: T; fromBackup: boolean } | null> {
  const value = await readJsonOrNull<T>(path)
  if (value !== null && isValid(value)) return { value, fromBackup: false }
  const backup = await readJsonOrNull<T>(`${path}.bak`)
  return backup === null || !isValid(backup) ? null : { value: backup, fromBackup: true }
}

export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT'
}

/**
 * Creates a second name (hard link) for a file. Only for files that are never changed in place. Copies the file on
 * disks without hard links.
 */
export async function linkOrCopy(from: string, to: string): Promise<void> {
  try {
    await link(from, to)
  } catch (error) {
    if (isMissing(error)) throw error
    // Never overwrite an existing file, because other names may share its content.
    await copyFile(from, to, constants.COPYFILE_EXCL)
    const copy = await open(to, 'r+')
    await copy.sync().finally(() => copy.close())
  }
}

/** Returns a handler for `catch`. It returns `fallback` if a file is missing, and throws all other errors. */
export const fallbackIfMissing =
  <T>(fallback: T) =>
  (error: unknown): T => {
    if (isMissing(error)) return fallback
    throw error
  }
