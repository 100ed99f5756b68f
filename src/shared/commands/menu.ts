/*
 * Holds the table of menu commands and, separately, the tree that arranges them into menus.
 * Compact rows are expanded into entries one scope at a time and joined into a single list, from
 * which an index by id is built once when the module loads. The layout refers to commands only by
 * their id strings, so an id has to be spelled the same in both places. Lookups go through the
 * index, while the flattening function at the end walks the layout and never consults the table.
 */
import { LOCALES } from '../i18n/index.ts'

/** A command of the menu bar. The actions of editor commands are defined where the editor registers them. */
export interface MenuCommandEntry {
  /**
   * Must be unique across all scopes: the index is a Map, so of two entries with the same id only
   * the later one could be found.
   */
  id: string
  /**
   * Text for display. It may contain a placeholder: the nine tab commands all carry the literal
   * text "Show tab {n}", with the number only in their id and shortcut.
   */
  label: string
  /**
   * Missing for a plain command. Rows give this value and "hidden" in the same column, so an entry
   * built from a row has at most one of the two.
   */
  kind?: 'checkbox' | 'radio'
  /**
   * Where the command runs:
   * - "app": in the main process. The command is always enabled.
   * - "shell": in the window's tab strip
   * - "view": in the page in front, which also decides whether the command is enabled
   * - "editor": like "view", but only if an editor page is in front
   */
  scope: 'app' | 'shell' | 'view' | 'editor'
  /** Keyboard shortcut. Missing for editor commands, whose shortcuts are in the shortcut table. */
  accelerator?: string
  /** The command isn't shown in the menu, but its keyboard shortcut works. */
  hidden?: true
}

type Scope = MenuCommandEntry['scope']
/**
 * The columns are positional. A row that needs the fourth column but has no shortcut passes an
 * empty string as the third, as the theme rows do.
 */
type Row = [id: string, label: string, accelerator?: string, more?: 'checkbox' | 'radio' | 'hidden']

/**
 * Expands rows into entries that share one scope. Optional keys are left out entirely instead of
 * being set to undefined: the row "app.theme-light", "Light", "", "radio" becomes an entry with
 * id, label, scope "app" and kind "radio", without an accelerator key, because the empty string is
 * falsy. "hidden" is tested before the other values of the last column, since it sets its own flag
 * and isn't a valid kind.
 */
const createMenuCommands = (scope: Scope, rows: Row[]): MenuCommandEntry[] =>
  rows.map(([id, label, accelerator, more]) => ({
    id,
    label,
    scope,
    ...(accelerator ? { accelerator } : {}),
    ...(more === 'hidden' ? { hidden: true as const } : more ? { kind: more } : {}),
  }))

/**
 * The scope comes from the group in which a row stands, not from the prefix of its id: "file.new"
 * is a shell command, "file.rename" a view command and "file.save" an editor command. Moving a row
 * to another group therefore changes where it runs. The order here doesn't affect the menus, whose
 * order comes from the layout. A command may also be absent from the layout, like those for themes
 * and languages or "prefs.settings".
 */
