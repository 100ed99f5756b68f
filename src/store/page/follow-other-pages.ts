/*
 * Brings the records this page holds in memory into line with a value that another page has
 * written or removed in storage. The storage key picks the route: the store's files may claim the
 * change first, then workspace, preferences, folders and libraries are tried, and any other key is
 * checked for being a file's meta record. Folder records are adopted without being saved again,
 * but a file record is saved when merging keeps fields of this page.
 */
import type {
  FileMeta,
  FolderRecord,
  LibraryRecord,
  WorkspacePrefs,
  WorkspaceRecord,
} from '../../shared/store/index.ts'
import { KEYS, parseFileKey, parseRecord } from './records.ts'
import type { StoreInPage } from './store.ts'

/** Updates this page's store after another page of the browser has changed a value in their common storage. */
export function applyOtherPageWrite(store: StoreInPage, storageKey: string, value: string | null): void {
  if (store.files.handleOtherPageWrite(storageKey, value)) return
  const { ws } = store
  if (storageKey === KEYS.workspace) {
    const workspace = parseRecord<WorkspaceRecord>(value)
    if (!workspace) return
    ws.workspace = workspace
    ws.events.emit({ type: 'workspace.updated', workspace: structuredClone(workspace) })
  } else if (storageKey === KEYS.prefs) {
    // Spreading null adds nothing, so the preferences stay as they are if there is no record.
    ws.prefs = { ...ws.prefs, ...parseRecord<WorkspacePrefs>(value) }
  } else if (storageKey.startsWith(KEYS.folder(''))) {
    const folder = parseRecord<FolderRecord>(value)
    const id = storageKey.slice(KEYS.folder('').length)
    if (folder) void ws.tree.adoptFolderRecord(folder, { persist: false })
    else if (ws.folders.delete(id)) ws.events.emit({ type: 'folder.deleted', folderId: id })
  } else if (storageKey.startsWith(KEYS.library(''))) {
    const record = parseRecord<LibraryRecord>(value)
    if (!record?.libraryFileKey) return
    const { libraryFileKey, status, latestVersion: version } = record
    store.libraries.records.set(libraryFileKey, record)
    store.libraries.events.emit(
      status === 'published'
        ? { type: status, libraryFileKey, version }
        : { type: 'status', libraryFileKey, status },
    )
  } else {
    const fileKey = parseFileKey(storageKey, 'meta')
    if (fileKey) mergeOrDeleteFileRecord(store, fileKey, parseRecord<FileMeta>(value))
  }
}

function mergeOrDeleteFileRecord(store: StoreInPage, fileKey: string, meta: FileMeta | null) {
  const { files, events } = store.ws
  const before = files.get(fileKey)
  if (!meta) {
    if (files.delete(fileKey)) events.emit({ type: 'file.deleted', fileKey })
    return
  }
  const merged = before ? mergeFileRecords(before, meta) : meta
  // A merged record differs from the stored one, so it must be saved for other pages to get this
  // page's fields.
  void store.ws.adoptFileRecord(merged, { persist: merged !== meta })
  if (merged.thumbnail?.version !== before?.thumbnail?.version) store.thumbnails.emit(fileKey)
}

/**
 * Merges two records of a file. Pages always write whole records and may do so at the same time, so the latest change
 * of each field is kept.
 */
function mergeFileRecords(ownRecord: FileMeta, otherRecord: FileMeta): FileMeta {
  // Clocks are compared as text, and a tie goes to the other record. With own clocks name "5",
  // folder "2" and other clocks name "3", folder "4", only name is kept from this page.
  const later = Object.keys(ownRecord._clk).filter(
    (field) => ownRecord._clk[field]! > (otherRecord._clk[field] ?? ''),
  )
  // Must return the same object, because the caller compares identity to decide whether to save.
  if (later.length === 0) return otherRecord
  const own = <T extends object>(record: T) =>
    Object.fromEntries(later.map((field) => [field, record[field as keyof T]]))
  return { ...otherRecord, ...own(ownRecord), _clk: { ...otherRecord._clk, ...own(ownRecord._clk) } }
}
