/*
 * Answers agents' calls that list, create, open and organize files and folders, using a workspace
 * repository. The handler finds the tool by name, gives it an `open` function made for this one
 * call, and wraps the returned object in a text result. It returns null for calls that it leaves
 * to others. The tools check their untyped arguments with small helpers, and a missing argument
 * throws an error whose message tells the agent what to give. Whether an opened file becomes the
 * one that the agent's tools work on depends on whether the call belongs to a chat's turn.
 */
import { createTextResult } from '../../shared/agents/tool-call.ts'
import { outdatedCopiesMessage } from '../../shared/export/loss-messages.ts'
import type { FileMeta, FileQuery, WorkspaceRepository } from '../../shared/store/index.ts'
import type { ToolCallHandler } from './router.ts'

/**
 * Limits the files in one answer. The list is cut after the repository has returned it, so the
 * query itself isn't limited.
 */
const MOST_FILES = 500
const MOVED = 'Opened; your tools now work on it.'
/**
 * Tells a chat's agent that its tools still work on the chat's own file, not on the file that it has just opened. In
 * the chat's file, the user can read and undo what the agent did.
 */
const STAYED =
  'Opened in its own tab. This chat goes on working in its own file: ask the owner to start a chat there.'
const STAYED_HERE = "This is the chat's own file: your tools work on it."

export interface FileAccess {
  workspace: WorkspaceRepository
  /** Opens a file and resolves when it can be edited. */
  open(file: Pick<FileMeta, 'fileKey' | 'name'>): Promise<void>
  /** Whether the user may copy a file. Owners of shared files can forbid it. */
  mayCopy(fileKey: string): Promise<boolean>
}
type Args = Record<string, unknown>
/** The functions of `FileAccess` for a single tool call. Here `open` also returns a note for the agent. */
interface CallFiles extends Omit<FileAccess, 'open'> {
  /** Opens a file and returns a note that tells the agent which file its tools now work on. */
  open(file: Pick<FileMeta, 'fileKey' | 'name'>): Promise<string>
}
type FileTool = (files: CallFiles, args: Args) => Promise<object>

/**
 * Treats an empty text like a missing one, so that callers can fall back with `??`.
 */
const optionalText = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined
/**
 * Drops entries that aren't texts: ['a', 1] becomes ['a']. Anything but an array gives an empty
 * list.
 */
const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []

/**
 * Returns the text without outer spaces, so " New " becomes "New". A text of spaces alone counts
 * as missing.
 */
function getRequiredText(args: Args, name: string): string {
  const value = args[name]
  if (typeof value !== 'string' || !value.trim()) throw new Error(`${name}: a text is needed`)
  return value.trim()
}

/**
 * Agents may give a list, a single key or both. The single key comes last: `fileKeys` ['a'] with
 * `fileKey` 'b' gives ['a', 'b'].
 */
const fileKeysIn = (args: Args) => [
  ...textsIn(args.fileKeys),
  ...(optionalText(args.fileKey) ? [String(args.fileKey)] : []),
]

/** Creates the handler for the tools that list, create and open files. They work even if no file is open. */
export const createFileToolsHandler = (files: FileAccess): ToolCallHandler => {
  const tools: ReadonlyMap<string, FileTool> = new Map([
    ['list_files', listFiles],
    ['create_file', createFile],
    ['file_action', runFileAction],
  ])
  return async ({ name, args, fileKey, turn }) => {
    const run = tools.get(name)
    // if a file is open, its page creates the branch
    if (!run || (name === 'file_action' && args.action === 'branch' && fileKey !== null)) return null
    // Belongs to a single call, so calls that run at the same time can't change each other's
    // result.
    let opened: string | undefined
    const open: CallFiles['open'] = async (file) => {
      // Waits until the file can be edited. If opening fails, the error ends the call before any
      // note is returned.
      await files.open(file)
      // Within a chat's turn, this returns before `opened` is set, so the result doesn't name a
      // new file for the agent's tools.
      if (turn) return file.fileKey === turn.fileKey ? STAYED_HERE : STAYED
      opened = file.fileKey
      return MOVED
    }
    // `open` has to come after the spread, or the original function, which returns no note, would
    // replace it.
    const answer = await run({ ...files, open }, args)
    return { ...createTextResult(answer), ...(opened ? { opened } : {}) }
  }
}

/**
 * A missing or unknown place means the recent files, but a folder or search without its text
 * throws.
 */
function toFileQuery(args: Args): FileQuery {
  switch (args.in) {
    case 'folder':
      return { in: 'folder', folderId: getRequiredText(args, 'folderId') }
    case 'search':
      return { in: 'search', text: getRequiredText(args, 'text') }
    case 'drafts':
    case 'starred':
    case 'trash':
      return { in: args.in }
    default:
      return { in: 'recents' }
  }
}

async function listFiles({ workspace }: CallFiles, args: Args) {
  const query = toFileQuery(args)
  // Folders are listed with every query, so that the agent can look up the `folderId` of a file.
  const [files, folders] = await Promise.all([workspace.listFiles(query), workspace.listFolders()])
  // Compares with null, so even the time 0 counts as trashed. Items outside the trash get no key
  // at all, which keeps the answer short.
  const trashed = (at: number | null) => (at === null ? {} : { trashed: true })
  // `in` is the place that was really listed, which tells the agent when its own value wasn't
  // known. Trashed folders are left out unless the trash was asked for.
  return {
    in: query.in,
    files: files.slice(0, MOST_FILES).map(({ fileKey, name, folderId, updatedAt, starred, trashedAt }) => ({
      fileKey,
      name,
      folderId,
      updatedAt: new Date(updatedAt).toISOString(),
      starred,
      ...trashed(trashedAt),
    })),
    folders: folders
      .filter(({ trashedAt }) => trashedAt === null || query.in === 'trash')
      .map(({ id, name, parentId, trashedAt }) => ({ folderId: id, name, parentId, ...trashed(trashedAt) })),
  }
}

