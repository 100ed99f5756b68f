import { createReadStream } from 'node:fs'
import { copyFile, link, mkdir, open, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isId, randomLettersAndDigits } from '../../src/shared/cloud/keys.ts'

export type ByteStream = AsyncIterable<Uint8Array>

/** A store for data that is too large for the database. An object is either complete or missing, and never changes. */
export interface ObjectStore {
  /** Throws and stores nothing if there aren't exactly `size` bytes */
  put(id: string, bytes: ByteStream, size: number): Promise<void>
  /** Whether the object exists with all its bytes */
  has(id: string, size: number): Promise<boolean>
  /**
   * Returns an object or a part of it. `range.end` is the position of the last byte that is included. Throws if the
   * object doesn't exist.
   */
  get(id: string, range?: { start: number; end: number }): Promise<Readable>
  /** Returns the whole object, or null if it is missing or incomplete */
  find(id: string, size: number): Promise<Readable | null>
  copy(from: string, to: string): Promise<void>
  drop(id: string): Promise<void>
  /** Objects that are uploaded in parts, numbered from 1 */
  parts: {
    put(upload: string, part: number, bytes: ByteStream, size: number): Promise<void>
    join(upload: string, count: number, id: string, size: number): Promise<void>
    /** Returns the bytes of all parts, to calculate their hash before they are joined */
    read(upload: string, count: number): ByteStream
    drop(upload: string): Promise<void>
  }
}

export class SizeError extends Error {}

/**
 * Deletes incomplete files that a killed process has left behind. Call this only while no other process uses the
 * folder.
 */
export const deleteUnfinished = (folder: string) => rm(join(folder, 'new'), { recursive: true, force: true })

export function openFolderStore(folder: string): ObjectStore {
  const place = (kind: string, id: string) => {
    if (!isId(id)) throw new Error('Not an object’s id')
    return join(folder, kind, id.slice(-2), id)
  }

  async function write(path: string, bytes: ByteStream, size: number) {
    const temporary = join(
      folder,
      'new',
      randomLettersAndDigits(20, (bytes) => crypto.getRandomValues(bytes)),
    )
    await Promise.all([
      mkdir(dirname(path), { recursive: true }),
      mkdir(dirname(temporary), { recursive: true }),
    ])
    // Open the file first. Otherwise, if the data is refused immediately, the stream would still create the file after
    // it was removed below.
    const file = await open(temporary, 'w')
    try {
      await pipeline(bytes, createSizeCheck(size), file.createWriteStream({ flush: true }))
      await rename(temporary, path)
      await fsyncFolder(dirname(path))
    } catch (error) {
      await file.close().catch(() => {})
      await rm(temporary, { force: true })
      throw error
    }
  }

  async function read(path: string, range?: { start: number; end: number }) {
    const file = await open(path)
    return createReadStream('', { fd: file, ...range })
  }

  async function* readParts(upload: string, count: number) {
    for (let part = 1; part <= count; part++) yield* await read(join(place('parts', upload), String(part)))
  }

  return {
    put: (id, bytes, size) => write(place('whole', id), bytes, size),
    has: async (id, size) => (await stat(place('whole', id)).catch(() => null))?.size === size,
    get: (id, range) => read(place('whole', id), range),
    async find(id, size) {
      const file = await open(place('whole', id)).catch((error) => {
        if (error.code === 'ENOENT') return null
        throw error
      })
      if (!file) return null
      if ((await file.stat()).size === size) return createReadStream('', { fd: file })
      await file.close()
      return null
    },
    async copy(from, to) {
      await mkdir(dirname(place('whole', to)), { recursive: true })
      // Files never change, so a second name for the same file is as good as a copy.
      await link(place('whole', from), place('whole', to)).catch(() =>
        copyFile(place('whole', from), place('whole', to)),
      )
    },
    drop: (id) => rm(place('whole', id), { force: true }),
    parts: {
      put: (upload, part, bytes, size) => write(join(place('parts', upload), String(part)), bytes, size),
      join: (upload, count, id, size) => write(place('whole', id), readParts(upload, count), size),
      read: readParts,
      drop: (upload) => rm(place('parts', upload), { recursive: true, force: true }),
    },
  }
}

/** Passes bytes on, and throws unless there are exactly `expectedBytes` of them. */
export function createSizeCheck(expectedBytes: number) {
  return async function* (bytes: ByteStream) {
    let seen = 0
    for await (const chunk of bytes) {
      seen += chunk.length
      if (seen > expectedBytes) break
      yield chunk
    }
    if (seen !== expectedBytes) throw new SizeError(`${expectedBytes} bytes were announced, not ${seen}`)
  }
}

/** Writes a folder's list of files to the disk. Without this, a power failure could undo the renaming of a file. */
async function fsyncFolder(folder: string) {
  if (process.platform === 'win32') return
  const handle = await open(folder)
  await handle.sync().finally(() => handle.close())
}
