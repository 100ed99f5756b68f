/** Sorts and filters the files on an organisation's page, and builds the menus of its files and folders. */
import type { OrgFile } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { BrowseSortKey, OrgProject } from '../../../shared/store/index.ts'
import { formatShortcut, type MenuEntry, type MenuItem } from '../../design/index.ts'
import { compareByName } from '../folders.ts'

export type OrgItem =
  | { kind: 'folder'; id: string; folder: OrgProject; place?: string }
  | { kind: 'file'; id: string; file: OrgFile; place?: string }

export const folderItem = (folder: OrgProject, placeName?: string): OrgItem => ({
  kind: 'folder',
  id: `folder:${folder.id}`,
  folder,
  place: placeName,
})
export const fileItem = (file: OrgFile, placeName?: string): OrgItem => ({
  kind: 'file',
  id: `file:${file.key}`,
  file,
  place: placeName,
})

export interface Arrangement {
  sort: BrowseSortKey
  type: 'all' | 'design' | 'buzz'
  /** Shows only the files of the user with this id. Null shows the files of all users. */
  ownerId: string | null
  /** When files were last viewed on this device, by the key of their local copy. */
  viewedAt: Record<string, number>
}

export function sortAndFilterFiles(
  files: readonly OrgFile[],
  { sort, type, ownerId, viewedAt }: Arrangement,
): OrgFile[] {
  const viewed = ({ createdAt, fileKey }: OrgFile) => Math.max(createdAt, viewedAt[fileKey ?? ''] ?? 0)
  const compare: Record<BrowseSortKey, (a: OrgFile, b: OrgFile) => number> = {
    alphabetical: compareByName,
    'date-created': (a, b) => b.createdAt - a.createdAt,
    'last-modified': (a, b) => b.updatedAt - a.updatedAt,
    'last-viewed': (a, b) => viewed(b) - viewed(a),
  }
  return files
    .filter(
      (file) =>
        (ownerId === null || file.ownerId === ownerId) && (type === 'all' || file.editorType === type),
    )
    .sort(compare[sort])
}

export const canEditFile = ({ access }: OrgFile): boolean => access.canManage || access.canEdit
export const canEditFolder = ({ me }: Pick<OrgProject, 'me'>, isAdmin: boolean): boolean =>
  isAdmin || me !== 'viewer'

/** Whether the user may rename a file or folder. Nothing in Trash can be renamed. */
export const canRename = (item: OrgItem, isAdmin: boolean): boolean =>
  item.kind === 'file'
    ? item.file.trashedAt === null && canEditFile(item.file)
    : item.folder.trashedAt === null && canEditFolder(item.folder, isAdmin)

const menuItem = (id: string, label: string, options: Partial<MenuItem> = {}): MenuItem => ({
  id,
  label: t(label),
  ...options,
})

interface FileMenuContext {
  hasLink: boolean
  /** Whether the file is published as a library and the user may see its analytics. */
  isLibrary: boolean
}

export function fileMenu(file: OrgFile, { hasLink, isLibrary }: FileMenuContext): MenuEntry[] {
  const { access, trashedAt } = file
  const disabled = !canEditFile(file)
  if (trashedAt !== null)
    return [
      menuItem('restore', 'Restore', { disabled }),
      '-',
      menuItem('delete-forever', 'Delete forever', { disabled: !access.canManage }),
    ]
  return [
    menuItem('open', 'Open'),
    menuItem('open-new-tab', 'Open in new tab'),
    '-',
    ...(hasLink ? [menuItem('copy-link', 'Copy link'), '-' as const] : []),
    ...(isLibrary ? [menuItem('library-analytics', 'Library analytics'), '-' as const] : []),
    menuItem('duplicate', 'Duplicate', { disabled: !access.canExport || access.prototypeOnly }),
    menuItem('rename', 'Rename', { disabled }),
    menuItem('move', 'Move to…', { disabled }),
    '-',
    menuItem('file-settings', 'File settings…'),
    '-',
    menuItem('trash', 'Move to trash', { disabled, shortcut: formatShortcut(['backspace']) }),
  ]
}

export function folderMenu(folder: OrgProject, isAdmin: boolean): MenuEntry[] {
  if (folder.trashedAt !== null)
    return [menuItem('restore', 'Restore'), '-', menuItem('delete-forever', 'Delete forever')]
  const disabled = !canEditFolder(folder, isAdmin)
  return [
    menuItem('open', 'Open'),
    '-',
    menuItem('new-folder', 'New folder', { disabled }),
    menuItem('rename', 'Rename', { disabled }),
    menuItem('move', 'Move to…', { disabled }),
    '-',
    menuItem('trash', 'Move to trash', { disabled, shortcut: formatShortcut(['backspace']) }),
  ]
}
