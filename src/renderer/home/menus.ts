/** Context menus of files and folders, and of the empty space between them. */
import { t } from '../../shared/i18n/index.ts'
import {
  FOLDER_COLOR_IDS,
  FOLDER_COLOR_LABEL,
  FOLDER_COLOR_VARS,
  formatShortcut,
  type MenuEntry,
  type MenuItem,
} from '../design/index.ts'
import type { HomeLocation } from './locations.ts'

export interface ItemMenuContext {
  location: HomeLocation
  /** Number of files that the menu applies to. */
  files: number
  /** Number of folders that the menu applies to. */
  folders: number
  allStarred: boolean
  /** Colour of the folder, if the menu applies to a single folder. */
  color?: string
  /**
   * False if an organisation's files are among the items. They are moved and deleted on the organisation's own pages.
   */
  canMove?: boolean
  fileSettings?: boolean
  convertToSocial?: boolean
  exportRestricted?: boolean
  /** Whether one of the files was shared with the user for viewing only. */
  viewOnly?: boolean
}

const menuItem = (id: string, label: string, options: Partial<MenuItem> = {}): MenuItem => ({
  id,
  label: t(label),
  ...options,
})

const colorItems = (color: string | undefined): MenuItem[] =>
  FOLDER_COLOR_IDS.map((id) =>
    menuItem(`color:${id}`, FOLDER_COLOR_LABEL[id], { swatch: FOLDER_COLOR_VARS[id], checked: id === color }),
  )

export function itemMenu(context: ItemMenuContext): MenuEntry[] {
  const { location, files, folders } = context
  if (location.kind === 'trash')
    return [menuItem('restore', 'Restore'), '-', menuItem('delete-forever', 'Delete forever')]

  const disabled = files + folders !== 1
  const star = context.allStarred
    ? menuItem('unstar', 'Remove from starred')
    : menuItem('star', 'Add to starred')
  const trash = menuItem('trash', 'Move to trash', { shortcut: formatShortcut(['backspace']) })
  if (files === 0)
    return [
      menuItem('open', 'Open', { disabled }),
      '-',
      menuItem('new-folder', 'New folder', { disabled }),
      star,
      '-',
      menuItem('rename', 'Rename', { disabled }),
      menuItem('color:none', 'Change color', { disabled, items: colorItems(context.color) }),
      menuItem('move', 'Move to folder…'),
      '-',
      trash,
    ]

  const mixed = folders > 0
  const one = !disabled
  const entries: (MenuEntry | false | undefined)[] = [
    menuItem('open', 'Open', { disabled: mixed }),
    menuItem('open-new-tab', 'Open in new tab', { disabled: mixed }),
    '-',
    menuItem('copy-link', 'Copy link', { disabled }),
    '-',
    star,
    '-',
    menuItem('duplicate', 'Duplicate', { disabled: mixed || context.exportRestricted === true }),
    one &&
      context.convertToSocial &&
      !context.viewOnly &&
      menuItem('convert-to-social', 'Convert to Social file…'),
    menuItem('rename', 'Rename', { disabled: disabled || context.viewOnly }),
    context.canMove !== false && menuItem('move', 'Move to folder…'),
    location.kind === 'recents' && !mixed && menuItem('remove-from-recents', 'Remove from recents'),
    ...(one && context.fileSettings ? (['-', menuItem('file-settings', 'File settings…')] as const) : []),
    ...(context.canMove !== false ? (['-', trash] as const) : []),
  ]
  return entries.filter((entry): entry is MenuEntry => Boolean(entry))
}

/** Returns the context menu of the empty space in a location's list. */
export function emptySpaceMenu(location: HomeLocation, isTrashEmpty: boolean): MenuEntry[] {
  const newFile = menuItem('new-file', 'New design file')
  const newSocial = menuItem('new-social-file', 'New Social file')
  const newFolder = menuItem('new-folder', 'New folder')
  const imported = menuItem('import', 'Import…')
  switch (location.kind) {
    case 'trash':
      return [menuItem('empty-trash', 'Empty trash…', { disabled: isTrashEmpty })]
    case 'folders':
      return [newFolder]
    case 'folder':
      return [newFile, newSocial, newFolder, '-', imported]
    case 'drafts':
    case 'recents':
      return [newFile, newSocial, '-', imported]
    default:
      return []
  }
}
