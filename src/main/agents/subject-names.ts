import type { QuestionSubject } from '../../shared/agents/questions.ts'
import { type ToolResult, textOfResult } from '../../shared/agents/tool-call.ts'
import { t, tp } from '../../shared/i18n/index.ts'
import { formatDateTime } from '../../shared/i18n/times.ts'
import { isObject } from '../../shared/json.ts'
import type { FileMeta, FolderRecord, WorkspaceRepository } from '../../shared/store/index.ts'
import type { RoutedCall } from './router.ts'

/**
 * How long a permission question waits for the names of files and layers, in ms. After that it shows what the agent has
 * given, such as ids.
 */
const NAMES_TIMEOUT_MS = 3000
/** Number of files that a permission question names per folder. The others are only counted. */
const MAX_NAMED_FILES = 5

type Workspace = Pick<WorkspaceRepository, 'getFile' | 'listFolders' | 'listFiles'>
export interface NameSources {
  workspace: Workspace
  /** Calls a tool in the page of the file that the agent's call is about. */
  page(call: RoutedCall): Promise<ToolResult>
}
type ReadTool = (name: string, args?: Record<string, unknown>) => Promise<Record<string, unknown>>

const recordsIn = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isObject) : []
const quoteNames = (names: readonly string[]) => names.map((name) => `“${name}”`).join(', ')

/**
 * Returns the names of what a permission question is about, in the user's language. Agents only give ids, which mean
 * nothing to users. Empty if the names aren't found in time.
 */
export async function describeQuestionSubject(
  subject: QuestionSubject,
  call: RoutedCall,
  { workspace, page }: NameSources,
): Promise<string> {
  const read: ReadTool = async (name, args = {}) => {
    const answer = await page({ ...call, name, args })
    const found: unknown = answer.isError ? null : JSON.parse(textOfResult(answer))
    return isObject(found) ? found : {}
  }
  const late = new Promise<null>((done) => setTimeout(done, NAMES_TIMEOUT_MS, null).unref())
  const words = await Promise.race([loadSubjectDescription(subject, workspace, read), late]).catch(() => null)
  return words ?? ''
}

async function loadSubjectDescription(
  subject: QuestionSubject,
  workspace: NameSources['workspace'],
  callTool: ReadTool,
): Promise<string | undefined> {
  if ('files' in subject) return describeItemsToTrash(subject, workspace)
  if ('invite' in subject) return describeSharing(subject)
  if ('version' in subject) {
    const { versions } = await callTool('list_versions', { limit: 200 })
    const version = recordsIn(versions).find(({ id }) => id === subject.version)
    if (!version) return undefined
    const title = typeof version.title === 'string' ? version.title : ''
    return [title && `“${title}”`, formatDateTime(Date.parse(String(version.at)))].filter(Boolean).join(' · ')
  }
  if ('comment' in subject) {
    const { threads } = await callTool('get_comments', { includeResolved: true })
    const comments = recordsIn(threads).flatMap((thread) => recordsIn(thread.comments))
    const comment = comments.find(({ id }) => id === subject.comment)
    return comment && `${comment.author}: “${comment.message}”`
  }
  if ('people' in subject) {
    const people = recordsIn((await callTool('get_comments')).mentionable)
    return subject.people
      .map((id) => String(people.find((person) => person.id === id)?.name ?? id))
      .join(', ')
  }
  const plugins = recordsIn((await callTool('list_plugins')).plugins)
  const plugin =
    plugins.find(({ id }) => id === subject.plugin) ?? plugins.find(({ name }) => name === subject.plugin)
  const command = recordsIn(plugin?.commands).find((each) => each.command === subject.command)
  return plugin && [plugin.name, command?.name ?? subject.command].filter(Boolean).join(' › ')
}

/**
 * Returns all files in a folder and its subfolders, the oldest first. Permission questions name only the first ones, so
 * an agent can't hide a file behind others that it has just created.
 */
export async function listFilesRecursively(
  rootFolderId: string,
  folders: readonly FolderRecord[],
  workspace: Workspace,
): Promise<FileMeta[]> {
  const within = new Set([rootFolderId])
  for (const parent of within)
    for (const folder of folders)
      if (folder.parentId === parent && folder.trashedAt === null) within.add(folder.id)
  const found = await Promise.all(
    [...within].map((folderId) => workspace.listFiles({ in: 'folder', folderId }).catch(() => [])),
  )
  return found.flat().sort((a, b) => a.createdAt - b.createdAt)
}

/**
 * Names every file and folder that an agent wants to move to the trash. None is left out, because the user decides by
 * this text.
 */
async function describeItemsToTrash(
  { files: keys, folders: ids }: Extract<QuestionSubject, { files: unknown }>,
  workspace: Workspace,
): Promise<string> {
  const nameOf = (key: string) =>
    workspace.getFile(key).then(
      (file) => file.name,
      () => key,
    )
  const [files, known] = await Promise.all([
    Promise.all(keys.map(nameOf)),
    ids.length > 0 ? workspace.listFolders() : [],
  ])
  const folderNamed = async (id: string) => {
    const name = quoteNames([known.find((folder) => folder.id === id)?.name ?? id])
    const inside = (await listFilesRecursively(id, known, workspace)).map((file) => file.name)
    const more = inside.length - MAX_NAMED_FILES
    const names = [quoteNames(inside.slice(0, MAX_NAMED_FILES)), more > 0 && t('{n} more', { n: more })]
    return inside.length > 0
      ? `${name} (${countAndNames(inside.length, names.filter(Boolean).join(', '))})`
      : name
  }
  const folders = await Promise.all(ids.map(folderNamed))
  return [
    files.length > 0 && countAndNames(files.length, quoteNames(files)),
    folders.length > 0 &&
      tp(
        folders.length,
        '{n} folder with everything in it: {names}',
        '{n} folders with everything in them: {names}',
        { names: folders.join(', ') },
      ),
  ]
    .filter(Boolean)
    .join(' · ')
}

const countAndNames = (n: number, names: string) =>
  tp(n, '{n} file: {names}', '{n} files: {names}', { names })

const RIGHTS: Readonly<Record<string, string>> = {
  none: 'No access',
  viewer: 'can view',
  editor: 'can edit',
}
const accessLabel = (role: unknown): string => {
  const right = String(role ?? '')
  return Object.hasOwn(RIGHTS, right) ? t(RIGHTS[right]!) : right
}

const describeSharing = ({ invite, linkAccess }: Extract<QuestionSubject, { invite: unknown }>): string =>
  [
    isObject(invite) && `${invite.email} (${accessLabel(invite.role || 'viewer')})`,
    linkAccess !== undefined && `${t('Anyone with the link')} (${accessLabel(linkAccess)})`,
  ]
    .filter(Boolean)
    .join(' · ')
