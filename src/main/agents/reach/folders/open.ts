import { constants, type FileHandle, open } from 'node:fs/promises'

const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants

/**
 * Opens a file whose real path was checked. What became a link since then isn't followed, and nobody waits for a
 * pipe's other end.
 */
export async function withFile<T>(real: string, work: (file: FileHandle) => Promise<T>): Promise<T> {
  const file = await open(real, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    return await work(file)
  } finally {
    await file.close()
  }
}
