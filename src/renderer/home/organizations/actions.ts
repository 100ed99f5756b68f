/** Actions on an organisation's files and folders, such as opening, moving and deleting them. */
import type { MouseEvent } from 'react'
import type { OrgFile } from '../../../shared/cloud/orgs/records.ts'
import { outdatedCopiesMessage } from '../../../shared/export/loss-messages.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { isStoreError, type OrgProject } from '../../../shared/store/index.ts'
import { openFile } from '../../files/open-file.ts'
import { prepareSharedFileForTab } from '../../files/open-shared-file.ts'
import { importFigFiles } from '../import-files.ts'
import { showErrorMessage, showMessage, showMessageWhile } from '../messages.ts'
import { homeSlots } from '../slots.ts'
import { type OrgView, saveChange, showOrgError } from './context.ts'
import { orgErrorMessage } from './errors.ts'
import { canEditFile, canEditFolder, type OrgItem } from './items.ts'
import { type DestinationRow, type DestinationSection, listOrgDestinations } from './pages.ts'
import { canEditDesigns } from './team-access.ts'

const orgServicesOf = ({ browser }: OrgView) => browser.backend.org

/** Returns the key of the file's local copy. If there is no copy yet, it is created. */
async function ensureLocalCopy(view: OrgView, { fileKey, key }: OrgFile): Promise<string> {
  // An existing copy needs no call to the backend. Callers can therefore use this before each
  // action that works on local files.
  if (fileKey) return fileKey
  return (await orgServicesOf(view).openShared(key)).fileKey
}

/**
 * Errors end here as a message with the file's name, so callers can start this without awaiting
 * it.
 */
async function openOrgFile(view: OrgView, file: OrgFile, newTab = false): Promise<void> {
  try {
    const fileKey = file.fileKey ?? (await prepareSharedFileForTab(file.key))
    await openFile(fileKey, { title: file.name, newTab }, { workspace: view.browser.workspace })
  } catch (error) {
    showErrorMessage(
      error,
      t('Couldn’t open “{name}”: {error}', { name: file.name, error: orgErrorMessage(error) }),
    )
  }
}

/**
 * Items in the trash are never opened, only answered with a hint to restore them. `newTab` has an
 * effect for files only, since a folder is shown in the current browser.
 */
export function openItem(view: OrgView, item: OrgItem, newTab = false): void {
  const { trashedAt } = item.kind === 'file' ? item.file : item.folder
  if (trashedAt !== null) {
    const isFile = item.kind === 'file'
    showMessage({ message: isFile ? t('Restore this file to open it') : t('Restore this folder to open it') })
  } else if (item.kind === 'folder') view.browser.goToLocation({ kind: 'project', projectId: item.folder.id })
  else void openOrgFile(view, item.file, newTab)
}

/**
 * Shared by the whole module, so an action counts as running no matter which component started it.
 * The id decides what blocks what: "trash" ids contain the item's id, so two different items can
 * be moved to Trash at the same time.
 */
const runningActions = new Set<string>()

/** Runs an action, unless the same action is still running. This ignores the second click of a double click. */
async function runUnlessRunning(actionId: string, run: () => Promise<unknown>): Promise<void> {
  if (runningActions.has(actionId)) return
  runningActions.add(actionId)
  // `finally` frees the id after a failure too. Otherwise the action would be ignored until the
  // application is reloaded.
  await run().finally(() => runningActions.delete(actionId))
}

/** Moves a file or folder to Trash. The message that follows offers "Undo". */
export const moveToTrash = (view: OrgView, item: OrgItem) =>
  runUnlessRunning(`trash ${item.id}`, () => moveItemToTrash(view, item))

async function moveItemToTrash(view: OrgView, item: OrgItem): Promise<void> {
  const { projects } = orgServicesOf(view)
  if (item.kind === 'file') {
    const keys = [item.file.key]
    // Does nothing, without a message, if the file is already in Trash or may not be edited.
    // Keyboard shortcuts or menus that call this needn't check it first.
    if (item.file.trashedAt !== null || !canEditFile(item.file)) return
    const undo = () => void saveChange(() => projects.restoreFiles(keys))
    await saveChange(() => projects.trashFiles(keys), {
      message: t('File moved to trash'),
      action: { label: t('Undo'), onAction: undo },
    })
  } else {
    const { id, trashedAt } = item.folder
    // Unlike for files, the check for folders also takes into account whether the user is an
    // admin.
    if (trashedAt !== null || !canEditFolder(item.folder, view.isAdmin)) return
    await saveChange(() => projects.trash(id), {
      message: t('Folder moved to trash'),
      action: { label: t('Undo'), onAction: () => void saveChange(() => projects.restore(id)) },
    })
  }
}

