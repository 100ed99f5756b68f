import { randomUUID } from 'node:crypto'
import { access, mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'

/** Writes a file completely or not at all. After a crash the file has either its old or its new content. */
export async function writeFileAtomically(path: string, content: Uint8Array | string): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    const file = await open(temporary, 'wx', 0o600)
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

export const fileExists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  )

/**
 * Creates a function that runs `work` once per key: callers with the same key share the promise while it is pending.
 * With `keep`, later callers get the result too. Failures are never kept.
 */
export function createCallDeduplicator<T>(): (
  key: string,
  work: () => Promise<T>,
  keep?: boolean,
) => Promise<T> {
  const running = new Map<string, Promise<T>>()
  return (key, work, keep = false) => {
    const known = running.get(key)
    if (known) return known
    const started = work()
    running.set(key, started)
    const forget = () => void (running.get(key) === started && running.delete(key))
    started.then(keep ? () => {} : forget, forget)
    return started
  }
}
