import { type AgentTool, choiceSchema, textSchema } from '../tools/tool.ts'
import type { ReachCapability } from './access.ts'
import { shortenUrlForDisplay } from './addresses.ts'
import { REACH_LIMITS } from './limits.ts'

/** A tool with which agents in chats access something outside the open file. */
export interface ReachTool extends Omit<AgentTool, 'write' | 'only'> {
  capability: ReachCapability
  /**
   * What the tool does. Completes the question "{who} wants to {action}" and is translated when the question is shown.
   */
  action: string
}

const integerSchema = (description: string, minimum: number, maximum?: number) => ({
  type: 'integer',
  description,
  minimum,
  ...(maximum === undefined ? {} : { maximum }),
})
const argumentsSchema = (
  properties: AgentTool['inputSchema']['properties'],
  ...required: string[]
): AgentTool['inputSchema'] => ({ type: 'object', properties, ...(required.length > 0 && { required }) })

const REPO = textSchema('owner/name')
const REF = textSchema('A branch, tag or commit; default: the main branch')
const COLORS = choiceSchema('light', 'dark')

export const REACH_TOOLS: readonly ReachTool[] = [
  {
    name: 'open_web_page',
    title: 'Open web page',
    capability: 'web',
    action: 'open a web page',
    description: 'Reads a page of the web: its text, outline and links, and a picture of it.',
    inputSchema: argumentsSchema(
      {
        url: textSchema(),
        width: integerSchema('Of the window, in px; default: 1280', 320, 2560),
        colorScheme: COLORS,
        fullPage: { type: 'boolean', description: 'A picture of all of it, not of the first screen' },
      },
      'url',
    ),
  },
  {
    name: 'capture_web_design',
    title: 'Capture web design',
    capability: 'web',
    action: 'bring a web page’s design into this file',
    description:
      'Makes layers of a web page or a part of it, with texts to edit and auto layout. Without parentId it answers what create_nodes takes, without pictures.',
    inputSchema: argumentsSchema(
      {
        url: textSchema(),
        width: integerSchema('Of the window, in px; default: 1440', 320, 2560),
        height: integerSchema('Of the window, in px; default: 900', 320, 4000),
        selector: textSchema('CSS: only this part of the page'),
        parentId: textSchema('Where to make the layers: a page or frame'),
        colorScheme: COLORS,
        name: textSchema('Of the new frame'),
      },
      'url',
    ),
    group: 'layers',
  },
  {
    name: 'find_skills',
    title: 'Find skills',
    capability: 'web',
    action: 'look for skills on GitHub',
    description: 'Looks for skills in a public repository.',
    inputSchema: argumentsSchema({ repo: REPO, query: textSchema() }),
  },
  {
    name: 'read_skill',
    title: 'Read skill',
    capability: 'web',
    action: 'read a skill from the web',
    description: 'Reads a SKILL.md from its address, without installing it.',
    inputSchema: argumentsSchema({ url: textSchema('Of the file, or of its folder on GitHub') }, 'url'),
  },
  {
    name: 'list_repos',
    title: 'List repositories',
    capability: 'github',
    action: 'see which repositories it may read',
    description: 'The GitHub repositories that the owner lets you read.',
    inputSchema: argumentsSchema({}),
  },
  {
    name: 'repo_tree',
    title: 'List repository files',
    capability: 'github',
    action: 'list files of a repository',
    description: 'Files and folders of a repository.',
    inputSchema: argumentsSchema(
      { repo: REPO, ref: REF, path: textSchema('A folder; default: all') },
      'repo',
    ),
  },
  {
    name: 'read_repo_file',
    title: 'Read repository file',
    capability: 'github',
    action: 'read a file of a repository',
    description: 'Reads a file of a repository: text, or a picture.',
    inputSchema: argumentsSchema(
      {
        repo: REPO,
        path: textSchema(),
        ref: REF,
        lines: { type: 'boolean', description: 'With their numbers' },
      },
      'repo',
      'path',
    ),
  },
  {
    name: 'search_repo',
    title: 'Search repository',
    capability: 'github',
    action: 'search a repository',
    description: 'Finds a text in names and contents of a repository’s files.',
    inputSchema: argumentsSchema({ repo: REPO, query: textSchema(), ref: REF }, 'repo', 'query'),
  },
  {
    name: 'list_local_files',
    title: 'List local files',
    capability: 'files',
    action: 'list files on this computer',
    description: 'Files in the folders of this computer that the owner lets you read.',
    inputSchema: argumentsSchema({
      path: textSchema('Default: which folders there are'),
      depth: integerSchema('Levels to list; default: 1', 1, REACH_LIMITS.files.depth),
    }),
  },
  {
    name: 'read_file',
    title: 'Read local file',
    capability: 'files',
    action: 'read a file on this computer',
    description: 'Reads a file in one of those folders: a page of its text, or a picture.',
    inputSchema: argumentsSchema(
      { path: textSchema(), offset: integerSchema('The character to start at; default: 0', 0) },
      'path',
    ),
  },
  {
    name: 'search_local_files',
    title: 'Search local files',
    capability: 'files',
    action: 'search files on this computer',
    description: 'Finds a text in names and contents of files in those folders.',
    inputSchema: argumentsSchema({ query: textSchema(), path: textSchema('Only in this folder') }, 'query'),
  },
  {
    name: 'capture_app_window',
    title: 'See app window',
    capability: 'apps',
    action: 'see another app’s window',
    description: 'A picture of another app’s window, which the owner picks.',
    inputSchema: argumentsSchema({
      windowId: textSchema('From an earlier answer: the same window again'),
      maxSize: integerSchema('The longer side in px; default: 1600', 320, 2560),
    }),
  },
]

export const REACH_TOOL_BY_NAME: ReadonlyMap<string, ReachTool> = new Map(
  REACH_TOOLS.map((tool) => [tool.name, tool]),
)

const MOST_QUERY = 80
const MOST_TARGET = 300

const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
const quoteQuery = (query: unknown): string =>
  trimmedText(query) ? `“${trimmedText(query).slice(0, MOST_QUERY)}”` : ''
const joinTarget = (...parts: string[]): string => parts.filter(Boolean).join(' › ').slice(0, MOST_TARGET)

/** Shown as the target of a call that names none. These texts are translated when they are shown. */
export const TARGETS_WITHOUT_NAME = {
  repos: '(your repositories)',
  folders: '(granted folders)',
  window: 'a window you pick',
  again: 'the same window again',
} as const

/**
 * Returns the website, repository, folder or window that a call accesses, for the question to the user and for the log.
 */
export function describeAccessTarget(toolName: string, args: Readonly<Record<string, unknown>>): string {
  const { repo, path, query, url, selector, windowId } = args
  if (toolName === 'find_skills')
    return joinTarget(`GitHub ${trimmedText(repo) || 'anthropics/skills'}`, quoteQuery(query))
  switch (REACH_TOOL_BY_NAME.get(toolName)?.capability) {
    case 'web':
      return `${shortenUrlForDisplay(url)}${trimmedText(selector) && ` (${trimmedText(selector).slice(0, MOST_QUERY)})`}`
    case 'github':
      return joinTarget(trimmedText(repo) || TARGETS_WITHOUT_NAME.repos, trimmedText(path), quoteQuery(query))
    case 'files':
      return joinTarget(trimmedText(path) || TARGETS_WITHOUT_NAME.folders, quoteQuery(query))
    case 'apps':
      return trimmedText(windowId) ? TARGETS_WITHOUT_NAME.again : TARGETS_WITHOUT_NAME.window
    default:
      return ''
  }
}
