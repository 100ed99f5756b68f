/*
 * Finds published skills by listing the SKILL.md files of GitHub repositories and ranking their
 * names, descriptions and folders against a query. A search takes each repository's skills from
 * memory while they are recent; otherwise it asks for the default branch, then for the file tree,
 * then for the start of each file. The answer is wrapped as untrusted text because its names and
 * descriptions are written by strangers.
 */
import { isRepoName } from '../../../../shared/agents/reach/hosts.ts'
import { createUntrustedResult } from '../../../../shared/agents/reach/untrusted.ts'
import { createErrorResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { parseSkillFile } from '../../../../shared/ai/skills.ts'
import { fetchText, type WebContext, type WebParts } from '../fetch-text.ts'
import { RAW_GITHUB_URL } from './fetch-skill.ts'

const API = 'https://api.github.com'
const SOURCES = ['anthropics/skills']
const MOST_CANDIDATES = 100
const AT_ONCE = 8
/**
 * Enough for the header with name and description; the instructions aren't needed for a search.
 */
const HEAD_BYTES = 4096
const MOST_TREE = 8 * 1024 * 1024
const MOST_SHOWN = 15
const MOST_QUERY = 200
const MOST_DESCRIPTION = 400
/**
 * How long the skills found in a repository are reused, in ms. GitHub allows only 60 requests an hour without an
 * account.
 */
const KEEP_MS = 10 * 60_000

/**
 * Words that would match nearly any skill or say nothing about its topic.
 */
const IGNORED_WORDS = new Set(['a', 'an', 'the', 'skill', 'skills', 'for', 'find', 'me', 'some'])
/**
 * Applies from the word in the query to the words in the skill only, so pairs such as "color" and
 * "colour" need an entry each.
 */
const SYNONYMS: Readonly<Record<string, readonly string[]>> = {
  animation: ['motion', 'transition'],
  brand: ['identity', 'logo', 'guidelines'],
  color: ['colour', 'palette', 'theme'],
  colour: ['color', 'palette', 'theme'],
  copy: ['text', 'writing', 'microcopy'],
  dark: ['theme', 'mode'],
  design: ['interface', 'visual', 'frontend'],
  icon: ['svg', 'symbol'],
  motion: ['animation', 'transition'],
  poster: ['canvas', 'print', 'art'],
  presentation: ['slides', 'deck'],
  slides: ['presentation', 'deck'],
  ui: ['interface', 'frontend', 'component'],
  ux: ['usability', 'review', 'research'],
  writing: ['copy', 'text', 'tone'],
}

export interface SkillHeader {
  name: string
  description: string
}
interface FoundSkill extends SkillHeader {
  repo: string
  branch: string
  /** The skill's folder in the repository, empty for the root. */
  path: string
}

/** Reads a skill's name and description, even if the text is cut off or the skill can't be installed. */
export function readSkillHeader(text: string, fallbackName: string): SkillHeader {
  const draft = parseSkillFile(text, fallbackName)
  if (!('error' in draft)) return { name: draft.name, description: draft.description }
  // Used when the parser rejects the text. The header may end at the closing "---" or at the end
  // of the text, so one that was cut off still counts.
  const [, front = ''] = /^\uFEFF?---\r?\n(.*?)(?:\r?\n---|$)/s.exec(text) ?? []
  // Takes only the value on the key's own line, without its quotation marks.
  const field = (key: string) =>
    (new RegExp(`^${key}:(.*)$`, 'm').exec(front)?.[1] ?? '').trim().replace(/^["']|["']$/g, '')
  return { name: field('name') || fallbackName, description: field('description') }
}

export function scoreSkill(
  query: string,
  { name, description, path }: SkillHeader & { path: string },
): number {
  const terms = query
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((term) => term.length > 1 && !IGNORED_WORDS.has(term))
  // A query such as "find a skill" leaves no terms. The score of 1 keeps every skill in the list,
  // since `searchSkills` drops those with 0.
  if (terms.length === 0) return 1
  const hay = [name, description, path].join(' ').toLowerCase()
  // For the query "dark", a skill "dark-mode" in "skills/dark-mode" without a description gets 5
  // for its name, 3 for the joined text and 1 for the related word "mode", 9 in all.
  let score = 0
  for (const term of terms) {
    if (name.toLowerCase().includes(term)) score += 5
    if (hay.includes(term)) score += 3
    score += (SYNONYMS[term] ?? []).filter((word) => hay.includes(word)).length
  }
  return score
}

/** Searches repositories on GitHub for published skills. The skills found in a repository are reused for `KEEP_MS`. */
export class SkillSearch {
  /**
   * Keyed by the repository's name in lower case, as GitHub ignores case there. `at` is the time
   * when the skills were stored.
   */
  readonly #known = new Map<string, { at: number; hits: FoundSkill[] }>()

  constructor(
    private readonly parts: WebParts,
    private readonly now: () => number = Date.now,
  ) {}

  async searchSkills(args: Record<string, unknown>, context: WebContext): Promise<ToolResult> {
    // A missing query becomes empty and lists everything, up to `MOST_SHOWN`.
    const query = typeof args.query === 'string' ? args.query.trim().slice(0, MOST_QUERY) : ''
    const wanted = typeof args.repo === 'string' ? args.repo.trim() : ''
    if (wanted && !isRepoName(wanted))
      return createErrorResult(
        `repo: a public GitHub repository as "owner/name" (got ${JSON.stringify(wanted)}).`,
      )
    const repos = wanted ? [wanted] : SOURCES
    const hits: FoundSkill[] = []
    const notes: string[] = []
    for (const repo of repos)
      try {
        const found = await this.#skillsInRepo(repo, context)
        hits.push(...found)
        if (found.length === 0) notes.push(`${repo}: no SKILL.md files.`)
      } catch (error) {
        // A repository that fails only adds a note, so the results of the others are still shown.
        notes.push(`${repo}: ${(error as Error).message}`)
      }
    const best = hits
      .map((hit) => ({ ...hit, score: scoreSkill(query, hit) }))
      .filter(({ score }) => score > 0)
      .sort((a, b) => b.score - a.score || a.name.localeCompare(b.name))
      .slice(0, MOST_SHOWN)
    const lines = best.flatMap(({ name, description, repo, branch, path }) => [
      `- ${name} — ${description.slice(0, MOST_DESCRIPTION) || '(no description)'}`,
      `  install_skill {url: "https://github.com/${repo}/tree/${branch}/${path}"}`,
    ])
    // Gives the number shown and the number found before ranking, so the agent can tell whether a
    // narrower query would help.
    const head = `Skills${query && ` for “${query}”`} in ${repos.join(', ')} (${best.length} of ${hits.length}):`
    const none = '(none matched: try other words, or another repository with `repo`)'
    return createUntrustedResult(
      `skills:${repos.join(',')}`,
      [head, ...(lines.length > 0 ? lines : [none]), ...notes].join('\n'),
    )
  }

  async #skillsInRepo(repo: string, context: WebContext): Promise<FoundSkill[]> {
    const key = repo.toLowerCase()
    const known = this.#known.get(key)
    if (known && this.now() - known.at < KEEP_MS) return known.hits
    const json = async (path: string) =>
      JSON.parse((await fetchText(`${API}${path}`, context, this.parts, { most: MOST_TREE })).text)
    const branch = String((await json(`/repos/${repo}`)).default_branch ?? 'main')
    const { tree = [] } = (await json(
      `/repos/${repo}/git/trees/${encodeURIComponent(branch)}?recursive=1`,
    )) as { tree?: { path: string; type: string }[] }
    // The name must fill the whole last part of the path: "SKILL.md" and "a/skill.md" count,
    // "MYSKILL.md" doesn't.
    const files = tree
      .filter(({ path, type }) => type === 'blob' && /(?:^|\/)SKILL\.md$/i.test(path))
      .slice(0, MOST_CANDIDATES)
    const hits: FoundSkill[] = []
    // Works in groups to limit simultaneous requests: 20 files are fetched as 8, 8 and 4. The
    // order of the tree is kept.
    for (let at = 0; at < files.length; at += AT_ONCE)
      hits.push(
        ...(await Promise.all(
          files.slice(at, at + AT_ONCE).map(({ path }) => this.#fetchFoundSkill(repo, branch, path, context)),
        )),
      )
    // `#fetchFoundSkill` hides failures, cancelled requests included. Without this check, a
    // cancelled search would store skills without descriptions for `KEEP_MS`.
    context.signal.throwIfAborted()
    this.#known.set(key, { at: this.now(), hits })
    return hits
  }

  async #fetchFoundSkill(
    repo: string,
    branch: string,
    file: string,
    context: WebContext,
  ): Promise<FoundSkill> {
    const path = file.split('/').slice(0, -1).join('/')
    // Named after the folder, "dark" for "skills/dark", or after the repository if the file is in
    // its root.
    const fallback = (path || repo).split('/').at(-1)!
    // Encodes each part separately, so that the slashes in a branch such as "feature/x" and in the
    // path remain.
    const place = [branch, file].map((part) => part.split('/').map(encodeURIComponent).join('/')).join('/')
    // If the file can't be fetched, the skill is still listed by its fallback name, and one bad
    // file doesn't fail the whole group.
    const head = await fetchText(`${RAW_GITHUB_URL}/${repo}/${place}`, context, this.parts, {
      most: HEAD_BYTES,
      part: true,
    }).then(
      ({ text }) => readSkillHeader(text, fallback),
      () => ({ name: fallback, description: '' }),
    )
    return { repo, branch, path, ...head }
  }
}
