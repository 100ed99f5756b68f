import { constants, type FileHandle, open, realpath, stat } from 'node:fs/promises'

const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants

/**
 * Opens a file whose real path was checked before. Throws if the path has become a symbolic link since, and doesn't
 * wait if it is a pipe.
 */
export async function withCheckedFile<T>(
  realPath: string,
  work: (file: FileHandle) => Promise<T>,
): Promise<T> {
  const file = await open(realPath, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    return await work(file)
  } finally {
    await file.close()
  }
}

/**
 * Whether a path still contains no symbolic link. One of its folders may have been replaced by a link since the path
 * was checked.
 */
export const hasNoLinks = (path: string): Promise<boolean> =>
  realpath(path).then(
    (real) => real === path,
    () => false,
  )

/**
 * Throws if an opened file isn't the one at the path that was checked. Must be called before the file's content is
 * used.
 */
export async function checkSameFile(file: FileHandle, checkedPath: string): Promise<void> {
  const [opened, there] = await Promise.all([
    file.stat({ bigint: true }),
    stat(checkedPath, { bigint: true }),
  ])
  const isSame = opened.ino === there.ino && opened.dev === there.dev
  if (!isSame || !(await hasNoLinks(checkedPath)))
    throw Object.assign(new Error('The file was exchanged.'), { code: 'ELOOP' })
}
