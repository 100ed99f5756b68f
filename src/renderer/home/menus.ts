/** Context menus of files and folders, and of the empty space between them. */
import { t } from '../../shared/i18n/index.ts'
import {
  FOLDER_COLOR_IDS,
  FOLDER_COLOR_LABEL,
  FOLDER_COLOR_VARS,
  keys,
  type MenuEntry,
  type MenuItem,
} from '../design/index.ts'
import type { HomeLocation } from './places.ts'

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

const item = (id: string, label: string, options: Partial<MenuItem> = {}): MenuItem => ({
  id,
  label: t(label),
  ...options,
})

const colors = (color: string | undefined): MenuItem[] =>
  FOLDER_COLOR_IDS.map((id) =>
    item(`color:${id}`, FOLDER_COLOR_LABEL[id], { swatch: FOLDER_COLOR_VARS[id], checked: id === color }),
  )

export function itemMenu(context: ItemMenuContext): MenuEntry[] {
  const { location, files, folders } = context
  if (location.kind === 'trash')
    return [item('restore', 'Restore'), '-', item('delete-forever', 'Delete forever')]

  const disabled = files + folders !== 1
  const star = context.allStarred ? item('unstar', 'Remove from starred') : item('star', 'Add to starred')
  const trash = item('trash', 'Move to trash', { shortcut: keys(['backspace']) })
  if (files === 0)
    return [
      item('open', 'Open', { disabled }),
      '-',
      item('new-folder', 'New folder', { disabled }),
      star,
      '-',
      item('rename', 'Rename', { disabled }),
      item('color:none', 'Change color', { disabled, items: colors(context.color) }),
      item('move', 'Move to folder…'),
      '-',
      trash,
    ]

  const mixed = folders > 0
  const one = !disabled
  const entries: (MenuEntry | false | undefined)[] = [
    item('open', 'Open', { disabled: mixed }),
    item('open-new-tab', 'Open in new tab', { disabled: mixed }),
    '-',
    item('copy-link', 'Copy link', { disabled }),
    '-',
    star,
    '-',
    item('duplicate', 'Duplicate', { disabled: mixed || context.exportRestricted === true }),
    one &&
      context.convertToSocial &&
      !context.viewOnly &&
      item('convert-to-social', 'Convert to Social file…'),
    item('rename', 'Rename', { disabled: disabled || context.viewOnly }),
    context.canMove !== false && item('move', 'Move to folder…'),
    location.kind === 'recents' && !mixed && item('remove-from-recents', 'Remove from recents'),
    ...(one && context.fileSettings ? (['-', item('file-settings', 'File settings…')] as const) : []),
    ...(context.canMove !== false ? (['-', trash] as const) : []),
  ]
  return entries.filter((entry): entry is MenuEntry => Boolean(entry))
}

/** Returns the context menu of the empty space in a location's list. */
export function blankMenu(location: HomeLocation, trashEmpty: boolean): MenuEntry[] {
  const newFile = item('new-file', 'New design file')
  const newSocial = item('new-social-file', 'New Social file')
  const newFolder = item('new-folder', 'New folder')
  const imported = item('import', 'Import…')
  switch (location.kind) {
    case 'trash':
      return [item('empty-trash', 'Empty trash…', { disabled: trashEmpty })]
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
