import { constants, type FileHandle, open, realpath, stat } from 'node:fs/promises'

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

/** Whether no link leads there. A folder on the way may have been exchanged for one since its path was checked. */
export const isStillReal = (path: string): Promise<boolean> =>
  realpath(path).then(
    (real) => real === path,
    () => false,
  )

/** Throws when the file that was opened isn't the one at the path that was checked. Before its content is used. */
export async function confirmPlace(file: FileHandle, real: string): Promise<void> {
  const [opened, there] = await Promise.all([file.stat({ bigint: true }), stat(real, { bigint: true })])
  const isSame = opened.ino === there.ino && opened.dev === there.dev
  if (!isSame || !(await isStillReal(real)))
    throw Object.assign(new Error('The file was exchanged.'), { code: 'ELOOP' })
}
