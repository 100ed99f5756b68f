/** Brings one file of a model and lets nobody see it before its digest was found right. */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, open, rename, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { AiModelFile } from '../../../shared/ai/models.ts'

/** What came isn't what the catalogue has pinned. */
export class DamagedFile extends Error {}
/** The repository has said no: asking again at once wouldn't help. */
class RefusedFile extends Error {}

/** ms without a byte after which a connection counts as broken. */
const SILENCE_MS = 30_000
/** ms before each new try; a byte that comes begins the list anew. */
const PAUSES = [300, 1000, 3000]

export interface DownloadOptions {
  signal: AbortSignal
  /** Bytes of this file that are here. */
  onBytes: (received: number) => void
  fetch: typeof fetch
}

export const sizeOf = async (path: string) => (await stat(path).catch(() => null))?.size ?? 0

export async function downloadFile(
  address: string,
  { size, sha256 }: AiModelFile,
  path: string,
  { signal, onBytes, fetch }: DownloadOptions,
): Promise<void> {
  const part = `${path}.part`
  await mkdir(dirname(path), { recursive: true })
  let have = await sizeOf(part)
  for (let failures = 0; have < size; ) {
    const before = have
    try {
      await receive()
    } catch (error) {
      signal.throwIfAborted()
      if (error instanceof RefusedFile || isDiskError(error)) throw error
      failures = have > before ? 0 : failures + 1
      if (failures > PAUSES.length) throw error
      await sleep(PAUSES[failures - 1] ?? 0, undefined, { signal })
    }
  }
  if (have !== size || (await digestOf(part)) !== sha256) {
    await rm(part, { force: true })
    throw new DamagedFile(path)
  }
  await rename(part, path)

  async function receive() {
    const silent = new AbortController()
    let alarm = setTimeout(() => silent.abort(), SILENCE_MS)
    const response = await fetch(address, {
      headers: have > 0 ? { Range: `bytes=${have}-` } : {},
      signal: AbortSignal.any([signal, silent.signal]),
    }).finally(() => clearTimeout(alarm))
    if (response.status >= 500) throw new Error(`the repository answered ${response.status}`)
    // what is here can't be a part of it
    if (response.status === 416) await rm(part, { force: true })
    if (!response.ok || !response.body) throw new RefusedFile(`the repository answered ${response.status}`)
    // whoever doesn't know parts begins again
    if (response.status !== 206) have = 0
    const file = await open(part, have > 0 ? 'r+' : 'w')
    try {
      for await (const piece of response.body) {
        clearTimeout(alarm)
        alarm = setTimeout(() => silent.abort(), SILENCE_MS)
        // more than was promised can't be right: what is too long is thrown away below
        if (have > size) break
        await file.write(piece, 0, piece.length, have)
        have += piece.length
        onBytes(have)
      }
    } finally {
      clearTimeout(alarm)
      await file.close()
    }
    if (have < size) throw new Error('the connection broke')
  }
}

const isDiskError = (error: unknown) =>
  /^(ENOSPC|EDQUOT|EACCES|EPERM|EROFS|EIO)$/.test(String((error as NodeJS.ErrnoException)?.code))

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}
