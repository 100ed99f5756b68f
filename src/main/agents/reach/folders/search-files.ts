/*
 * Looks for a text, ignoring case, in the names and lines of files below the granted folders or
 * below one requested path. One search object is shared by all starting folders, so its limits on
 * matches, files, text and time apply to the whole call. Each folder's files are examined before
 * its sub-folders, and a file's text is used only after the opened file has been confirmed to be
 * the one at its path.
 */
import { opendir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import { createUntrustedResult } from '../../../../shared/agents/reach/untrusted.ts'
import { createErrorResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { BINARY_EXTENSION, GENERATED_FOLDERS, isBinary } from './file-types.ts'
import { type Grants, isForbiddenPath, NO_FOLDER, resolveGrantedPath } from './granted-paths.ts'
import { checkSameFile, hasNoLinks, withCheckedFile } from './open-safely.ts'

const {
  searchFiles: MOST_FILES,
  searchFileBytes: MOST_BYTES,
  searchMatches: MOST_MATCHES,
} = REACH_LIMITS.files
const MOST_MS = 8000
const MOST_QUERY = 200
const MOST_LINE = 200
/**
 * Leaves space below the limit for all results, for the heading and the closing notes.
 */
const MOST_TEXT = REACH_LIMITS.text - 5000

/**
 * Searches the names and lines of files for a text. Files are read one by one, so that the application keeps
 * responding.
 */
export async function searchFiles(
  args: Record<string, unknown>,
  grants: Grants,
  signal: AbortSignal,
): Promise<ToolResult> {
  // Trimmed before it is cut. An empty query must be refused, since every name and line contains
  // the empty text.
  const query = typeof args.query === 'string' ? args.query.trim().slice(0, MOST_QUERY) : ''
  if (!query) return createErrorResult('query: the text to look for.')
  let roots = grants.folders
  if (args.path !== undefined && args.path !== null && args.path !== '') {
    const found = await resolveGrantedPath(args.path, grants)
    if (!found.ok) return createErrorResult(found.reason)
    roots = [found.real]
  }
  if (roots.length === 0) return createErrorResult(NO_FOLDER)

  // The time limit starts running when this object is created.
  const search = new FileSearch(query, grants.closed, signal)
  for (const root of roots) await search.searchFolder(root)
  const { matches, isFull, reason } = search
  return createUntrustedResult(
    `files:search ${basename(roots[0]!)}`,
    [
      `Matches for “${query}”:`,
      ...(matches.length > 0 ? matches : ['(none)']),
      ...(isFull ? [`[stopped at ${matches.length} matches]`] : []),
      ...(reason ? [`[stopped: ${reason} — search a sub-folder with path]`] : []),
    ].join('\n'),
  )
}

class FileSearch {
  readonly matches: string[] = []
  /** Why the search stopped before it had looked at all files. Empty if it didn't. */
  reason = ''
  readonly #query: string
  readonly #closed: readonly string[]
  readonly #signal: AbortSignal
  readonly #until = performance.now() + MOST_MS
  #files = 0
  #characters = 0

  constructor(query: string, closed: readonly string[], signal: AbortSignal) {
    this.#query = query.toLowerCase()
    this.#closed = closed
    this.#signal = signal
  }

  /**
   * Decides both when to stop and whether the result says that it stopped at a number of matches.
   */
  get isFull(): boolean {
    return this.matches.length >= MOST_MATCHES || this.#characters >= MOST_TEXT
  }

  /**
   * The limit is checked again here because one file can add a name and many lines. The additional
   * character stands for the line break.
   */
  #addMatch(match: string): void {
    if (this.isFull) return
    this.matches.push(match)
    this.#characters += match.length + 1
  }

  /**
   * The first reason is kept. An abort sets none, so the search just ends with what it has found.
   */
  #shouldStop(): boolean {
    if (!this.reason && performance.now() > this.#until) this.reason = 'it took too long'
    return this.isFull || this.#signal.aborted || this.reason !== ''
  }

  async searchFolder(folder: string): Promise<void> {
    if (this.#shouldStop()) return
    const entries = await opendir(folder).catch(() => null)
    // skip folders that can't be read
    if (!entries) return
    // The loop below closes the directory by itself, but this return comes before it, so the
    // handle must be closed here.
    if (!(await hasNoLinks(folder))) return entries.close()
    // Sub-folders wait until this directory is closed, so the recursion doesn't hold a handle for
    // each level. Links are neither directories nor files here and are thus skipped.
    const folders: string[] = []
    try {
      for await (const entry of entries) {
        if (this.#shouldStop()) return
        const path = join(folder, entry.name)
        if (isForbiddenPath(path, this.#closed)) continue
        if (entry.isDirectory() && !GENERATED_FOLDERS.has(entry.name)) folders.push(path)
        if (!entry.isFile()) continue
        // The reason is set only by the first file beyond the limit, so a search of exactly that
        // many files counts as complete. Files with binary extensions count too.
        if (++this.#files > MOST_FILES) {
          this.reason = `${MOST_FILES} files were looked at`
          return
        }
        await this.#look(path, entry.name)
      }
    } catch {
      // the folder was deleted during the search
    }
    for (const each of folders) await this.searchFolder(each)
  }

  async #look(path: string, name: string): Promise<void> {
    const shown = path.replace(/[\x00-\x1f\x7f]/g, '�')
    if (name.toLowerCase().includes(this.#query)) this.#addMatch(`${shown}  (name)`)
    if (BINARY_EXTENSION.test(name)) return
    // A file that can't be opened, or was exchanged, yields an empty text. That splits into one
    // empty line, which can't contain the query, so the search goes on.
    const text = await readIfContains(this.#query, path).catch(() => '')
    for (const [at, line] of text.split('\n').entries()) {
      if (this.isFull) return
      if (line.toLowerCase().includes(this.#query))
        this.#addMatch(`${shown}:${at + 1}: ${line.trim().slice(0, MOST_LINE)}`)
    }
  }
}

/** Returns a file's text if it contains the query, or else an empty text. */
const readIfContains = (lowercaseQuery: string, path: string): Promise<string> =>
  withCheckedFile(path, async (file) => {
    const { size } = await file.stat()
    // Files over the size limit are skipped without a note, though their names have already been
    // compared.
    if (size === 0 || size > MOST_BYTES) return ''
    const bytes = await file.readFile()
    const text = isBinary(bytes) ? '' : bytes.toString('utf8')
    if (!text.toLowerCase().includes(lowercaseQuery)) return ''
    // Done only for files that contain the query, which saves the additional lookups for all
    // others. It must precede the return, because the text is shown to the agent.
    await checkSameFile(file, path)
    return text
  })