const quoted = (name: string) => `“${name}”`

/**
 * Needs only the keys of the files, so that a drop, which carries nothing but keys, can use it as
 * well as the dialog. A `projectId` of null stands for the drafts.
 */
async function moveFilesTo(
  view: OrgView,
  files: readonly Pick<OrgFile, 'key'>[],
  projectId: string | null,
  destinationName: string,
): Promise<void> {
  const { projects } = orgServicesOf(view)
  const message = tp(files.length, 'Moved to {place}', 'Moved {n} files to {place}', {
    place: destinationName,
  })
  await saveChange(
    () =>
      projects.moveFiles(
        files.map(({ key }) => key),
        { projectId },
      ),
    message,
  )
}

/**
 * A `parentId` of null puts the folder directly into the team. Otherwise it goes into that parent
 * folder, and `teamId` has to be the team of the parent.
 */
async function moveFolderTo(
  view: OrgView,
  folderId: string,
  destination: { teamId: string; parentId: string | null },
  destinationName: string,
): Promise<void> {
  await saveChange(
    () => orgServicesOf(view).projects.move(folderId, destination),
    t('Moved to {place}', { place: destinationName }),
  )
}

/**
 * `currentPlaceId` must have the form of a row's id, because the two are compared directly.
 * `exclude` names the folder being moved, which is passed on when the list is requested.
 */
async function loadDestinations(
  view: OrgView,
  options: { forFolder?: boolean; exclude?: string },
  currentPlaceId: string | null,
): Promise<DestinationSection[]> {
  const rows = await listOrgDestinations(orgServicesOf(view), view.orgId, {
    ...options,
    role: view.info?.role,
  })
  // The current place stays in the list but is disabled, so the user sees where the item is and
  // can't move it there again. Other rows are passed through unchanged.
  return [
    {
      title: view.name,
      rows: rows.map((row) =>
        row.id === currentPlaceId ? { ...row, disabled: true, note: t('Current place') } : row,
      ),
    },
  ]
}

function openMoveDialog(view: OrgView, item: OrgItem): void {
  const isFile = item.kind === 'file'
  const { name } = isFile ? item.file : item.folder
  // The promise is handed to the dialog without being awaited, so the dialog can open before the
  // destinations are loaded. A file without a folder has "drafts" as its current place, and a
  // folder at the top of team "a1" has "team:a1".
  const sections = isFile
    ? loadDestinations(view, {}, item.file.projectId ?? 'drafts')
    : loadDestinations(
        view,
        { forFolder: true, exclude: item.folder.id },
        item.folder.parentId ?? `team:${item.folder.teamId}`,
      )
  // The ids of the drafts row and of team rows aren't folder ids. They are therefore turned into
  // null, which means "no folder" for files and "no parent" for folders.
  const onMove = (row: DestinationRow) => {
    const { id, label, kind, teamId = '' } = row
    if (isFile) void moveFilesTo(view, [item.file], kind === 'drafts' ? null : id, label)
    else void moveFolderTo(view, item.folder.id, { teamId, parentId: kind === 'team' ? null : id }, label)
  }
  view.ask({ kind: 'move', title: t('Move {name}', { name: quoted(name) }), sections, onMove })
}

