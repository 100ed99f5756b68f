/** Commands for files and folders. Context menus, shortcuts and the application's menu bar all use them. */
import type { MouseEvent } from 'react'
import { outdatedCopiesMessage } from '../../shared/export/loss-messages.ts'
import { t } from '../../shared/i18n/index.ts'
import type { CopyAge, FileMeta, FolderRecord, ListedFile } from '../../shared/store/index.ts'
import { bridgeFor } from '../files/desktop.ts'
import { downloadFig, savedCopyMessage } from '../files/download.ts'
import { openFileTab } from '../files/open-file.ts'
import type { FileBrowserModel } from './browser.ts'
import { chooseAndImportFiles } from './import-files.ts'
import { fileItemId, folderItemId, type HomeItem, type HomeTargets, targetsOfItemIds } from './items.ts'
import type { HomeLocation } from './locations.ts'
import { emptySpaceMenu, itemMenu } from './menus.ts'
import { guarded, showError, showMessage, showMessageWhile } from './messages.ts'
import { type ActionContext, moveToFolder, moveToTrash } from './moves.ts'
import { selectionForContextMenu } from './selection.ts'
import { homeSlots } from './slots.ts'

/**
 * Shared by duplicateFiles and saveLocalCopy, so that both refuse with the same text.
 */
const EXPORT_RESTRICTED_TEXT = 'The owner of this file doesn’t allow viewers to copy or export it.'

/**
 * Built anew for each action, because browser.shown follows the list that is currently displayed.
 */
const actionContext = (browser: FileBrowserModel): ActionContext => ({
  workspace: browser.workspace,
  files: browser.shown.live.data.files,
  folders: browser.shown.index,
})

/**
 * True if at least one of the files has a space in its listed record. Folders aren't examined, and
 * a file that findShownFile doesn't find counts as having none.
 */
const includesOrganisationFiles = (browser: FileBrowserModel, { files }: HomeTargets): boolean =>
  files.some((fileKey) => browser.findShownFile(fileKey)?.space)

async function moveItemsToTrash(browser: FileBrowserModel, targets: HomeTargets): Promise<void> {
  // Create this before the await: the user may select something else while the items are being
  // moved, and the code afterwards must not work from a later state.
  const select = browser.createSelectIfUnchanged()
  if (await moveToTrash(actionContext(browser), targets)) select([])
}

/** Moves the selected items to Trash. If they are already there, asks the user whether to delete them forever. */
export async function trashOrDeleteSelected(browser: FileBrowserModel): Promise<void> {
  const targets = browser.selectedItems
  // With an empty selection, neither the dialog nor the move is started.
  if (targets.files.length + targets.folders.length === 0) return
  // Nothing is deleted at this point. The dialog receives the targets, so it acts on the items
  // that were selected when the command was chosen.
  if (browser.shown.location.kind === 'trash') browser.set({ dialog: { kind: 'delete-forever', targets } })
  else await moveItemsToTrash(browser, targets)
}

/**
 * A destination of null means Drafts, as it does for drop targets.
 */
export const moveItems = (browser: FileBrowserModel, targets: HomeTargets, destination: string | null) =>
  moveToFolder(actionContext(browser), targets, destination)

/**
 * Copies one link even if several items are selected: the first file's link, or the first folder's
 * if there are no files. A refused clipboard write ends in the same error message as a failed
 * lookup.
 */
async function copyLink(browser: FileBrowserModel, { files, folders }: HomeTargets): Promise<void> {
  try {
    await navigator.clipboard.writeText(await linkToFileOrFolder(browser, files[0], folders[0]))
    showMessage({ message: t('Link copied to clipboard') })
  } catch {
    showError(t('Couldn’t copy the link'))
  }
}

async function linkToFileOrFolder(
  browser: FileBrowserModel,
  fileKey: string | undefined,
  folderId: string | undefined,
) {
  if (fileKey === undefined) return `quorixv2://folder/${folderId}`
  // a local file key is useless on other devices, so copy the file's shared link if it has one
  const info = await browser.backend.fileSettings.info(fileKey).catch(() => null)
  // If the settings can't be read, info is null and the link is built from the file key, so
  // copying still succeeds.
  return info?.link || `quorixv2://file/${fileKey}`
}

/**
 * Shows the new stars on files at once, then saves them. Folder stars live in the preferences
 * rather than in the folder records, so they appear only after the reload.
 */