export const COMMANDS: readonly MenuCommandEntry[] = [
  ...createMenuCommands('app', [
    ['app.theme-light', 'Light', '', 'radio'],
    ['app.theme-dark', 'Dark', '', 'radio'],
    ['app.theme-system', 'System theme', '', 'radio'],
    ...LOCALES.map(({ id, label }): Row => [`app.language-${id}`, label, '', 'radio']),
    ['app.interface-scale-reset', 'Reset', 'CmdOrCtrl+Alt+0'],
    ['app.interface-scale-larger', 'Larger', 'CmdOrCtrl+Alt+Plus'],
    ['app.interface-scale-smaller', 'Smaller', 'CmdOrCtrl+Alt+-'],
    ['app.reload-all-tabs', 'Reload All Tabs'],
    ['app.graphics-backend-default', 'Choose graphics automatically', '', 'radio'],
    ['app.graphics-backend-webgl2', 'Use WebGL 2', '', 'radio'],
    ['app.disable-hardware-acceleration', 'Disable hardware acceleration', '', 'checkbox'],
    ['app.save-debug-info', 'Save Debug Info…'],
    ['app.save-network-log', 'Save Network Log…'],
    ['app.performance-log', 'Start Performance Logging…'],
    ['help.open-data-folder', 'Open data folder'],
  ]),
  ...createMenuCommands('shell', [
    ['file.new', 'New design file', 'CmdOrCtrl+N'],
    ['file.new-social', 'New Social file'],
    ['file.new-tab', 'New tab', 'CmdOrCtrl+T'],
    ['file.new-window', 'New window', 'CmdOrCtrl+Shift+N'],
    ['file.open-file-browser', 'Open file browser', 'CmdOrCtrl+O'],
    ['file.import', 'Import…'],
    ['file.open-link', 'Open link…'],
    ['file.close-tab', 'Close tab', 'CmdOrCtrl+W'],
    ['file.reopen-closed-tab', 'Reopen closed tab', 'CmdOrCtrl+Shift+T'],
    ['file.close-window', 'Close window', 'CmdOrCtrl+Shift+W'],
    ['view.reload-tab', 'Reload tab'],
    ['view.toggle-devtools', 'Toggle developer tools', 'CmdOrCtrl+Alt+I'],
    ['view.toggle-tabbar-devtools', 'Toggle tab bar developer tools', 'CmdOrCtrl+Alt+Shift+I', 'hidden'],
    ['window.next-tab', 'Show next tab', 'Ctrl+Tab'],
    ['window.previous-tab', 'Show previous tab', 'Ctrl+Shift+Tab'],
    ['window.next-tab-alt', 'Show next tab', 'CmdOrCtrl+PageDown', 'hidden'],
    ['window.previous-tab-alt', 'Show previous tab', 'CmdOrCtrl+PageUp', 'hidden'],
    ...[1, 2, 3, 4, 5, 6, 7, 8, 9].map(
      (n): Row => [`window.tab-${n}`, 'Show tab {n}', `CmdOrCtrl+${n}`, 'hidden'],
    ),
  ]),
  ...createMenuCommands('view', [
    ['file.save-local-copy', 'Save local copy…'],
    ['file.duplicate', 'Duplicate'],
    ['file.rename', 'Rename'],
    ['file.move', 'Move file…'],
    ['file.delete', 'Move to trash'],
    ['edit.undo', 'Undo'],
    ['edit.redo', 'Redo'],
    ['edit.select-all', 'Select all'],
    ['edit.delete', 'Delete'],
    ['prefs.settings', 'Settings…'],
  ]),
  ...createMenuCommands('editor', [
    ['file.save', 'Save'],
    ['file.save-version', 'Save to version history…'],
    ['file.version-history', 'Show version history'],
    ['file.export', 'Export…'],
    ['file.export-frames-to-pdf', 'Export frames to PDF…'],
    ['file.color-profile', 'Color profile'],
    ['file.convert-to-social', 'Convert to Social file…'],
    ['edit.copy-as-text', 'Copy as text'],
    ['edit.copy-as-svg', 'Copy as SVG'],
    ['edit.copy-as-png', 'Copy as PNG'],
    ['edit.copy-properties', 'Copy properties'],
    ['edit.paste-properties', 'Paste properties'],
    ['edit.paste-here', 'Paste here'],
    ['edit.paste-to-replace', 'Paste to replace'],
    ['edit.find', 'Find…'],
    ['edit.select-none', 'Select none'],
    ['edit.select-inverse', 'Select inverse'],
    ['edit.select-matching', 'Select matching layers'],
    ['view.pixel-grid', 'Pixel grid', '', 'checkbox'],
    ['view.layout-guides', 'Layout guides', '', 'checkbox'],
    ['view.rulers', 'Rulers', '', 'checkbox'],
    ['view.outlines', 'Show outlines', '', 'checkbox'],
    ['view.snap-pixel-grid', 'Snap to pixel grid', '', 'checkbox'],
    ['view.memory-usage', 'Memory usage', '', 'checkbox'],
    ['view.property-labels', 'Additional labels', '', 'checkbox'],
    ['view.toggle-ui', 'Show/Hide UI'],
    ['view.zoom-in', 'Zoom in'],
    ['view.zoom-out', 'Zoom out'],
    ['view.zoom-100', 'Zoom to 100%'],
    ['view.zoom-fit', 'Zoom to fit'],
    ['view.zoom-selection', 'Zoom to selection'],
    ['view.present', 'Present'],
    ['object.frame-selection', 'Frame selection'],
    ['object.group', 'Group selection'],
    ['object.ungroup', 'Ungroup selection'],
    ['object.use-as-mask', 'Use as mask'],
    ['object.add-auto-layout', 'Add auto layout'],
    ['object.create-component', 'Create component'],
    ['object.detach-instance', 'Detach instance'],
    ['object.bring-to-front', 'Bring to front'],
    ['object.send-to-back', 'Send to back'],
    ['object.flip-horizontal', 'Flip horizontal'],
    ['object.flip-vertical', 'Flip vertical'],
    ['object.toggle-visible', 'Show/Hide selection'],
    ['object.toggle-lock', 'Lock/Unlock selection'],
    ['vector.flatten', 'Flatten selection'],
    ['vector.outline-stroke', 'Outline stroke'],
    ['text.create-link', 'Create link'],
    ['text.spell-check', 'Spell check', '', 'checkbox'],
    ['arrange.tidy-up', 'Tidy up'],
    ['arrange.distribute-horizontal', 'Distribute horizontal spacing'],
    ['arrange.distribute-vertical', 'Distribute vertical spacing'],
    ['help.shortcuts', 'Keyboard shortcuts'],
  ]),
]

