import { randomBytes } from 'node:crypto'
import { link, mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/**
 * Writes a file under a temporary name, and renames it once it is completely on disk. A crash can therefore never leave
 * an incomplete file under the final name. Fails if the file already exists, unless `replaces` is set.
 */
export async function writeFileAtomically(
  path: string,
  bytes: Uint8Array,
  { replaces = false } = {},
): Promise<void> {
  const temporaryPath = join(dirname(path), `.${randomBytes(8).toString('hex')}.part`)
  try {
    const file = await open(temporaryPath, 'wx')
    try {
      await file.writeFile(bytes)
      await file.sync()
    } finally {
      await file.close()
    }
    await (replaces ? rename(temporaryPath, path) : renameWithoutOverwriting(temporaryPath, path))
  } finally {
    await rm(temporaryPath, { force: true }).catch(() => {})
  }
}

async function renameWithoutOverwriting(temporaryPath: string, targetPath: string): Promise<void> {
  try {
    await link(temporaryPath, targetPath)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error
    // some file systems don't support hard links: reserve the name with an empty file, then replace that
    await (await open(targetPath, 'wx')).close()
    await rename(temporaryPath, targetPath)
  }
}

/**
 * Creates a folder and its missing parent folders. If Node.js has to create several folders at once and the disk is
 * full, it reports a missing folder instead. Creating them one by one gives the correct error.
 */
export async function createFolderWithParents(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || path === dirname(path)) throw error
    await createFolderWithParents(dirname(path))
    await mkdir(path)
  }
}
