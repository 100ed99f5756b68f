import {
  type FileMeta,
  type FileQuery,
  type FolderContents,
  type FolderRecord,
  type ListedFile,
  searchKey,
} from '../../shared/store/index.ts'
import type { WorkspaceModel } from './model.ts'

/** The files of a place of the home screen, as copies. */
export function listFiles(model: WorkspaceModel, query: FileQuery): ListedFile[] {
  return select(model, query).map((file) => listed(model, file))
}

/**
 * The folders, as copies. Those that somebody else made who signs in on this computer, and in which only their things
 * lie, are left out.
 */
export function listFolders(model: WorkspaceModel): FolderRecord[] {
  const { tree } = model
  const shown = new Set<FolderRecord>()
  const show = (id: string | null) => {
    for (const folder of tree.path(id)) shown.add(folder)
  }
  for (const { id, madeBy = null } of model.folders.values()) if (model.isHere(madeBy)) show(id)
  for (const file of model.files.values()) if (model.isListed(file)) show(model.folderOf(file))
  return structuredClone([...model.folders.values()].filter((folder) => shown.has(folder)))
}

/** The files of every folder at once: a screen of folders would otherwise ask for each. */
export function folderContents(model: WorkspaceModel): Record<string, FolderContents> {
  const inside = new Map<string, FileMeta[]>()
  for (const file of all(model)) {
    if (file.folderId === null || file.branch || model.isHidden(file)) continue
    const files = inside.get(file.folderId)
    if (files) files.push(file)
    else inside.set(file.folderId, [file])
  }
  return Object.fromEntries(
    [...inside].map(([id, files]) => [
      id,
      {
        count: files.length,
        newest: newest(files)
          .slice(0, 4)
          .map(({ fileKey, thumbnail }) => ({ fileKey, thumbnail })),
      },
    ]),
  )
}

function listed(model: WorkspaceModel, file: FileMeta): ListedFile {
  const lastViewedAt = model.prefs.viewedAt[file.fileKey]
  const starred = model.prefs.starred.files.includes(file.fileKey)
  return {
    ...model.recordOf(file),
    ...(lastViewedAt !== undefined && { lastViewedAt }),
    starred,
    ...(model.isViewOnly(file.fileKey) && { viewOnly: true }),
  }
}

function select(model: WorkspaceModel, query: FileQuery): FileMeta[] {
  const visible = () => all(model).filter((file) => !file.branch && !model.isHidden(file))
  const known = (keys: string[]) =>
    keys
      .map((key) => model.files.get(key))
      .filter((file) => file && !model.isHidden(file) && model.isListed(file)) as FileMeta[]
  switch (query.in) {
    case 'recents':
      return known(model.prefs.recents.map((entry) => entry.fileKey))
    case 'starred':
      return known(model.prefs.starred.files)
    case 'drafts':
      // a signed-in account's files have no folders of their own
      return newest(visible().filter((file) => model.account !== null || file.folderId === null))
    case 'folder': {
      const folder = model.getFolder(query.folderId)
      if (model.isFolderTrashed(folder.id)) return []
      return newest(visible().filter((file) => file.folderId === folder.id))
    }
    case 'trash':
      return all(model)
        .filter((file) => file.trashedAt !== null)
        .sort((a, b) => b.trashedAt! - a.trashedAt!)
    case 'search': {
      const text = searchKey(String(query.text ?? '').trim())
      return text ? newest(visible().filter((file) => searchKey(file.name).includes(text))) : []
    }
    default:
      return []
  }
}

const all = (model: WorkspaceModel) =>
  [...model.files.values()].filter((file) => !file.space && model.isListed(file))

const newest = (files: FileMeta[]) => files.sort((a, b) => b.updatedAt - a.updatedAt)