async function setStarred(
  browser: FileBrowserModel,
  { files, folders }: HomeTargets,
  isStarred: boolean,
): Promise<void> {
  const { live } = browser.shown
  live.showExpectedChange((data) => ({
    ...data,
    files: data.files.map((file) => (files.includes(file.fileKey) ? { ...file, starred: isStarred } : file)),
  }))
  // The items are saved one after the other, so a failure skips the remaining ones but keeps those
  // already saved.
  await guarded(async () => {
    for (const fileKey of files) await browser.workspace.setStarred({ fileKey }, isStarred)
    for (const folderId of folders) await browser.workspace.setStarred({ folderId }, isStarred)
  })
  // Reload after a failure too, so that the expected change gives way to what was really stored.
  live.reload()
}

/**
 * Asks about all files at once. One refusal is enough for false: answers of true, true and false
 * give false. An empty list gives true, and a failed request rejects the whole check, which
 * callers must handle.
 */
async function canExportAll(browser: FileBrowserModel, files: readonly string[]): Promise<boolean> {
  const allowed = await Promise.all(files.map((fileKey) => browser.backend.exportAccess(fileKey)))
  return allowed.every(Boolean)
}

async function duplicateFiles(browser: FileBrowserModel, fileKeys: readonly string[]): Promise<void> {
  const { workspace, shown } = browser
  const select = browser.createSelectIfUnchanged()
  await guarded(async () => {
    // Check every file before copying the first one, otherwise a refusal could leave the user with
    // only some of the copies. Throwing inside guarded also skips the selection and the message
    // below.
    if (!(await canExportAll(browser, fileKeys))) throw new Error(EXPORT_RESTRICTED_TEXT)
    const copies: (FileMeta & CopyAge)[] = []
    for (const fileKey of fileKeys) {
      // the store first gets other people's recent changes to the file, which can take a while
      const copy = await showMessageWhile(t('Duplicating…'), workspace.duplicateFile(fileKey))
      // add the copy to Recents, where the user expects to see it, although it hasn't been opened yet
      if (shown.location.kind === 'recents') await workspace.recordViewed(copy.fileKey)
      copies.push(copy)
    }
    // This uses the list captured at the start, so it still reloads Recents if the user has gone
    // to another location meanwhile.
    if (shown.location.kind === 'recents') shown.live.reload()
    select(copies.map(({ fileKey }) => fileItemId(fileKey)))
    const message = outdatedCopiesMessage(copies)
    if (message) showMessage({ message })
  })
}

/**
 * Marks the file for conversion and then opens it. The order matters, because the editor looks for
 * the mark only when it starts.
 */
async function openForSocialConversion(browser: FileBrowserModel, fileKey: string): Promise<void> {
  const { convertOnOpen } = browser.backend
  await guarded(async () => {
    // The file may not be in the current list, so its name is then read from the store.
    const name = browser.findShownFile(fileKey)?.name ?? (await browser.workspace.getFile(fileKey)).name
    await convertOnOpen(fileKey, true)
    const opened = await openFileTab(fileKey, { title: name }, { workspace: browser.workspace })
    // A newly opened tab still has to read the mark, so the mark is removed only if the tab
    // existed before.
    if (!opened?.existing) return
    // The file was already open. Its editor reads the mark only at the start, so remove the mark and tell the user
    // where to find the command.
    await convertOnOpen(fileKey, false)
    const message = t('“{name}” is open: choose File › Convert to Social file… in its tab', { name })
    showMessage({ message })
  })
}

function startRenaming(
  browser: FileBrowserModel,
  { files, folders }: HomeTargets,
  sidebarFolder?: FolderRecord,
): void {
  // Only one name can be edited at a time, so one file plus one folder, for example, starts
  // nothing.
  if (files.length + folders.length !== 1) return
  const id = files[0] ? fileItemId(files[0]) : folderItemId(folders[0] ?? '')
  // the sidebar's menus can rename items that the current list doesn't contain, so go to the item's folder first
  if (!browser.shown.ids.includes(id)) {
    // A folder from the sidebar is found in its parent folder, a file in the folder that contains
    // it. Without such a folder the item is at the top level: a sidebar folder with parentId null
    // leads to the folders list, a file to Drafts.
    const inside = sidebarFolder ? sidebarFolder.parentId : browser.findShownFile(files[0] ?? '')?.folderId
    const top: HomeLocation = { kind: sidebarFolder ? 'folders' : 'drafts' }
    browser.goToLocation(inside ? { kind: 'folder', folderId: inside } : top)
  }
  // Selecting comes after the change of location, so that the selection applies to the list that
  // contains the item.
  browser.select([id], null)
  browser.set({ renaming: id })
  browser.focusItem(id)
}

