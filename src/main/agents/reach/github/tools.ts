import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import { createUntrustedResult, wrapUntrustedText } from '../../../../shared/agents/reach/untrusted.ts'
import { createErrorResult, createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { detectImageType } from '../../../../shared/media/detect-file-type.ts'
import { readBodyWithLimit } from '../../../read-body.ts'
import { isBinary } from '../folders/file-types.ts'
import type { OutsideCallContext, OutsideToolHandler } from '../outside-access.ts'
import { type ApiOptions, GithubError, type GithubUrls, githubGet, githubJson, readJsonBody } from './api.ts'
import { cleanRef, encodePath, normalizeRepoPath } from './paths.ts'

const MIB = 1024 * 1024
const MOST_IMAGE = 4 * MIB
const MOST_SKILL = 256 * 1024
const MOST_QUERY = 200
const MOST_LISTED = 50
const MOST_RESULTS = 50

export interface GithubReader {
  places: GithubUrls
  token(): Promise<string | null>
}
type Args = Record<string, unknown>
interface RepoCall {
  reader: GithubReader
  repo: string
  ref: string | null
  options: ApiOptions
}
interface TreeEntry {
  path: string
  type: string
  size?: number
}

const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

/**
 * Finds a repository in the list of repositories that agents may read, ignoring upper and lower case. Returns undefined
 * if the repository isn't in the list.
 */
const findAllowedRepo = (
  given: unknown,
  { settings }: Pick<OutsideCallContext, 'settings'>,
): string | undefined =>
  settings.github.repos.find((repo) => repo.toLowerCase() === trimmedText(given).toLowerCase())

/** Creates the handler for the tools that read in the repositories which the user has picked. */
export const createGithubHandler =
  (reader: GithubReader): OutsideToolHandler =>
  async (name, args, context) => {
    try {
      const options = { token: await reader.token(), signal: context.signal }
      if (name === 'list_repos') return await describeRepos(reader, options, context.settings.github.repos)
      const repo = findAllowedRepo(args.repo, context)
      if (!repo)
        return createErrorResult(
          `${trimmedText(args.repo) || '(no repo)'} isn't one of the repositories the owner lets you read. list_repos lists them.`,
        )
      const call = { reader, repo, ref: cleanRef(args.ref), options }
      if (name === 'repo_tree') return await listRepoFiles(call, args)
      if (name === 'read_repo_file') return await readRepoFile(call, args)
      if (name === 'search_repo') return await searchRepo(call, args)
      return createErrorResult(`Unknown tool: ${name}`)
    } catch (error) {
      return toErrorResult(error)
    }
  }

/** Creates a handler that reads a SKILL.md file from a repository and passes it to `onSkill`. */
export const createSkillReader =
  (reader: GithubReader, onSkill: (skill: { text: string; source: string }) => void): OutsideToolHandler =>
  async (_, args, context) => {
    try {
      const skill = await readSkillFromRepo(reader, args, context)
      if (!context.signal.aborted) onSkill(skill)
      return createTextResult(`read ${skill.source}`)
    } catch (error) {
      return toErrorResult(error)
    }
  }

/** Converts an error to a result for the agent. Text that GitHub has sent is marked as untrusted. */
function toErrorResult(error: unknown): ToolResult {
  if (!(error instanceof GithubError)) return createErrorResult("GitHub's answer can't be read.")
  const { message, githubText } = error
  return createTextResult(
    githubText ? `${message}\n${wrapUntrustedText('github', githubText)}` : message,
    true,
  )
}

async function describeRepos(
  { places }: GithubReader,
  options: ApiOptions,
  repos: readonly string[],
): Promise<ToolResult> {
  if (repos.length === 0)
    return createErrorResult("The owner hasn't picked any repository yet (Agent settings › Access › GitHub).")
  const lines = repos.slice(0, MOST_LISTED).map(async (repo) => {
    try {
      const found = await githubJson<Record<string, unknown>>(places, `/repos/${repo}`, options)
      const about = trimmedText(found.description).slice(0, 200)
      const kind = found.private ? 'private' : 'public'
      return `- ${found.full_name} (${kind}, default branch ${found.default_branch})${about && `: ${about}`}`
    } catch (error) {
      return `- ${repo}: ${error instanceof GithubError ? error.message : "can't be read"}`
    }
  })
  return createUntrustedResult('github:repositories', (await Promise.all(lines)).join('\n'))
}

async function fetchTree({ reader, repo, ref, options }: RepoCall) {
  const { places } = reader
  const at =
    ref ?? (await githubJson<{ default_branch: string }>(places, `/repos/${repo}`, options)).default_branch
  const found = await githubJson<{ tree?: TreeEntry[]; truncated?: boolean }>(
    places,
    `/repos/${repo}/git/trees/${encodeURIComponent(at)}?recursive=1`,
    options,
  )
  return { at, tree: found.tree ?? [], truncated: found.truncated === true }
}

async function listRepoFiles(call: RepoCall, args: Args): Promise<ToolResult> {
  const path = normalizeRepoPath(args.path)
  if (path === null) return createErrorResult('path: a path inside the repository (no .., no leading /).')
  const { at, tree, truncated } = await fetchTree(call)
  const inside = tree.filter((entry) => !path || entry.path === path || entry.path.startsWith(`${path}/`))
  const lines: string[] = []
  let characters = 0
  for (const entry of inside) {
    const line = entry.type === 'tree' ? `${entry.path}/` : `${entry.path}  ${entry.size ?? 0} B`
    characters += line.length + 1
    // stop at the size limit: the remaining entries are counted below, instead of being cut off
    if (lines.length >= REACH_LIMITS.github.treeEntries || characters > REACH_LIMITS.text - 2000) break
    lines.push(line)
  }
  const more = inside.length - lines.length
  return createUntrustedResult(
    `github:${call.repo}@${at}/${path}`,
    [
      `${call.repo} @ ${at}${path && ` › ${path}`} — ${inside.length} entries`,
      ...lines,
      ...(more > 0 ? [`[${more} more entries: ask for a sub-path]`] : []),
      ...(truncated ? ['[GitHub cut the tree: ask for a sub-path]'] : []),
    ].join('\n'),
  )
}

/** Reads a file from a repository. Throws an error that tells the agent why it can't be read. */
async function fetchFile(
  { reader, repo, ref, options }: RepoCall,
  path: string,
  maxBytes: number,
  tooLargeMessage: string,
) {
  const response = await githubGet(
    reader.places,
    `/repos/${repo}/contents/${encodePath(path)}${ref ? `?ref=${encodeURIComponent(ref)}` : ''}`,
    { ...options, accept: 'application/vnd.github.raw' },
  )
  const isJson = response.headers.get('content-type')?.includes('application/json')
  if (isJson && !/\.json$/i.test(path))
    throw new GithubError(
      Array.isArray(await readJsonBody(response))
        ? `${path} is a folder: use repo_tree with path "${path}".`
        : `${path} is a link or another repository: it can't be read here.`,
    )
  const length = Number(response.headers.get('content-length'))
  return readBodyWithLimit(
    response,
    maxBytes,
    () =>
      new GithubError(
        length > maxBytes
          ? tooLargeMessage.replace('too large', `${Math.round(length / MIB)} MB: too large`)
          : tooLargeMessage,
      ),
  )
}

async function readRepoFile(call: RepoCall, args: Args): Promise<ToolResult> {
  const path = normalizeRepoPath(args.path)
  if (!path) return createErrorResult("path: a file's path inside the repository (no .., no leading /).")
  const bytes = await fetchFile(call, path, REACH_LIMITS.files.fileBytes, `${path} is too large to read.`)
  const { length: size } = bytes
  const source = `github:${call.repo}/${path}`
  const mimeType = detectImageType(bytes)
  if (mimeType) {
    if (size > MOST_IMAGE) return createErrorResult(`${path} is a picture larger than 4 MB.`)
    const data = Buffer.from(bytes).toString('base64')
    return createUntrustedResult(source, `${call.repo} › ${path} (${size} B)`, [
      { type: 'image', data, mimeType },
    ])
  }
  if (isBinary(bytes))
    return createErrorResult(`${path} is a binary file (${size} B): it can't be read as text.`)
  const text = Buffer.from(bytes).toString('utf8')
  const numbered = () =>
    text
      .split('\n')
      .map((line, at) => `${String(at + 1).padStart(5)}  ${line}`)
      .join('\n')
  return createUntrustedResult(source, args.lines === true ? numbered() : text)
}

async function searchRepo(call: RepoCall, args: Args): Promise<ToolResult> {
  const query = trimmedText(args.query).slice(0, MOST_QUERY)
  if (!query) return createErrorResult('query: the text to look for.')
  const { at, tree } = await fetchTree(call)
  const wanted = query.toLowerCase()
  const paths = tree
    .filter(({ path }) => path.toLowerCase().includes(wanted))
    .slice(0, REACH_LIMITS.github.searchMatches)
    .map(({ path, type }) => (type === 'tree' ? `${path}/` : path))
  const lines = [`Paths containing “${query}” (${at}):`, ...(paths.length > 0 ? paths : ['(none)']), '']
  return createUntrustedResult(
    `github:${call.repo} search`,
    [...lines, ...(await searchCode(call, query))].join('\n'),
  )
}

interface CodeAnswer {
  total_count: number
  items: { path: string; repository?: { full_name?: string }; text_matches?: { fragment: string }[] }[]
}

async function searchCode({ reader, repo, options }: RepoCall, query: string): Promise<string[]> {
  if (!options.token) return ['(Code search needs GitHub connected: only paths were searched.)']
  // put the query in quotes, so that search operators in it have no effect: with "repo:", an agent could search
  // repositories that the user hasn't picked
  const q = `"${query.replace(/["\\]/g, ' ')}" repo:${repo}`
  try {
    const { items, total_count: total } = await githubJson<CodeAnswer>(
      reader.places,
      `/search/code?q=${encodeURIComponent(q)}&per_page=${MOST_RESULTS}`,
      { ...options, accept: 'application/vnd.github.text-match+json' },
    )
    const own = items.filter(({ repository }) => repository?.full_name?.toLowerCase() === repo.toLowerCase())
    return [
      `Code containing it (GitHub code search, the default branch; ${total} files):`,
      ...own
        .slice(0, MOST_RESULTS)
        .flatMap(({ path, text_matches: matches = [] }) => [
          `- ${path}`,
          ...matches
            .slice(0, 3)
            .map(({ fragment }) => `    ${fragment.replace(/\s*\n\s*/g, ' ⏎ ').slice(0, 300)}`),
        ]),
    ]
  } catch (error) {
    return [`(Code search didn't answer: ${error instanceof GithubError ? error.message : 'error'})`]
  }
}

/** Reads a SKILL.md file from a repository that the user has picked. */
async function readSkillFromRepo(
  reader: GithubReader,
  args: Args,
  context: Pick<OutsideCallContext, 'settings' | 'signal'>,
): Promise<{ text: string; source: string }> {
  const repo = findAllowedRepo(args.repo, context)
  if (!repo)
    throw new GithubError(
      `${trimmedText(args.repo) || '(no repo)'} isn't one of the repositories the owner lets you read (Agent settings › Access › GitHub). For a public repository, give install_skill its address as \`url\` (Access › Web).`,
    )
  const given = normalizeRepoPath(args.path)
  if (given === null) throw new GithubError('path: a path inside the repository (no .., no leading /).')
  const path = /\.md$/i.test(given) ? given : [given, 'SKILL.md'].filter(Boolean).join('/')
  const options = { token: await reader.token(), signal: context.signal }
  const call = { reader, repo, ref: cleanRef(args.ref), options }
  const bytes = await fetchFile(call, path, MOST_SKILL, `${path} is too large for a skill.`)
  if (isBinary(bytes)) throw new GithubError(`${path} is a binary file, not a SKILL.md.`)
  return { text: Buffer.from(bytes).toString('utf8'), source: `github:${repo}/${path}` }
}
