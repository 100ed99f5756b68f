/*
 * Turns the ids in a tool call into names that its owner recognizes, for the card that asks them
 * to confirm it. File and folder names come from the workspace store; versions, comments, people
 * and plugins come from further tool calls to the page. The lookup races a timer, and one that is
 * late, fails or finds nothing falls back to the translated target of the confirmation. So a
 * failed lookup makes the card less specific but doesn't stop the question.
 */
import type { Confirmation } from '../../shared/agents/questions.ts'
import { resultText, type ToolResult } from '../../shared/agents/tool-call.ts'
import { t, tp } from '../../shared/i18n/index.ts'
import { momentText } from '../../shared/i18n/times.ts'
import { isObject } from '../../shared/json.ts'
import type { WorkspaceRepository } from '../../shared/store/index.ts'
import type { RoutedCall } from './router.ts'

/** A card doesn't wait longer for a name: then it shows what the agent has given. */
const PATIENCE_MS = 3000

export interface NameSources {
  workspace: Pick<WorkspaceRepository, 'getFile' | 'listFolders'>
  /** Reads in the file that the call is about. */
  page(call: RoutedCall): Promise<ToolResult>
}
type Read = (name: string, args?: Record<string, unknown>) => Promise<Record<string, unknown>>
type Args = Record<string, unknown>

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []
const records = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isObject) : []
const quoted = (names: readonly string[]) => names.map((name) => `“${name}”`).join(', ')

/** What a call is about as its owner knows it: agents name things by their ids, people by names, each in their language. */
export async function ownersWords(
  { target }: Confirmation,
  call: RoutedCall,
  { workspace, page }: NameSources,
): Promise<string> {
  if (!target) return ''
  // Repeats the original call with another tool name and other arguments, so the lookup keeps the
  // file and the other fields of that call. An error answer, or JSON that isn't an object, becomes
  // {}, which callers can destructure. Text that isn't JSON throws, and the catch below turns that
  // into the fallback.
  const read: Read = async (name, args = {}) => {
    const answer = await page({ ...call, name, args })
    const found: unknown = answer.isError ? null : JSON.parse(resultText(answer))
    return isObject(found) ? found : {}
  }
  const late = new Promise<null>((done) => setTimeout(done, PATIENCE_MS, null).unref())
  // The race only stops the waiting: a late lookup runs on and its result is dropped.
  const words = await Promise.race([namesFor(call, workspace, read), late]).catch(() => null)
  // An empty string also falls back, for example when a comment mentions nobody.
  return words || t(target)
}

async function namesFor(
  { name, args }: RoutedCall,
  workspace: NameSources['workspace'],
  read: Read,
): Promise<string | undefined> {
  switch (name) {
    case 'file_action':
      return trashed(args, workspace)
    case 'share_file':
      return shared(args)
    case 'restore_version': {
      const { versions } = await read('list_versions', { limit: 200 })
      // A version that isn't among the listed ones yields undefined, and the card shows the
      // general target.
      const version = records(versions).find(({ id }) => id === args.id)
      if (!version) return undefined
      const title = typeof version.title === 'string' ? version.title : ''
      return [title && `“${title}”`, momentText(Date.parse(String(version.at)))].filter(Boolean).join(' · ')
    }
    case 'delete_comment': {
      const { threads } = await read('get_comments', { includeResolved: true })
      const comments = records(threads).flatMap((thread) => records(thread.comments))
      const comment = comments.find(({ id }) => id === args.commentId)
      return comment && `${comment.author}: “${comment.message}”`
    }
    case 'add_comment':
    case 'reply_comment': {
      const people = records((await read('get_comments')).mentionable)
      // An id that isn't in the list of people stays on the card as it is, so the owner still sees
      // that someone is mentioned.
      return texts(args.mentions)
        .map((id) => String(people.find((person) => person.id === id)?.name ?? id))
        .join(', ')
    }
    case 'run_plugin': {
      const plugins = records((await read('list_plugins')).plugins)
      // A match by id anywhere in the list wins over a match by name, even if the plugin with that
      // name comes first.
      const plugin = plugins.find(({ id }) => id === args.id) ?? plugins.find((each) => each.name === args.id)
      const command = records(plugin?.commands).find((each) => each.command === args.command)
      return plugin && [plugin.name, command?.name ?? args.command].filter(Boolean).join(' › ')
    }
  }
  return undefined
}

/** All of them: nobody allows what they couldn't read. */
async function trashed(args: Args, workspace: NameSources['workspace']): Promise<string> {
  const keys = [...texts(args.fileKeys), ...texts([args.fileKey]).filter(Boolean)]
  const ids = texts(args.folderIds)
  // A file that can't be looked up is shown by its key instead of being left out, so the number on
  // the card still counts it.
  const nameOf = (key: string) =>
    workspace.getFile(key).then(
      (file) => file.name,
      () => key,
    )
  const [files, known] = await Promise.all([
    Promise.all(keys.map(nameOf)),
    ids.length > 0 ? workspace.listFolders() : [],
  ])
  const folders = ids.map((id) => known.find((folder) => folder.id === id)?.name ?? id)
  return [
    files.length > 0 && tp(files.length, '{n} file: {names}', '{n} files: {names}', { names: quoted(files) }),
    folders.length > 0 &&
      tp(
        folders.length,
        '{n} folder with everything in it: {names}',
        '{n} folders with everything in them: {names}',
        { names: quoted(folders) },
      ),
  ]
    .filter(Boolean)
    .join(' · ')
}

const RIGHTS: Readonly<Record<string, string>> = {
  none: 'No access',
  viewer: 'can view',
  editor: 'can edit',
}
/**
 * Looks only at own members of RIGHTS, so a role called "constructor" isn't found on the
 * prototype. Unknown roles are shown as given.
 */
const rightOf = (role: unknown): string => {
  const right = String(role ?? '')
  return Object.hasOwn(RIGHTS, right) ? t(RIGHTS[right]!) : right
}

/**
 * An invite without a role is shown as "can view". An invite as editor together with linkAccess
 * "none" ends in "(can edit) · Anyone with the link (No access)".
 */
const shared = ({ invite, linkAccess }: Args): string =>
  [
    isObject(invite) && `${invite.email} (${rightOf(invite.role || 'viewer')})`,
    linkAccess !== undefined && `${t('Anyone with the link')} (${rightOf(linkAccess)})`,
  ]
    .filter(Boolean)
    .join(' · ')
