import { basename, extname } from 'node:path'
import { safePathParts } from '../../../shared/export/file-names.ts'
import { truncateText } from '../../../shared/text/truncate.ts'

/** Maximum length in characters. File systems allow 255 bytes, and a character can take up to four. */
const MAX_PLAIN_LENGTH = 60
const CHAT_ID = /^[\w-]{1,80}$/

/**
 * Whether a value is a valid chat id. Chats' folders are named by their ids, so other characters could lead to a
 * different folder.
 */
export const isChatId = (value: unknown): value is string => typeof value === 'string' && CHAT_ID.test(value)

/** Converts a name to a file name that is valid on every operating system. */
export function toSafeFileName(name: string): string {
  const last = name.split(/[/\\]/).at(-1)!
  const plain = last.replace(/[\x00-\x1f<>:"|?*]/g, '_').replace(/^[. ]+|[. ]+$/g, '')
  return plain ? safePathParts(plain).at(-1)! : 'Export'
}

/**
 * Removes special characters from a file name. Agents read paths as part of a sentence, and the name of an untrusted
 * file could otherwise pass for instructions.
 */
export const toPlainFileName = (name: string): string =>
  truncateText(toSafeFileName(name).replace(/[^\p{L}\p{M}\p{N} ._-]/gu, '_'), MAX_PLAIN_LENGTH)

/** Returns a file's name without its folder and last extension. */
export const nameWithoutExtension = (path: string): string => basename(path, extname(path))

/** Yields "Post.png", "Post (2).png" and so on, to find a name that isn't taken. */
export function* numberedNames(name: string): Generator<string> {
  yield name
  const dot = name.lastIndexOf('.')
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
  for (let number = 2; number <= 999; number++) yield `${stem} (${number})${extension}`
}