async function openFileSettings(browser: FileBrowserModel, fileKey: string): Promise<void> {
  const read = () => browser.workspace.getFile(fileKey).catch(() => null)
  const file = browser.findShownFile(fileKey) ?? ((await read()) as ListedFile | null)
  // A file that is neither listed nor readable from the store opens no dialog.
  if (file) browser.set({ dialog: { kind: 'file-settings', file } })
}

/**
 * Runs a command on files and folders. `sidebarFolder` is set if the command was chosen in the sidebar's menu of that
 * folder.
 */
export async function runCommand(
  browser: FileBrowserModel,
  commandId: string,
  targets: HomeTargets,
  sidebarFolder?: FolderRecord,
): Promise<void> {
  const { workspace } = browser
  const { files, folders } = targets
  const select = browser.createSelectIfUnchanged()
  // Commands for a single item use the first file or folder and do nothing if there is none.
  const [fileKey] = files
  const [folderId] = folders
  // These ids carry their value, so they can't be cases of the switch. The prefix has 6
  // characters: 'color:red' sets the color 'red'. Only the first folder is changed.
  if (commandId.startsWith('color:')) {
    if (folderId) await guarded(() => workspace.updateFolder(folderId, { color: commandId.slice(6) }))
    return
  }
  switch (commandId) {
    case 'open':
      return browser.openFilesOrFolder(targets)
    case 'open-new-tab':
      return browser.openFiles(files, true)
    case 'copy-link':
      return copyLink(browser, targets)
    case 'star':
    case 'unstar':
      return setStarred(browser, targets, commandId === 'star')
    case 'duplicate':
      return duplicateFiles(browser, files)
    case 'convert-to-social':
      return fileKey ? openForSocialConversion(browser, fileKey) : undefined
    case 'rename':
      return startRenaming(browser, targets, sidebarFolder)
    case 'move':
      return browser.set({ dialog: { kind: 'move', targets } })
    case 'remove-from-recents':
      await guarded(() => workspace.removeFromRecents(files))
      // Reloads even if removing failed, so the list shows what is stored.
      return browser.shown.live.reload()
    case 'trash':
      // Never delete items forever here. If the list shows Trash, this command was chosen in the sidebar, whose items
      // aren't in Trash.
      return moveItemsToTrash(browser, targets)
    case 'restore':
      // The selection is cleared only after a successful restore, so after an error the user can
      // try again with the same items.
      if (await guarded(() => workspace.restore(targets))) select([])
      return
    case 'delete-forever':
      return browser.set({ dialog: { kind: 'delete-forever', targets } })
    case 'new-folder': {
      // A single folder without any files becomes the parent of the new one. Any other choice,
      // such as two folders or a folder and a file, uses the browser's default parent.
      const parentId = folders.length === 1 && files.length === 0 ? folderId! : browser.newFolderParent
      return browser.set({ dialog: { kind: 'new-folder', parentId } })
    }
    case 'new-file':
      return browser.createAndOpenFile()
    case 'new-social-file':
      return browser.createAndOpenFile('buzz')
    case 'import':
      return chooseAndImportFiles(browser.backend.importFigBytes, browser.newFolderParent)
    case 'empty-trash':
      return browser.set({ dialog: { kind: 'empty-trash' } })
    case 'file-settings':
      return fileKey ? openFileSettings(browser, fileKey) : undefined
  }
}

export async function createFolder(
  browser: FileBrowserModel,
  name: string,
  parentId: string | null,
): Promise<void> {
  // The dialog closes before the store answers, so a failure is reported without it.
  browser.set({ dialog: null })
  const folder = await guarded(() => browser.workspace.createFolder({ name, parentId }))
  if (!folder) return
  // Expand the parent, so that the new folder is visible in the tree. The set is copied rather
  // than changed in place, and a top-level folder has no parent to expand.
  if (parentId) browser.set({ expanded: new Set([...browser.state.expanded, parentId]) })
  const id = folderItemId(folder.id)
  browser.select([id])
  browser.focusItem(id)
}

/**
 * Ends the editing of a name and saves it. A null or blank name leaves the item as it was, but
 * still ends the editing and returns the focus.
 */