async function createFile(files: CallFiles, args: Args) {
  const name = optionalText(args.name)
  // An absent name is left out instead of being passed as undefined. Without a folder, `folderId`
  // is null.
  const file = await files.workspace.createFile({
    ...(name ? { name } : {}),
    folderId: optionalText(args.folderId) ?? null,
    ...(args.kind === 'social' ? { editorType: 'buzz' } : {}),
  })
  // Read from the created file, not from the arguments. Agents see the editor type 'buzz' as
  // 'social', and any other type as 'design'.
  const kind = file.editorType === 'buzz' ? 'social' : 'design'
  const answer = { created: { fileKey: file.fileKey, name: file.name, folderId: file.folderId, kind } }
  // Needs the boolean true, so a text such as "yes" creates the file without opening it.
  if (args.open !== true) return answer
  return { ...answer, note: await files.open(file) }
}

/**
 * The key type is unknown because `args.action` is looked up unchecked. A map also finds nothing
 * for names that plain objects inherit, such as "constructor".
 */
const ACTIONS: ReadonlyMap<unknown, FileTool> = new Map<string, FileTool>([
  [
    'open',
    async (files, args) => {
      const file = await files.workspace.getFile(getRequiredText(args, 'fileKey'))
      // Checked before opening, so a trashed file never gets a tab through this action.
      if (file.trashedAt !== null) throw new Error('The file is in the trash: restore it first')
      return { opened: file.fileKey, name: file.name, note: await files.open(file) }
    },
  ],
  [
    'rename',
    async ({ workspace }, args) => {
      const { fileKey, name } = await workspace.renameFile(
        getRequiredText(args, 'fileKey'),
        getRequiredText(args, 'name'),
      )
      return { renamed: { fileKey, name } }
    },
  ],
  [
    'duplicate',
    async ({ workspace, mayCopy }, args) => {
      const source = getRequiredText(args, 'fileKey')
      // Has to come before the copy is made, because nothing later checks the owner's choice.
      if (!(await mayCopy(source))) throw new Error("The file's owner doesn't let viewers copy it.")
      const copy = await workspace.duplicateFile(source)
      const { fileKey, name } = copy
      // The note is added only if there is a message for this copy.
      const note = outdatedCopiesMessage([copy])
      return { duplicated: { fileKey, name }, ...(note && { note }) }
    },
  ],
  [
    'move',
    async ({ workspace }, args) => {
      const moved = fileKeysIn(args)
      if (moved.length === 0) throw new Error('fileKeys: which files to move')
      // A missing or empty `folderId` moves the files out of folders, and the answer then calls
      // the target 'Drafts'.
      const folderId = optionalText(args.folderId) ?? null
      await workspace.moveFiles(moved, folderId)
      return { moved, to: folderId ?? 'Drafts' }
    },
  ],
  ['star', (files, args) => setStarred(files, args, true)],
  ['unstar', (files, args) => setStarred(files, args, false)],
  [
    'create_folder',
    async ({ workspace }, args) => {
      const color = optionalText(args.color)
      const folder = await workspace.createFolder({
        name: getRequiredText(args, 'name'),
        parentId: optionalText(args.parentId) ?? null,
        ...(color ? { color } : {}),
      })
      return { created: { folderId: folder.id, name: folder.name, parentId: folder.parentId } }
    },
  ],
  [
    'rename_folder',
    async ({ workspace }, args) => {
      const folder = await workspace.updateFolder(getRequiredText(args, 'folderId'), {
        name: getRequiredText(args, 'name'),
      })
      return { renamed: { folderId: folder.id, name: folder.name } }
    },
  ],
  ['trash', async (files, args) => ({ trashed: await trashOrRestore(files, args, 'trash') })],
  ['restore', async (files, args) => ({ restored: await trashOrRestore(files, args, 'restore') })],
])

/**
 * A folder takes precedence: `fileKey` is read, and required, only if no `folderId` is given.
 */
async function setStarred({ workspace }: CallFiles, args: Args, isStarred: boolean) {
  const folderId = optionalText(args.folderId)
  await workspace.setStarred(
    folderId ? { folderId } : { fileKey: getRequiredText(args, 'fileKey') },
    isStarred,
  )
  return { starred: isStarred }
}

/**
 * `action` is also the name of the repository's method. The answer repeats the keys that were
 * passed to it.
 */
async function trashOrRestore({ workspace }: CallFiles, args: Args, action: 'trash' | 'restore') {
  const items = { files: fileKeysIn(args), folders: textsIn(args.folderIds) }
  // Either list may be empty, but not both.
  if (items.files.length + items.folders.length === 0) throw new Error('fileKeys or folderIds: what to move')
  await workspace[action](items)
  return items
}

/**
 * Also gets 'branch' when no file is open, since the handler passes that action on only if there
 * is one. It isn't in the map, so it ends in the error below, like any unknown action.
 */
async function runFileAction(files: CallFiles, args: Args) {
  const run = ACTIONS.get(args.action)
  if (run) return run(files, args)
  throw new Error(`file_action ${args.action} needs a design file open (branch works on the open file)`)
}
