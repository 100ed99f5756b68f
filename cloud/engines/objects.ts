import { createReadStream } from 'node:fs'
import { copyFile, link, mkdir, open, rename, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isId, randomText } from '../../src/shared/cloud/keys.ts'

export type Bytes = AsyncIterable<Uint8Array>

/** Bytes too large for the database. Whole or not there; never changed in place. */
export interface Objects {
  /** Fails, and stores nothing, when the bytes aren't `size` many. */
  put(id: string, bytes: Bytes, size: number): Promise<void>
  /** Whether it is there with all its bytes. */
  has(id: string, size: number): Promise<boolean>
  /** `end` is the last byte's place. Fails when it isn't there. */
  get(id: string, range?: { start: number; end: number }): Promise<Readable>
  /** All of it; null where the store lost it, or some of its bytes. */
  find(id: string, size: number): Promise<Readable | null>
  copy(from: string, to: string): Promise<void>
  drop(id: string): Promise<void>
  /** An object that arrives in parts, numbered from 1. */
  parts: {
    put(upload: string, part: number, bytes: Bytes, size: number): Promise<void>
    join(upload: string, count: number, id: string, size: number): Promise<void>
    /** The parts one after the other, to hash them before they are joined. */
    read(upload: string, count: number): Bytes
    drop(upload: string): Promise<void>
  }
}

export class SizeError extends Error {}

/** Clears away what a killed process was writing. Only while nobody else works on the folder. */
export const dropUnfinished = (folder: string) => rm(join(folder, 'new'), { recursive: true, force: true })

export function folderObjects(folder: string): Objects {
  const place = (kind: string, id: string) => {
    if (!isId(id)) throw new Error('Not an object’s id')
    return join(folder, kind, id.slice(-2), id)
  }

  async function write(path: string, bytes: Bytes, size: number) {
    const temporary = join(
      folder,
      'new',
      randomText(20, (bytes) => crypto.getRandomValues(bytes)),
    )
    await Promise.all([
      mkdir(dirname(path), { recursive: true }),
      mkdir(dirname(temporary), { recursive: true }),
    ])
    // opened first: bytes that are refused at once would leave a file that comes into being after it was removed
    const file = await open(temporary, 'w')
    try {
      await pipeline(bytes, counted(size), file.createWriteStream({ flush: true }))
      await rename(temporary, path)
      await flush(dirname(path))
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
      // nothing is changed in place, so two names of one file are as good as two files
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

/** Passes bytes on and fails unless they are `size` many. */
export function counted(size: number) {
  return async function* (bytes: Bytes) {
    let seen = 0
    for await (const chunk of bytes) {
      seen += chunk.length
      if (seen > size) break
      yield chunk
    }
    if (seen !== size) throw new SizeError(`${size} bytes were announced, not ${seen}`)
  }
}

/** A renamed file survives a power cut only once its folder is on the disk too. */
async function flush(folder: string) {
  if (process.platform === 'win32') return
  const handle = await open(folder)
  await handle.sync().finally(() => handle.close())
}