export async function finishRenaming(
  browser: FileBrowserModel,
  item: HomeItem,
  name: string | null,
): Promise<void> {
  browser.set({ renaming: null })
  // return the focus to the item, unless the click that ended the editing has focused another field
  requestAnimationFrame(() => document.activeElement === document.body && browser.focusItem(item.id))
  if (name === null || !name.trim()) return
  // Keep this reference across the await: the reload after a failure must reach the same list that
  // was given the expected name.
  const { live } = browser.shown
  // show the new name immediately, otherwise the old one would reappear until the store has saved the change
  if (item.kind === 'file') {
    const { fileKey } = item.file
    live.showExpectedChange((data) => ({
      ...data,
      files: data.files.map((file) => (file.fileKey === fileKey ? { ...file, name: name.trim() } : file)),
    }))
    // On failure, reload to replace the expected name with the stored one.
    if (!(await guarded(() => browser.workspace.renameFile(fileKey, name)))) live.reload()
  } else {
    const { id } = item.folder
    live.showExpectedChange((data) => ({
      ...data,
      folders: data.folders.map((folder) => (folder.id === id ? { ...folder, name: name.trim() } : folder)),
    }))
    if (!(await guarded(() => browser.workspace.updateFolder(id, { name })))) live.reload()
  }
}

// context menus

interface MenuPosition {
  /**
   * Called so that the browser's own context menu doesn't open as well.
   */
  preventDefault(): void
  clientX: number
  clientY: number
}

/**
 * Opens the menu at once, with export commands restricted if the permission is in doubt, and
 * replaces its entries once the check allows exporting. The targets are fixed here, so the chosen
 * command applies to them even if the selection changes.
 */
function openItemMenu(
  browser: FileBrowserModel,
  event: MenuPosition,
  targets: HomeTargets,
  location: HomeLocation,
  sidebarFolder?: FolderRecord,
) {
  event.preventDefault()
  const { files, folders } = targets
  const { index, live } = browser.shown
  // Until the preferences are available, no folder counts as starred.
  const starredFolders = live.data.prefs?.starred.folders ?? []
  const records = files.map((fileKey) => browser.findShownFile(fileKey))
  // Files of other people may forbid copying. Their menu therefore offers it only after the permission was checked.
  const foreign = includesOrganisationFiles(browser, targets)
  const viewOnly = records.some((file) => file?.viewOnly)
  const isUnknown = foreign || viewOnly
  const entries = (exportRestricted: boolean) =>
    itemMenu({
      location,
      files: files.length,
      folders: folders.length,
      allStarred:
        records.every((file) => file?.starred) && folders.every((id) => starredFolders.includes(id)),
      color: files.length === 0 && folders.length === 1 ? index.get(folders[0])?.color : undefined,
      fileSettings: homeSlots.FileSettings !== undefined,
      convertToSocial: homeSlots.convertToSocial === true && records[0]?.editorType !== 'buzz',
      canMove: !foreign,
      exportRestricted,
      viewOnly,
    })
  // Keep this object: its identity tells later whether the same menu is still open.
  const menu = {
    at: { x: event.clientX, y: event.clientY },
    entries: entries(isUnknown),
    onSelect: (id: string) => void runCommand(browser, id, targets, sidebarFolder),
  }
  browser.set({ menu })
  if (!isUnknown) return
  void canExportAll(browser, files).then(
    (allowed) => {
      // The user may have closed the menu or opened another one during the check. Without the
      // comparison, the late answer would bring the old menu back.
      if (allowed && browser.state.menu === menu) browser.set({ menu: { ...menu, entries: entries(false) } })
    },
    () => {},
  )
}

/** Opens the context menu of an item in the list. If the item is selected, the menu applies to the whole selection. */
export function openListItemMenu(browser: FileBrowserModel, event: MenuPosition, item: HomeItem): void {
  const selection = selectionForContextMenu(browser.state.selection, browser.shown.ids, item.id)
  // Set the selection first, so that the highlighted items are those the menu applies to.
  browser.set({ selection })
  openItemMenu(browser, event, targetsOfItemIds(selection.ids), browser.shown.location)
}

export function openSidebarFileMenu(browser: FileBrowserModel, event: MouseEvent, file: ListedFile): void {
  // Passes the starred location instead of the current one, because the list beside the sidebar
  // may show something else, such as Trash.
  openItemMenu(browser, event, { files: [file.fileKey], folders: [] }, { kind: 'starred' })
}

