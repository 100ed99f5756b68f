import { basename, extname } from 'node:path'
import { safeParts } from '../../../shared/export/paths.ts'
import { clip } from '../../../shared/text/clip.ts'

/** Four bytes a sign still fit into a name. */
const MOST_PLAIN = 60
const CHAT_ID = /^[\w-]{1,80}$/

/** Ids name folders: another one would lead out of theirs. */
export const isChatId = (value: unknown): value is string => typeof value === 'string' && CHAT_ID.test(value)

/** A name that every system takes for a file. */
export function safeFileName(name: string): string {
  const last = name.split(/[/\\]/).at(-1)!
  const plain = last.replace(/[\x00-\x1f<>:"|?*]/g, '_').replace(/^[. ]+|[. ]+$/g, '')
  return plain ? safeParts(plain).at(-1)! : 'Export'
}

/** For paths that agents read within a sentence: somebody else's file may be named like the sentence's end. */
export const plainName = (name: string): string =>
  clip(safeFileName(name).replace(/[^\p{L}\p{M}\p{N} ._-]/gu, '_'), MOST_PLAIN)

/** A file's name without its last extension. */
export const stemOf = (path: string): string => basename(path, extname(path))

/** "Post.png", "Post (2).png", … */
export function* numbered(name: string): Generator<string> {
  yield name
  const dot = name.lastIndexOf('.')
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
  for (let number = 2; number <= 999; number++) yield `${stem} (${number})${extension}`
}
