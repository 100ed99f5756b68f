/** The commands of the menu bar. What the editor's own commands do is told where the editor registers them. */
export interface MenuCommandEntry {
  id: string
  label: string
  kind?: 'checkbox' | 'radio'
  /**
   * Who runs it and says whether it can run: "app" the main process, always; "shell" the window's tabs;
   * "view" the page in front; "editor" an editor page only.
   */
  scope: 'app' | 'shell' | 'view' | 'editor'
  accelerator?: string
  /** Never shown; its key works. */
  hidden?: true
}

type Scope = MenuCommandEntry['scope']
type Row = [id: string, label: string, accelerator?: string, more?: 'checkbox' | 'radio' | 'hidden']

const entries = (scope: Scope, rows: Row[]): MenuCommandEntry[] =>
  rows.map(([id, label, accelerator, more]) => ({
    id,
    label,
    scope,
    ...(accelerator ? { accelerator } : {}),
    ...(more === 'hidden' ? { hidden: true as const } : more ? { kind: more } : {}),
  }))

export const COMMANDS: readonly MenuCommandEntry[] = [
  ...entries('app', [
    ['app.theme-light', 'Light', '', 'radio'],
    ['app.theme-dark', 'Dark', '', 'radio'],
    ['app.theme-system', 'System theme', '', 'radio'],
    ['app.interface-scale-reset', 'Reset', 'CmdOrCtrl+Alt+0'],
    ['app.interface-scale-larger', 'Larger', 'CmdOrCtrl+Alt+Plus'],
    ['app.interface-scale-smaller', 'Smaller', 'CmdOrCtrl+Alt+-'],
    ['app.reload-all-tabs', 'Reload All Tabs'],
    ['app.graphics-backend-default', 'Choose graphics automatically', '', 'radio'],
    ['app.graphics-backend-webgl2', 'Use WebGL 2', '', 'radio'],
    ['app.graphics-backend-webgpu', 'Use WebGPU', '', 'radio'],
    ['app.disable-hardware-acceleration', 'Disable hardware acceleration', '', 'checkbox'],
    ['app.save-debug-info', 'Save Debug Info…'],
    ['app.save-network-log', 'Save Network Log…'],
    ['app.performance-log', 'Start Performance Logging…'],
    ['help.open-data-folder', 'Open data folder'],
  ]),
  ...entries('shell', [
    ['file.new', 'New design file', 'CmdOrCtrl+N'],
    ['file.new-tab', 'New tab', 'CmdOrCtrl+T'],
    ['file.new-window', 'New window', 'CmdOrCtrl+Shift+N'],
    ['file.open-file-browser', 'Open file browser', 'CmdOrCtrl+O'],
    ['file.import', 'Import…'],
    ['file.close-tab', 'Close tab', 'CmdOrCtrl+W'],
    ['file.reopen-closed-tab', 'Reopen closed tab', 'CmdOrCtrl+Shift+T'],
    ['file.close-window', 'Close window', 'CmdOrCtrl+Shift+W'],
    ['view.reload-tab', 'Reload tab'],
    ['view.toggle-devtools', 'Toggle developer tools', 'CmdOrCtrl+Alt+I'],
    ['view.toggle-tabbar-devtools', 'Toggle tab bar developer tools', '', 'hidden'],
    ['window.next-tab', 'Show next tab', 'Ctrl+Tab'],
    ['window.previous-tab', 'Show previous tab', 'Ctrl+Shift+Tab'],
    ['window.next-tab-alt', 'Show next tab', 'CmdOrCtrl+PageDown', 'hidden'],
    ['window.previous-tab-alt', 'Show previous tab', 'CmdOrCtrl+PageUp', 'hidden'],
    ...[1, 2, 3, 4, 5, 6, 7, 8, 9].map(
      (n): Row => [`window.tab-${n}`, 'Show tab {n}', `CmdOrCtrl+${n}`, 'hidden'],
    ),
  ]),
  ...entries('view', [
    ['file.save-local-copy', 'Save local copy…', 'CmdOrCtrl+Shift+S'],
    ['file.duplicate', 'Duplicate'],
    ['file.rename', 'Rename'],
    ['file.move', 'Move file…'],
    ['file.delete', 'Move to trash'],
    ['edit.undo', 'Undo', 'CmdOrCtrl+Z'],
    ['edit.redo', 'Redo', 'CmdOrCtrl+Shift+Z'],
    ['edit.select-all', 'Select all', 'CmdOrCtrl+A'],
    ['edit.delete', 'Delete', 'Backspace'],
  ]),
  ...entries('editor', [
    ['file.save', 'Save', 'CmdOrCtrl+S'],
    ['file.save-version', 'Save to version history…', 'CmdOrCtrl+Alt+S'],
    ['file.version-history', 'Show version history'],
    ['file.export', 'Export…', 'CmdOrCtrl+Shift+E'],
    ['file.color-profile', 'Color profile'],
    ['edit.copy-as-text', 'Copy as text'],
    ['edit.copy-as-svg', 'Copy as SVG'],
    ['edit.copy-as-png', 'Copy as PNG', 'CmdOrCtrl+Shift+C'],
    ['edit.copy-properties', 'Copy properties', 'CmdOrCtrl+Alt+C'],
    ['edit.paste-properties', 'Paste properties', 'CmdOrCtrl+Alt+V'],
    ['edit.paste-here', 'Paste here'],
    ['edit.paste-to-replace', 'Paste to replace', 'CmdOrCtrl+Shift+R'],
    ['edit.find', 'Find…', 'CmdOrCtrl+F'],
    ['edit.select-none', 'Select none'],
    ['edit.select-inverse', 'Select inverse', 'CmdOrCtrl+Shift+A'],
    ['edit.select-matching', 'Select matching layers', 'CmdOrCtrl+Alt+A'],
    ['view.pixel-grid', 'Pixel grid', "Shift+'", 'checkbox'],
    ['view.layout-guides', 'Layout guides', 'Shift+G', 'checkbox'],
    ['view.rulers', 'Rulers', 'Shift+R', 'checkbox'],
    ['view.outlines', 'Show outlines', 'Shift+O', 'checkbox'],
    ['view.snap-pixel-grid', 'Snap to pixel grid', "CmdOrCtrl+Shift+'", 'checkbox'],
    ['view.toggle-ui', 'Show/Hide UI', 'CmdOrCtrl+\\'],
    ['view.zoom-in', 'Zoom in', 'CmdOrCtrl+Plus'],
    ['view.zoom-out', 'Zoom out', 'CmdOrCtrl+-'],
    ['view.zoom-100', 'Zoom to 100%', 'CmdOrCtrl+0'],
    ['view.zoom-fit', 'Zoom to fit', 'Shift+1'],
    ['view.zoom-selection', 'Zoom to selection', 'Shift+2'],
    ['view.present', 'Present', 'CmdOrCtrl+Alt+Return'],
    ['object.frame-selection', 'Frame selection', 'CmdOrCtrl+Alt+G'],
    ['object.group', 'Group selection', 'CmdOrCtrl+G'],
    ['object.ungroup', 'Ungroup selection', 'CmdOrCtrl+Shift+G'],
    ['object.use-as-mask', 'Use as mask', 'CmdOrCtrl+Alt+M'],
    ['object.add-auto-layout', 'Add auto layout', 'Shift+A'],
    ['object.create-component', 'Create component', 'CmdOrCtrl+Alt+K'],
    ['object.detach-instance', 'Detach instance', 'CmdOrCtrl+Alt+B'],
    ['object.bring-to-front', 'Bring to front', ']'],
    ['object.send-to-back', 'Send to back', '['],
    ['object.flip-horizontal', 'Flip horizontal', 'Shift+H'],
    ['object.flip-vertical', 'Flip vertical', 'Shift+V'],
    ['object.toggle-visible', 'Show/Hide selection', 'CmdOrCtrl+Shift+H'],
    ['object.toggle-lock', 'Lock/Unlock selection', 'CmdOrCtrl+Shift+L'],
    ['vector.flatten', 'Flatten selection', 'CmdOrCtrl+E'],
    ['vector.outline-stroke', 'Outline stroke', 'CmdOrCtrl+Alt+O'],
    ['text.create-link', 'Create link', 'CmdOrCtrl+K'],
    ['arrange.tidy-up', 'Tidy up', 'Ctrl+Alt+T'],
    ['arrange.distribute-horizontal', 'Distribute horizontal spacing', 'Ctrl+Alt+H'],
    ['arrange.distribute-vertical', 'Distribute vertical spacing', 'Ctrl+Alt+V'],
    ['help.shortcuts', 'Keyboard shortcuts', 'Ctrl+Shift+/'],
  ]),
]

