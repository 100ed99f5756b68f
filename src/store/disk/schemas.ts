/*
 * Keeps binary schemas in files named after the SHA-1 of their content, and finds them again by
 * that digest. Reads try a cache in memory before the disk. The current schema needs no file to be
 * read: the read function answers null for it, and the registry turns that null back into the
 * built-in bytes.
 */
import { createHash } from 'node:crypto'
import { access, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { SCHEMA_BINARY, SCHEMA_SHA1 } from '../../shared/schema/index.ts'
import { atomicWrite, createDurableFolder } from './atomic-files.ts'

export type SchemaCache = Map<string, Uint8Array>

export const sha1Of = (bytes: Uint8Array): string => createHash('sha1').update(bytes).digest('hex')

/** Reads a stored schema. Returns null for the current one. */
export async function readSchemaUnlessCurrent(
  dir: string,
  sha1: string,
  cache: SchemaCache,
): Promise<Uint8Array | null> {
  if (sha1 === SCHEMA_SHA1) return null
  const cached = cache.get(sha1)
  if (cached) return cached
  const bytes = await readFile(join(dir, `${sha1}.kiwi`))
  // The name holds the expected digest, so changed content fails here, before it can enter the
  // cache.
  if (sha1Of(bytes) !== sha1) throw new Error(`schema ${sha1} is damaged`)
  cache.set(sha1, bytes)
  return bytes
}

/**
 * Stores every schema with which journals in this workspace were written, so that later versions of the application can
 * read them.
 */
export class SchemaRegistry {
  #cache: SchemaCache = new Map([[SCHEMA_SHA1, SCHEMA_BINARY]])

  constructor(
    private readonly dir: string,
    private readonly tmpDir: string,
  ) {}

  async saveCurrentSchema(): Promise<void> {
    await createDurableFolder(this.dir)
    await this.addSchema(SCHEMA_BINARY, SCHEMA_SHA1)
  }

  /**
   * A caller that passes `sha1` must have computed it from these bytes, because it names the file
   * and the cache entry.
   */
  async addSchema(bytes: Uint8Array, sha1 = sha1Of(bytes)): Promise<string> {
    const path = join(this.dir, `${sha1}.kiwi`)
    // Any failed access counts as missing, so the write below reports the real problem.
    const there = await access(path).then(
      () => true,
      () => false,
    )
    if (!there) await atomicWrite(this.tmpDir, path, bytes)
    this.#cache.set(sha1, bytes)
    return sha1
  }

  async get(sha1: string): Promise<Uint8Array> {
    return (await readSchemaUnlessCurrent(this.dir, sha1, this.#cache)) ?? SCHEMA_BINARY
  }
}