/**
 * Has to stand below the command list, which it reads while the module loads.
 */
const BY_ID = new Map(COMMANDS.map((command) => [command.id, command]))
/**
 * Matches the exact id and returns the entry object from the list itself, not a copy. An unknown
 * id gives undefined.
 */
export const findMenuCommand = (id: string): MenuCommandEntry | undefined => BY_ID.get(id)
/**
 * Also true for hidden commands and for those that no menu lists. False for the separator "-".
 */
export const isCommandId = (id: string): boolean => BY_ID.has(id)

/**
 * One item of a menu: a separator, a command id, a role without an entry in the command table, or
 * a submenu, which can nest further. Intersecting string with an empty object type keeps "-"
 * visible as a separate literal in the union, but any string is still accepted, so the compiler
 * doesn't notice a misspelled id.
 */
export type MenuEntry = '-' | (string & {}) | { role: string } | { submenu: string; items: MenuEntry[] }

/**
 * Title of a submenu whose items are empty in the layout, so it adds no ids when the layout is
 * flattened.
 */
export const RECENTLY_CLOSED = 'Recently closed tabs'
export const INTERFACE_SCALE = 'Interface Scale'

/**
 * The keys are the titles of the top-level menus, and their order counts, because flattening the
 * whole layout goes through them from File to Help. One menu can mix scopes: File holds shell,
 * view and editor commands. Hidden commands are listed too, for example "window.tab-1" to
 * "window.tab-9". Readonly covers only the top-level keys, so the arrays are shared and a caller
 * that changes one changes it for everybody.
 */
