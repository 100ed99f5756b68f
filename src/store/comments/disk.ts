/*
 * Gives the comments service its storage on disk, one text per file's folder, together with the
 * clock and random source it needs.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../disk/atomic.ts'
import { textOf, textsBeside } from '../disk/beside.ts'
import type { CommentsHost } from './service.ts'

export const COMMENTS_FILE = 'comments.json'

/** Comments beside each file's document: `files` holds a folder for each. */
export function commentsOnDisk(files: string, tmpDir: string): CommentsHost {
  const { folderOf, load, save, setAside } = textsBeside(files, tmpDir, COMMENTS_FILE)
  return {
    load,
    save,
    setAside,
    // Answers the texts of damaged records, found by their name's prefix. A folder that doesn't
    // exist gives an empty list, while other errors reach the caller.
    async aside(fileKey) {
      const folder = folderOf(fileKey)
      const names = await readdir(folder).catch((error) => {
        if (isMissing(error)) return []
        throw error
      })
      const damaged = names.filter((name) => name.startsWith(`${COMMENTS_FILE}.damaged`))
      const texts = await Promise.all(damaged.map((name) => textOf(join(folder, name))))
      return texts.filter((text) => text !== null)
    },
    now: Date.now,
    random: Math.random,
  }
}
