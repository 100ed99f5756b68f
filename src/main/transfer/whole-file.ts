import { randomBytes } from 'node:crypto'
import { link, mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/**
 * The file gets its name once all of it is on the disk: a part of it would pass for the whole after a crash. Without
 * `replaces` a name that somebody else took is an error.
 */
export async function writeWhole(path: string, bytes: Uint8Array, { replaces = false } = {}): Promise<void> {
  const part = join(dirname(path), `.${randomBytes(8).toString('hex')}.part`)
  try {
    const file = await open(part, 'wx')
    try {
      await file.writeFile(bytes)
      await file.sync()
    } finally {
      await file.close()
    }
    await (replaces ? rename(part, path) : nameFree(part, path))
  } finally {
    await rm(part, { force: true }).catch(() => {})
  }
}

async function nameFree(part: string, path: string): Promise<void> {
  try {
    await link(part, path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error
    // some disks know no links: the name is taken first
    await (await open(path, 'wx')).close()
    await rename(part, path)
  }
}

/** With those above it. Of several at once Node.js calls a full disk a missing folder: a single step says what is wrong. */
export async function makeFolder(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || path === dirname(path)) throw error
    await makeFolder(dirname(path))
    await mkdir(path)
  }
}