export function openSidebarFolderMenu(
  browser: FileBrowserModel,
  event: MouseEvent,
  folder: FolderRecord,
): void {
  // Passing the folder itself lets renaming find its parent when the current list doesn't contain
  // it.
  openItemMenu(browser, event, { files: [], folders: [folder.id] }, { kind: 'folders' }, folder)
}

/** Opens the context menu of the empty space between the items. */
export function openEmptySpaceMenu(browser: FileBrowserModel, event: MenuPosition): void {
  const { location, items } = browser.shown
  const entries = emptySpaceMenu(location, items.length === 0)
  // Return before preventDefault, so that the event keeps its default behavior when there is
  // nothing to offer.
  if (entries.length === 0) return
  event.preventDefault()
  // Without targets, a new folder goes to the browser's default parent.
  const onSelect = (id: string) => void runCommand(browser, id, { files: [], folders: [] })
  browser.set({ menu: { at: { x: event.clientX, y: event.clientY }, entries, onSelect } })
}

// commands of the application's menu bar

async function saveLocalCopy(browser: FileBrowserModel, fileKey: string): Promise<void> {
  const desktop = bridgeFor.home()
  try {
    // The check is inside the try, so a failed request shows an error and nothing is saved.
    if (!(await canExportAll(browser, [fileKey]))) return showError(t(EXPORT_RESTRICTED_TEXT))
    // Without the desktop bridge, the file is downloaded through the browser instead.
    if (!desktop) return await downloadFig(fileKey)
  } catch (error) {
    return showError(error)
  }
  // ignore errors here, because the desktop application has already shown them in a dialog
  const answer = await desktop.files.saveLocalCopy({ fileKey }).catch(() => null)
  // Only an answer with a path confirms a saved copy, so a failure, which gives null, shows no
  // message.
  if (answer && 'path' in answer) showMessage({ message: savedCopyMessage(answer) })
}

/** Returns for each command of the menu bar whether it can be used with the current selection. */
export function enabledMenuCommands(browser: FileBrowserModel): Record<string, boolean> {
  const { ids } = browser.state.selection
  const live = browser.shown.location.kind !== 'trash'
  const targets = targetsOfItemIds(ids)
  const { files, folders } = targets
  // Moving and trashing share this condition: one organisation file in the selection disables both
  // for all the selected items.
  const mayMove = live && ids.length > 0 && !includesOrganisationFiles(browser, targets)
  // For example, one ordinary file and one folder selected outside Trash enable 'file.move' but
  // neither 'file.duplicate' nor 'file.rename'. In Trash, 'edit.delete' stays enabled for any
  // selection, because there it leads to the question about deleting forever.
  return {
    'file.save-local-copy': live && files.length === 1 && folders.length === 0,
    'file.duplicate': live && files.length > 0 && folders.length === 0,
    'file.rename':
      live && ids.length === 1 && !files.some((fileKey) => browser.findShownFile(fileKey)?.viewOnly),
    'file.move': mayMove,
    'file.delete': mayMove,
    'edit.delete': live ? mayMove : ids.length > 0,
    'edit.select-all': true,
    'prefs.settings': homeSlots.openSettings !== undefined,
  }
}

/**
 * Checks the number of selected items again for most commands, so an id that arrives with an
 * unsuitable selection does nothing. It doesn't repeat the checks for Trash or organisation files,
 * which are made in enabledMenuCommands.
 */
export async function runMenuCommand(browser: FileBrowserModel, id: string): Promise<void> {
  const { selectedItems } = browser
  const count = selectedItems.files.length + selectedItems.folders.length
  switch (id) {
    case 'edit.select-all':
      return browser.select(browser.shown.ids)
    case 'prefs.settings':
      return homeSlots.openSettings?.('account')
    case 'edit.delete':
    case 'file.delete':
      return trashOrDeleteSelected(browser)
    case 'file.new':
      return browser.createAndOpenFile()
    case 'file.import':
      return runCommand(browser, 'import', selectedItems)
    case 'file.open-link':
      return browser.set({ dialog: { kind: 'open-link' } })
    case 'file.duplicate':
      return selectedItems.folders.length === 0 ? runCommand(browser, 'duplicate', selectedItems) : undefined
    case 'file.rename':
      return count === 1 ? runCommand(browser, 'rename', selectedItems) : undefined
    case 'file.move':
      return count > 0 ? runCommand(browser, 'move', selectedItems) : undefined
    case 'file.save-local-copy':
      return selectedItems.files.length === 1 && count === 1
        ? saveLocalCopy(browser, selectedItems.files[0]!)
        : undefined
  }
}
