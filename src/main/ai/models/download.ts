/** Downloads a file of a model. It gets its final name only after its checksum was verified. */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, open, rename, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { AiModelFile } from '../../../shared/ai/models.ts'

/** Thrown if a downloaded file doesn't have the size and checksum from the list of models. */
export class DamagedFile extends Error {}
/** Thrown if the repository refuses a file. Trying again at once wouldn't help. */
class RefusedFile extends Error {}

/** How long a connection may receive nothing before it counts as broken, in ms. */
const MAX_SILENCE_MS = 30_000
/**
 * Pauses before each new attempt after the connection broke, in ms. Once new data has arrived, they start with the
 * first one again.
 */
const RETRY_PAUSES_MS = [300, 1000, 3000]

export interface DownloadOptions {
  signal: AbortSignal
  /** Called with the number of bytes of this file that have been downloaded so far. */
  onBytes: (received: number) => void
  fetch: typeof fetch
}

export const fileSizeOf = async (path: string) => (await stat(path).catch(() => null))?.size ?? 0

export async function downloadFile(
  url: string,
  { size, sha256 }: AiModelFile,
  targetPath: string,
  { signal, onBytes, fetch }: DownloadOptions,
): Promise<void> {
  const part = `${targetPath}.part`
  await mkdir(dirname(targetPath), { recursive: true })
  let have = await fileSizeOf(part)
  for (let failures = 0; have < size; ) {
    const before = have
    try {
      await receive()
    } catch (error) {
      signal.throwIfAborted()
      if (error instanceof RefusedFile || isDiskError(error)) throw error
      failures = have > before ? 0 : failures + 1
      if (failures > RETRY_PAUSES_MS.length) throw error
      await sleep(RETRY_PAUSES_MS[failures - 1] ?? 0, undefined, { signal })
    }
  }
  if (have !== size || (await sha256Of(part)) !== sha256) {
    await rm(part, { force: true })
    throw new DamagedFile(targetPath)
  }
  await rename(part, targetPath)

  async function receive() {
    const silent = new AbortController()
    let alarm = setTimeout(() => silent.abort(), MAX_SILENCE_MS)
    const response = await fetch(url, {
      headers: have > 0 ? { Range: `bytes=${have}-` } : {},
      signal: AbortSignal.any([signal, silent.signal]),
    }).finally(() => clearTimeout(alarm))
    if (response.status >= 500) throw new Error(`the repository answered ${response.status}`)
    // the server has no data after the partial file, so that file must be wrong: delete it
    if (response.status === 416) await rm(part, { force: true })
    if (!response.ok || !response.body) throw new RefusedFile(`the repository answered ${response.status}`)
    // the server sends the whole file, because it doesn't support ranges: start at the beginning again
    if (response.status !== 206) have = 0
    const file = await open(part, have > 0 ? 'r+' : 'w')
    try {
      for await (const piece of response.body) {
        clearTimeout(alarm)
        alarm = setTimeout(() => silent.abort(), MAX_SILENCE_MS)
        // stop, because the file is longer than expected; it is deleted below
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

async function sha256Of(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}