/** Duplicates a file in its folder. The duplicate of a draft is added to the user's own files instead. */
export async function duplicateFile(view: OrgView, file: OrgFile): Promise<void> {
  // Works in two steps: the local copy is duplicated first, which gives a draft, and then that
  // draft is moved into the original's folder. If only the second step fails, the duplicate
  // normally remains as a draft.
  const { workspace, org } = view.browser.backend
  try {
    const source = await ensureLocalCopy(view, file)
    const copy = await showMessageWhile(t('Duplicating…'), workspace.duplicateFile(source))
    const { fileKey } = copy
    // A draft has no folder to move the duplicate to, so the work ends here. A warning about
    // outdated copies takes the place of the usual message if there is one.
    if (!file.projectId)
      return showMessage({ message: outdatedCopiesMessage([copy]) || t('Duplicated to Drafts') })
    try {
      // The snapshot has to be taken before the move, because its content is sent along with it.
      const content = await org.snapshotOf(fileKey)
      await org.projects.moveLocalFile(fileKey, file.projectId, { ...content, duplicateOf: file.key })
      showMessage({ message: outdatedCopiesMessage([copy]) || t('File duplicated') })
    } catch (error) {
      // Only a store error with an object as its detail can carry a code. Anything else gives null
      // and is treated as an ordinary failure, which keeps the duplicate and tells the user that
      // it is in Drafts.
      const detail = isStoreError(error) && isObject(error.detail) ? error.detail.code : null
      if (detail !== 'export_restricted')
        return showMessage({ message: t('Duplicated to Drafts: {error}', { error: orgErrorMessage(error) }) })
      // the file's content may not leave the organisation, so delete the local duplicate
      await workspace
        .trash({ files: [fileKey] })
        .then(() => workspace.deleteForever({ files: [fileKey] }))
        .catch(() => {})
      throw error
    }
  } catch (error) {
    showOrgError(error)
  }
}

/**
 * The id is the same for all folders and both editor types, so only one new file can be in
 * creation at a time. This includes opening it, because the action ends only after that.
 */
export const createAndOpenOrgFile = (
  view: OrgView,
  projectId: string | null,
  editorType: 'design' | 'buzz' = 'design',
) => runUnlessRunning('new file', () => createAndOpenFile(view, projectId, editorType))

async function createAndOpenFile(view: OrgView, projectId: string | null, editorType: 'design' | 'buzz') {
  // Only design files depend on the user's seat. A "buzz" file skips this check and goes straight
  // to being created.
  if (editorType === 'design' && !canEditDesigns(view.info?.seat)) return view.ask({ kind: 'ask-upgrade' })
  const { orgs, projects } = orgServicesOf(view)
  const input = editorType === 'buzz' ? { editorType } : {}
  const made = await saveChange(() =>
    projectId === null ? orgs.createDraft(view.orgId, input) : projects.createFile(projectId, input),
  )
  // `saveChange` has already shown the error when it returns null, so there is nothing left to
  // report.
  if (!made) return
  await openOrgFile(view, made.value.file)
}

export const importIntoFolder = (view: OrgView, files: readonly File[], projectId: string | null) =>
  importFigFiles(
    (file) => view.browser.backend.importFigBytes(file, null, { orgId: view.orgId, projectId }),
    files,
    null,
    orgErrorMessage,
  )

/** Adds or removes a file's star. Stars belong to local copies, so the file gets one if it has none. */
export async function setFileStarred(view: OrgView, file: OrgFile, isStarred: boolean): Promise<void> {
  // The copy is created inside the change passed to `saveChange`, so a failure to create it is
  // shown like a failure to set the star.
  const { workspace, shown } = view.browser
  await saveChange(async () =>
    workspace.setStarred({ fileKey: await ensureLocalCopy(view, file) }, isStarred),
  )
  // Runs after a failure as well, since `saveChange` returns null instead of throwing. The list
  // then shows what is really stored.
  shown.live.reload()
}

export async function openBranchMenu(
  view: OrgView,
  file: OrgFile,
  event: MouseEvent<HTMLElement>,
): Promise<void> {
  // The position has to be read before the first `await`, because the browser resets
  // `currentTarget` once the event has been handled.
  const { left, bottom } = event.currentTarget.getBoundingClientRect()
  const copy = await saveChange(() => ensureLocalCopy(view, file))
  if (!copy) return
  const main = { fileKey: copy.value, name: file.name, canManage: file.access.canEdit }
  await homeSlots.openBranches?.(main, { x: left, y: bottom + 4 })
}

async function copyLink({ server }: OrgView, { key }: OrgFile): Promise<void> {
  try {
    // The path is resolved against the root of the server, so key "abc" gives "/f/abc" there.
    // Without a server there is no base, `new URL` throws, and the user gets the same message as
    // when the clipboard refuses.
    await navigator.clipboard.writeText(new URL(`/f/${key}`, server ?? undefined).href)
    showMessage({ message: t('Link copied to clipboard') })
  } catch {
    showMessage({ kind: 'error', message: t('Couldn’t copy the link') })
  }
}

