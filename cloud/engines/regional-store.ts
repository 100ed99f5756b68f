import { createCipheriv, createDecipheriv, createHmac } from 'node:crypto'
import { Readable } from 'node:stream'
import { SIZES } from '../../src/shared/cloud/limits.ts'
import { type ByteStream, createSizeCheck, type ObjectStore } from './object-store.ts'

/**
 * Creates a store that keeps each object where its organisation wants it, encrypted if the organisation wants that. The
 * beginning of an object's ID says which applies: "eu-" for the store in the European Union, then "k…-" for encryption
 * with the key of that name. Other IDs have no such beginning.
 */
export function createRegionalStore(
  defaultStore: ObjectStore,
  europeanStore: ObjectStore | null,
  getDataKey: (name: string) => Promise<Buffer>,
): ObjectStore {
  const storeOf = (id: string) => {
    if (!id.startsWith('eu-')) return defaultStore
    if (!europeanStore) throw new Error('MIRELO_CLOUD_OBJECTS_EU is missing, and objects lie there')
    return europeanStore
  }
  /**
   * Returns an object's encryption key, or null if the object isn't encrypted. The key is derived from the
   * organisation's key and the object's ID, so no two objects have the same key. The number of a chunk is therefore
   * enough as a nonce.
   */
  async function keyOf(id: string): Promise<Buffer | null> {
    const name = encryptionKeyName(id)
    return name === null
      ? null
      : createHmac('sha256', await getDataKey(name))
          .update(id)
          .digest()
  }
  const sealed = (key: Buffer | null, bytes: ByteStream, size: number, first = 0) =>
    key ? encryptChunks(key, createSizeCheck(size)(bytes), first) : bytes

  const objects: ObjectStore = {
    async put(id, bytes, size) {
      await storeOf(id).put(id, sealed(await keyOf(id), bytes, size), storedSize(id, size))
    },
    has: (id, size) => storeOf(id).has(id, storedSize(id, size)),
    async get(id, range) {
      const key = await keyOf(id)
      if (!key) return storeOf(id).get(id, range)
      const { start = 0, end = Number.MAX_SAFE_INTEGER } = range ?? {}
      const first = Math.floor(start / CHUNK_BYTES)
      const stored = range && {
        start: first * ENCRYPTED_CHUNK_BYTES,
        end: (Math.floor(end / CHUNK_BYTES) + 1) * ENCRYPTED_CHUNK_BYTES - 1,
      }
      const bytes = decryptChunks(key, await storeOf(id).get(id, stored), first)
      return Readable.from(sliceBytes(bytes, start - first * CHUNK_BYTES, end - start + 1), {
        objectMode: false,
      })
    },
    async find(id, size) {
      const [key, bytes] = [await keyOf(id), await storeOf(id).find(id, storedSize(id, size))]
      return key && bytes ? Readable.from(decryptChunks(key, bytes, 0), { objectMode: false }) : bytes
    },
    async copy(from, to) {
      if (idPrefixOf(from) === '' && idPrefixOf(to) === '') return defaultStore.copy(from, to)
      throw new Error('Objects with a place are written anew')
    },
    drop: (id) => storeOf(id).drop(id),
    parts: {
      async put(upload, part, bytes, size) {
        // Number the chunks of all parts consecutively, so that the parts can be decrypted as one object.
        const whole = sealed(await keyOf(upload), bytes, size, (part - 1) * (SIZES.blobPart / CHUNK_BYTES))
        await storeOf(upload).parts.put(upload, part, whole, storedSize(upload, size))
      },
      async join(upload, count, id, size) {
        if (idPrefixOf(upload) === '' && idPrefixOf(id) === '')
          return defaultStore.parts.join(upload, count, id, size)
        await objects.put(id, objects.parts.read(upload, count), size)
      },
      async *read(upload, count) {
        const key = await keyOf(upload)
        const bytes = storeOf(upload).parts.read(upload, count)
        yield* key ? decryptChunks(key, bytes, 0) : bytes
      },
      drop: (upload) => storeOf(upload).parts.drop(upload),
    },
  }

  return objects
}

const RANDOM_PART_LENGTH = 20
/** Returns the beginning of an object's ID, which says where and how it is stored. */
export const idPrefixOf = (id: string): string => id.slice(0, -RANDOM_PART_LENGTH)
const encryptionKeyName = (id: string): string | null => /^(?:eu-)?k(\w+)-/.exec(id)?.[1] ?? null

const CHUNK_BYTES = 64 * 1024
const TAG_BYTES = 16
const ENCRYPTED_CHUNK_BYTES = CHUNK_BYTES + TAG_BYTES

/** Returns the number of bytes that an object takes in its store. Encryption adds some. */
export const storedSize = (id: string, size: number): number =>
  encryptionKeyName(id) === null ? size : size + TAG_BYTES * Math.ceil(size / CHUNK_BYTES)

async function* splitIntoChunks(bytes: ByteStream, length: number): AsyncGenerator<Buffer> {
  let held: Uint8Array[] = []
  let size = 0
  for await (const piece of bytes) {
    held.push(piece)
    size += piece.length
    if (size < length) continue
    const all = Buffer.concat(held)
    let at = 0
    for (; size - at >= length; at += length) yield all.subarray(at, at + length)
    held = [all.subarray(at)]
    size -= at
  }
  if (size > 0) yield Buffer.concat(held)
}

function nonceOf(chunkIndex: number) {
  const nonce = Buffer.alloc(12)
  nonce.writeUInt32BE(chunkIndex, 8)
  return nonce
}

async function* encryptChunks(key: Buffer, bytes: ByteStream, firstChunk: number) {
  let at = firstChunk
  for await (const chunk of splitIntoChunks(bytes, CHUNK_BYTES)) {
    const cipher = createCipheriv('aes-256-gcm', key, nonceOf(at++))
    yield Buffer.concat([cipher.update(chunk), cipher.final(), cipher.getAuthTag()])
  }
}

async function* decryptChunks(key: Buffer, bytes: ByteStream, firstChunk: number) {
  let at = firstChunk
  for await (const chunk of splitIntoChunks(bytes, ENCRYPTED_CHUNK_BYTES)) {
    const decipher = createDecipheriv('aes-256-gcm', key, nonceOf(at++))
    decipher.setAuthTag(chunk.subarray(-TAG_BYTES))
    yield Buffer.concat([decipher.update(chunk.subarray(0, -TAG_BYTES)), decipher.final()])
  }
}

/** Skips the first `skip` bytes, and passes on the following `length` bytes. */
async function* sliceBytes(bytes: ByteStream, skip: number, length: number) {
  let [before, left] = [skip, length]
  for await (const chunk of bytes) {
    const part = chunk.subarray(before, before + left)
    before = Math.max(0, before - chunk.length)
    left -= part.length
    if (part.length > 0) yield part
    if (left === 0) return
  }
}
