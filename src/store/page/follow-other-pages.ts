import type {
  FileMeta,
  FolderRecord,
  LibraryRecord,
  WorkspacePrefs,
  WorkspaceRecord,
} from '../../shared/store/index.ts'
import { fileKeyInStorageKey, KEYS, readRecord } from './records.ts'
import type { StoreInPage } from './store.ts'

/** Updates this page's store after another page of the browser has changed a value in their common storage. */
export function applyOtherPageWrite(store: StoreInPage, key: string, value: string | null): void {
  if (store.files.handleOtherPageWrite(key, value)) return
  const { ws } = store
  if (key === KEYS.workspace) {
    const workspace = readRecord<WorkspaceRecord>(value)
    if (!workspace) return
    ws.workspace = workspace
    ws.events.emit({ type: 'workspace.updated', workspace: structuredClone(workspace) })
  } else if (key === KEYS.prefs) {
    ws.prefs = { ...ws.prefs, ...readRecord<WorkspacePrefs>(value) }
  } else if (key.startsWith(KEYS.folder(''))) {
    const folder = readRecord<FolderRecord>(value)
    const id = key.slice(KEYS.folder('').length)
    if (folder) void ws.tree.adoptFolderRecord(folder, { persist: false })
    else if (ws.folders.delete(id)) ws.events.emit({ type: 'folder.deleted', folderId: id })
  } else if (key.startsWith(KEYS.library(''))) {
    const record = readRecord<LibraryRecord>(value)
    if (!record?.libraryFileKey) return
    const { libraryFileKey, status, latestVersion: version } = record
    store.libraries.records.set(libraryFileKey, record)
    store.libraries.events.emit(
      status === 'published'
        ? { type: status, libraryFileKey, version }
        : { type: 'status', libraryFileKey, status },
    )
  } else {
    const fileKey = fileKeyInStorageKey(key, 'meta')
    if (fileKey) applyFileRecord(store, fileKey, readRecord<FileMeta>(value))
  }
}

function applyFileRecord(store: StoreInPage, fileKey: string, meta: FileMeta | null) {
  const { files, events } = store.ws
  const before = files.get(fileKey)
  if (!meta) {
    if (files.delete(fileKey)) events.emit({ type: 'file.deleted', fileKey })
    return
  }
  const merged = before ? mergeFileRecords(before, meta) : meta
  void store.ws.adoptFileRecord(merged, { persist: merged !== meta })
  if (merged.thumbnail?.version !== before?.thumbnail?.version) store.thumbnails.emit(fileKey)
}

/**
 * Merges two records of a file. Pages always write whole records and may do so at the same time, so the latest change
 * of each field is kept.
 */
function mergeFileRecords(ownRecord: FileMeta, otherRecord: FileMeta): FileMeta {
  const later = Object.keys(ownRecord._clk).filter(
    (field) => ownRecord._clk[field]! > (otherRecord._clk[field] ?? ''),
  )
  if (later.length === 0) return otherRecord
  const own = <T extends object>(record: T) =>
    Object.fromEntries(later.map((field) => [field, record[field as keyof T]]))
  return { ...otherRecord, ...own(ownRecord), _clk: { ...otherRecord._clk, ...own(ownRecord._clk) } }
}
