import {
  type FileMeta,
  type FileQuery,
  type FolderContents,
  type FolderRecord,
  type ListedFile,
  normalizeForSearch,
} from '../../shared/store/index.ts'
import type { WorkspaceModel } from './model.ts'

/** Returns copies of the files that a section of the home page shows, such as Recents or Trash. */
export function listFiles(model: WorkspaceModel, query: FileQuery): ListedFile[] {
  return selectFiles(model, query).map((file) => toListedFile(model, file))
}

/**
 * Returns copies of all folders. Folders that another account on this device created are left out, unless this user has
 * files in them.
 */
export function listVisibleFolders(model: WorkspaceModel): FolderRecord[] {
  const { tree } = model
  const shown = new Set<FolderRecord>()
  const show = (id: string | null) => {
    for (const folder of tree.path(id)) shown.add(folder)
  }
  for (const { id, madeBy = null } of model.folders.values()) if (model.isAccessibleOwner(madeBy)) show(id)
  for (const file of model.files.values()) if (model.isListed(file)) show(model.folderOf(file))
  return structuredClone([...model.folders.values()].filter((folder) => shown.has(folder)))
}

/**
 * Returns the number of files and the newest four of them for every folder. A page with many folders would otherwise
 * need a request for each.
 */
export function summariseFolders(model: WorkspaceModel): Record<string, FolderContents> {
  const inside = new Map<string, FileMeta[]>()
  for (const file of visibleLocalFiles(model)) {
    if (file.folderId === null || file.branch || model.isInTrash(file)) continue
    const files = inside.get(file.folderId)
    if (files) files.push(file)
    else inside.set(file.folderId, [file])
  }
  return Object.fromEntries(
    [...inside].map(([id, files]) => [
      id,
      {
        count: files.length,
        newest: sortNewestFirst(files)
          .slice(0, 4)
          .map(({ fileKey, thumbnail }) => ({ fileKey, thumbnail })),
      },
    ]),
  )
}

function toListedFile(model: WorkspaceModel, file: FileMeta): ListedFile {
  const lastViewedAt = model.prefs.viewedAt[file.fileKey]
  const starred = model.prefs.starred.files.includes(file.fileKey)
  return {
    ...model.publicRecordOf(file),
    ...(lastViewedAt !== undefined && { lastViewedAt }),
    starred,
    ...(model.isViewOnly(file.fileKey) && { viewOnly: true }),
  }
}

function selectFiles(model: WorkspaceModel, query: FileQuery): FileMeta[] {
  const visible = () => visibleLocalFiles(model).filter((file) => !file.branch && !model.isInTrash(file))
  const known = (keys: string[]) =>
    keys
      .map((key) => model.files.get(key))
      .filter((file) => file && !model.isInTrash(file) && model.isListed(file)) as FileMeta[]
  switch (query.in) {
    case 'recents':
      return known(model.prefs.recents.map((entry) => entry.fileKey))
    case 'starred':
      return known(model.prefs.starred.files)
    case 'drafts':
      // signed-in users see all of their files here, since their drafts aren't sorted into folders
      return sortNewestFirst(visible().filter((file) => model.account !== null || file.folderId === null))
    case 'folder': {
      const folder = model.getFolder(query.folderId)
      if (model.isFolderTrashed(folder.id)) return []
      return sortNewestFirst(visible().filter((file) => file.folderId === folder.id))
    }
    case 'trash':
      return visibleLocalFiles(model)
        .filter((file) => file.trashedAt !== null)
        .sort((a, b) => b.trashedAt! - a.trashedAt!)
    case 'search': {
      const text = normalizeForSearch(String(query.text ?? '').trim())
      return text
        ? sortNewestFirst(visible().filter((file) => normalizeForSearch(file.name).includes(text)))
        : []
    }
    default:
      return []
  }
}

const visibleLocalFiles = (model: WorkspaceModel) =>
  [...model.files.values()].filter((file) => !file.space && model.isListed(file))

const sortNewestFirst = (files: FileMeta[]) => files.sort((a, b) => b.updatedAt - a.updatedAt)
