/*
 * Lists a granted folder as indented-by-path lines of text, or the granted folders themselves if
 * no path is given. The path is resolved against the grants first; then a recursive walk adds
 * lines to one shared list until the entry or text limit is reached. From then on it only counts,
 * and the count ends the result.
 */
import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import { createUntrustedResult } from '../../../../shared/agents/reach/untrusted.ts'
import { createErrorResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { GENERATED_FOLDERS } from './file-types.ts'
import { type Grants, isForbiddenPath, NO_FOLDER, resolveGrantedPath } from './granted-paths.ts'
import { hasNoLinks } from './open-safely.ts'

const { depth: MOST_DEPTH, listEntries: MOST_ENTRIES } = REACH_LIMITS.files
/**
 * Maximum length of a listing, in characters. It is below the limit for all results, so that there is space for the
 * number of entries that didn't fit.
 */
const MOST_TEXT = REACH_LIMITS.text - 5000

export async function listFiles(
  args: Record<string, unknown>,
  grants: Grants,
  signal: AbortSignal,
): Promise<ToolResult> {
  const { folders, closed } = grants
  if (folders.length === 0) return createErrorResult(NO_FOLDER)
  if (args.path === undefined || args.path === null || args.path === '')
    return createUntrustedResult(
      'files:granted',
      ['Granted folders:', ...folders.map((folder) => `${folder}/`)].join('\n'),
    )
  const found = await resolveGrantedPath(args.path, grants)
  if (!found.ok) return createErrorResult(found.reason)
  const { real } = found
  const source = `files:${real}`
  // A failure here isn't caught; the handler turns it into a message without real paths.
  const top = await stat(real)
  if (!top.isDirectory())
    return createUntrustedResult(source, `${real}  ${top.size} B (a file: read_file reads it)`)

  // Missing, zero or unreadable depths become 1, 2.6 becomes 3, and larger values are capped at
  // the limit.
  const depth = Math.min(MOST_DEPTH, Math.max(1, Math.round(Number(args.depth)) || 1))
  const lines: string[] = []
  let [more, characters] = [0, 0]
  const add = (line: string) => {
    lines.push(line)
    characters += line.length + 1
  }
  const isFull = () => lines.length >= MOST_ENTRIES || characters >= MOST_TEXT

  async function list(folder: string, before: string, level: number): Promise<void> {
    for (const entry of await readEntries(folder)) {
      if (signal.aborted) return
      const path = join(folder, entry.name)
      // Left out silently and not counted in `more`, so the listing doesn't reveal that something
      // was withheld.
      if (isForbiddenPath(path, closed)) continue
      const name = before + withoutControlCharacters(entry.name)
      const isShown = entry.isSymbolicLink() || entry.isDirectory() || entry.isFile()
      if (!isShown) continue
      // Folders met after the limit are counted but not entered, so the number covers only entries
      // of folders already being walked.
      if (isFull()) more++
      else if (entry.isSymbolicLink()) add(`${name} → (a link, not followed)`)
      else if (entry.isFile()) add(`${name}  ${await sizeOf(path)} B`)
      else {
        const isHeavy = GENERATED_FOLDERS.has(entry.name)
        add(`${name}/${isHeavy ? ' (not entered)' : ''}`)
        if (level < depth && !isHeavy) await list(path, `${name}/`, level + 1)
      }
    }
  }
  await list(real, '', 1)
  return createUntrustedResult(
    source,
    [`${real}/`, ...lines, ...(more > 0 ? [`[${more} more entries: list a sub-folder]`] : [])].join('\n'),
  )
}

async function readEntries(folder: string): Promise<Dirent[]> {
  // A folder that can't be read counts as empty. The link check follows the read, so that names
  // read through a folder that had become a link are dropped.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return (await hasNoLinks(folder)) ? entries.sort((a, b) => a.name.localeCompare(b.name)) : []
}

/**
 * A file that vanishes during the listing is shown with 0 B instead of failing the whole call.
 */
const sizeOf = (path: string): Promise<number> =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  )

/** Replaces control characters in a file name. A name with line breaks could otherwise pass for several files. */
const withoutControlCharacters = (name: string): string => name.replace(/[\x00-\x1f\x7f]/g, '�')