const BY_ID = new Map(COMMANDS.map((command) => [command.id, command]))
export const command = (id: string): MenuCommandEntry | undefined => BY_ID.get(id)
export const isCommandId = (id: string): boolean => BY_ID.has(id)

export type MenuEntry = '-' | (string & {}) | { role: string } | { submenu: string; items: MenuEntry[] }

export const RECENTLY_CLOSED = 'Recently closed tabs'
export const INTERFACE_SCALE = 'Interface Scale'

export const MENU_LAYOUT: Readonly<Record<string, MenuEntry[]>> = {
  File: [
    'file.new',
    'file.new-tab',
    'file.new-window',
    'file.open-file-browser',
    'file.import',
    '-',
    'file.save',
    'file.save-local-copy',
    'file.save-version',
    'file.version-history',
    'file.export',
    '-',
    'file.duplicate',
    'file.rename',
    'file.move',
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
    '-',
    'view.toggle-ui',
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
  Text: ['text.create-link'],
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
        'app.graphics-backend-webgpu',
        'app.disable-hardware-acceleration',
        '-',
        'app.save-debug-info',
        'app.save-network-log',
        'app.performance-log',
      ],
    },
  ],
}

/** Every command of the entries in order, submenus included. */
export function layoutCommands(list: MenuEntry[] = Object.values(MENU_LAYOUT).flat()): string[] {
  return list.flatMap((entry) => {
    if (typeof entry === 'string') return entry === '-' ? [] : [entry]
    return 'submenu' in entry ? layoutCommands(entry.items) : []
  })
}