async function openFileSettings(view: OrgView, file: OrgFile): Promise<void> {
  const { browser } = view
  // The settings dialog belongs to the local workspace, so the file needs a local copy first. Star
  // and last view are then looked up under the key of that copy, not under the key of the shared
  // file.
  const opened = await saveChange(async () => browser.workspace.getFile(await ensureLocalCopy(view, file)))
  if (opened) {
    const { fileKey } = opened.value
    const starred = view.prefs?.starred.files.includes(fileKey) ?? false
    const lastViewedAt = view.prefs?.viewedAt[fileKey]
    browser.set({ dialog: { kind: 'file-settings', file: { ...opened.value, starred, lastViewedAt } } })
  }
}

/** Runs a command that was chosen in an item's context menu. */
export function runItemCommand(view: OrgView, item: OrgItem, commandId: string): void {
  // Commands that files and folders share come first. Then folders are handled and return, which
  // leaves `item` narrowed to a file for the rest. An id that matches no branch does nothing.
  const { projects } = orgServicesOf(view)
  if (commandId === 'open' || commandId === 'open-new-tab')
    return openItem(view, item, commandId === 'open-new-tab')
  if (commandId === 'move') return openMoveDialog(view, item)
  if (commandId === 'trash') return void moveToTrash(view, item)
  if (item.kind === 'folder') {
    const { folder } = item
    if (commandId === 'new-folder')
      view.ask({ kind: 'new-folder', teamId: folder.teamId, parentId: folder.id })
    else if (commandId === 'rename') view.ask({ kind: 'rename-folder', folder })
    else if (commandId === 'restore') void saveChange(() => projects.restore(folder.id), t('Folder restored'))
    else if (commandId === 'delete-forever') view.ask({ kind: 'delete-folder', folder })
    // Folders must leave here, as "rename", "restore" and "delete-forever" exist for files too,
    // with other calls.
    return
  }
  const { file } = item
  if (commandId === 'copy-link') void copyLink(view, file)
  else if (commandId === 'duplicate') void duplicateFile(view, file)
  else if (commandId === 'library-analytics') view.ask({ kind: commandId, key: file.key, name: file.name })
  else if (commandId === 'rename') view.ask({ kind: 'rename-file', file })
  else if (commandId === 'file-settings') void openFileSettings(view, file)
  else if (commandId === 'restore')
    void saveChange(() => projects.restoreFiles([file.key]), t('File restored'))
  else if (commandId === 'delete-forever') view.ask({ kind: 'delete-files', files: [file] })
}

/**
 * The type under which the application's own drags store their data. It holds JSON with either
 * `files`, a list of file keys, or `folder`, a single folder id.
 */
export const ORG_DRAG = 'application/x-mirelo-org-items'

/**
 * Moves items that were dragged here from the organisation's pages into a folder, or imports files that were dragged
 * here from outside the application.
 */
export async function handleDropOnFolder(
  view: OrgView,
  dataTransfer: DataTransfer,
  folder: OrgProject,
): Promise<void> {
  // Without the application's own type, the drag came from elsewhere and its files are imported.
  if (!dataTransfer.types.includes(ORG_DRAG))
    return importIntoFolder(view, [...dataTransfer.files], folder.id)
  let dragged: unknown
  try {
    dragged = JSON.parse(dataTransfer.getData(ORG_DRAG))
  } catch {
    return
  }
  // Valid JSON that isn't an object, such as a number, becomes an empty object. Neither branch
  // below then applies, and the drop is ignored.
  const { files, folder: folderId } = isObject(dragged) ? dragged : {}
  // Files take precedence, and an empty list falls through to the folder. A folder dropped onto
  // itself is ignored, since it can't be its own parent.
  if (Array.isArray(files) && files.length > 0)
    await moveFilesTo(
      view,
      files.map((key) => ({ key: String(key) })),
      folder.id,
      folder.name,
    )
  else if (typeof folderId === 'string' && folderId !== folder.id)
    await moveFolderTo(view, folderId, { teamId: folder.teamId, parentId: folder.id }, folder.name)
}