export const MENU_LAYOUT: Readonly<Record<string, MenuEntry[]>> = {
  File: [
    'file.new',
    'file.new-social',
    'file.new-tab',
    'file.new-window',
    'file.open-file-browser',
    'file.import',
    'file.open-link',
    '-',
    'file.save',
    'file.save-local-copy',
    'file.save-version',
    'file.version-history',
    'file.export',
    'file.export-frames-to-pdf',
    '-',
    'file.duplicate',
    'file.rename',
    'file.move',
    'file.convert-to-social',
    'file.delete',
    '-',
    'file.close-tab',
    'file.reopen-closed-tab',
    { submenu: RECENTLY_CLOSED, items: [] },
    'file.close-window',
    '-',
    'file.color-profile',
  ],
  Edit: [
    'edit.undo',
    'edit.redo',
    '-',
    { role: 'cut' },
    { role: 'copy' },
    { submenu: 'Copy as', items: ['edit.copy-as-text', 'edit.copy-as-svg', 'edit.copy-as-png'] },
    { role: 'paste' },
    'edit.paste-here',
    'edit.paste-to-replace',
    'edit.delete',
    '-',
    'edit.copy-properties',
    'edit.paste-properties',
    '-',
    'edit.find',
    'edit.select-all',
    'edit.select-none',
    'edit.select-inverse',
    'edit.select-matching',
  ],
  View: [
    'view.pixel-grid',
    'view.layout-guides',
    'view.rulers',
    'view.outlines',
    'view.snap-pixel-grid',
    'view.property-labels',
    'view.memory-usage',
    '-',
    'view.toggle-ui',
    { role: 'fullscreen' },
    {
      submenu: INTERFACE_SCALE,
      items: ['app.interface-scale-reset', 'app.interface-scale-larger', 'app.interface-scale-smaller'],
    },
    '-',
    'view.zoom-in',
    'view.zoom-out',
    'view.zoom-100',
    'view.zoom-fit',
    'view.zoom-selection',
    '-',
    'view.present',
    'view.reload-tab',
    'view.toggle-devtools',
    'view.toggle-tabbar-devtools',
  ],
  Object: [
    'object.group',
    'object.ungroup',
    'object.frame-selection',
    'object.add-auto-layout',
    'object.use-as-mask',
    '-',
    'object.create-component',
    'object.detach-instance',
    '-',
    'object.bring-to-front',
    'object.send-to-back',
    'object.flip-horizontal',
    'object.flip-vertical',
    '-',
    'object.toggle-visible',
    'object.toggle-lock',
    '-',
    'vector.flatten',
    'vector.outline-stroke',
  ],
  Text: ['text.create-link', '-', 'text.spell-check'],
  Arrange: ['arrange.tidy-up', 'arrange.distribute-horizontal', 'arrange.distribute-vertical'],
  Window: [
    'window.next-tab',
    'window.previous-tab',
    'window.next-tab-alt',
    'window.previous-tab-alt',
    ...[1, 2, 3, 4, 5, 6, 7, 8, 9].map((n) => `window.tab-${n}`),
  ],
  Help: [
    'help.shortcuts',
    'help.open-data-folder',
    {
      submenu: 'Troubleshooting',
      items: [
        'app.reload-all-tabs',
        '-',
        'app.graphics-backend-default',
        'app.graphics-backend-webgl2',
        'app.disable-hardware-acceleration',
        '-',
        'app.save-debug-info',
        'app.save-network-log',
        'app.performance-log',
      ],
    },
  ],
}

/** Returns the ids of all commands in a menu and its submenus, in the order in which they are shown. */
export function menuCommandIds(entries: MenuEntry[] = Object.values(MENU_LAYOUT).flat()): string[] {
  // Each entry is mapped to an array of ids and flatMap joins these, so an empty array drops the
  // entry. The Text menu, for example, gives "text.create-link" and "text.spell-check" without the
  // separator between them.
  return entries.flatMap((entry) => {
    // Strings must be handled first, because the "in" operator below throws a TypeError on a
    // string.
    if (typeof entry === 'string') return entry === '-' ? [] : [entry]
    // A submenu contributes the ids of its items at its own position, at any depth: "Copy as" puts
    // its three ids between "edit.redo" and "edit.paste-here". Its title is left out, and role
    // entries give nothing because they have no command id.
    return 'submenu' in entry ? menuCommandIds(entry.items) : []
  })
}
