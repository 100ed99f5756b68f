import { TOOLS, type ToolId } from '../../../../shared/design/tools.ts'
import type { IconName } from '../../../design/index.ts'

/**
 * A row in the shortcuts panel: a heading, a gesture with fixed keys, or commands whose shortcuts the user can change.
 */
export type Row =
  | { kind: 'heading'; text: string }
  | { kind: 'fixed'; id: string; label: string; icon?: IconName; caps: readonly string[] }
  | {
      kind: 'keys'
      id: string
      label?: string
      icon?: IconName
      commands: readonly string[]
      /** Explains what the command is useful for. Rows with a description are numbered. */
      description?: string
    }

export interface ShortcutTab {
  id: string
  label: string
  columns: readonly (readonly Row[])[]
}

const heading = (text: string): Row => ({ kind: 'heading', text })
/** Creates the row of a command. With `other`, the row contains two related commands and has the given label. */
const keys = (command: string, label?: string, other?: string, icon?: IconName): Row => ({
  kind: 'keys',
  id: command,
  commands: other ? [command, other] : [command],
  ...(label ? { label } : {}),
  ...(icon ? { icon } : {}),
})
const tool = (id: ToolId): Row => keys(`tool.${id}`, undefined, undefined, TOOLS[id].icon as IconName)
const essential = (command: string, description: string): Row => ({
  kind: 'keys',
  id: command,
  commands: [command],
  description,
})
const fixed = (id: string, label: string, ...caps: string[]): Row => ({ kind: 'fixed', id, label, caps })

export const SHORTCUT_TABS: readonly ShortcutTab[] = [
  {
    id: 'essential',
    label: 'Essential',
    columns: [
      [
        essential('tool.frame', 'Draw a screen, or pick a device’s size'),
        essential('tool.text', 'Click to type, or drag a box to write in'),
        essential('object.add-auto-layout', 'Layers line up, and their frame fits them'),
        essential('object.create-component', 'Change it once, and every copy follows'),
      ],
      [
        essential('edit.duplicate', 'Copy what is selected in one go'),
        essential('object.group', 'Move and resize layers as one'),
        essential('edit.copy-properties', 'Take a layer’s look along to others'),
        essential('edit.select-matching', 'Edit the same layer in many frames'),
      ],
      [
        essential('tool.actions', 'Search for anything you can do here'),
        essential('view.zoom-fit', 'See everything on the page'),
        essential('view.toggle-ui', 'Give your design the whole window'),
        essential('help.shortcuts', 'Open and close this list'),
      ],
    ],
  },
  {
    id: 'tools',
    label: 'Tools',
    columns: [
      [tool('move'), tool('hand'), tool('scale'), tool('frame'), tool('section'), tool('slice')],
      [tool('rectangle'), tool('line'), tool('arrow'), tool('ellipse'), tool('image'), tool('text')],
      [
        tool('pen'),
        tool('pencil'),
        tool('brush'),
        tool('comment'),
        tool('annotation'),
        tool('measurement'),
        keys('edit.pick-color'),
      ],
    ],
  },
  {
    id: 'view',
    label: 'View',
    columns: [
      [
        keys('view.toggle-ui'),
        keys('view.minimize-ui'),
        keys('view.rulers'),
        keys('view.pixel-grid'),
        keys('view.layout-guides'),
        keys('view.outlines'),
      ],
      [
        keys('view.zoom-in', 'Zoom in and out', 'view.zoom-out'),
        keys('view.zoom-100'),
        keys('view.zoom-fit'),
        keys('view.zoom-selection'),
        fixed('pan', 'Move the canvas', 'Space', 'drag'),
      ],
      [
        keys('view.next-frame', 'Next and previous frame', 'view.previous-frame'),
        keys('view.next-page', 'Next and previous page', 'view.previous-page'),
        keys('view.present'),
        keys('view.dev-mode'),
        keys('view.comments'),
        keys('view.multiplayer-cursors'),
      ],
    ],
  },
  {
    id: 'selection',
    label: 'Selection',
    columns: [
      [
        keys('edit.select-all'),
        keys('edit.select-inverse'),
        keys('edit.select-matching'),
        fixed('select-none', 'Select none', 'escape'),
        keys('edit.find'),
      ],
      [
        fixed('select-children', 'Select children', 'enter'),
        fixed('select-parent', 'Select parent', 'shift', 'enter'),
        fixed('select-next-sibling', 'Select next layer', 'tab'),
        fixed('select-previous-sibling', 'Select previous layer', 'shift', 'tab'),
        fixed('measure', 'Measure to other layers', 'alt'),
      ],
      [
        fixed('deep-select', 'Select inside groups and frames', 'mod', 'click'),
        fixed('deep-select-rect', 'Select an area inside a frame', 'mod', 'drag'),
        keys('object.toggle-visible'),
        keys('object.toggle-lock'),
      ],
    ],
  },
  {
    id: 'edit',
    label: 'Edit',
    columns: [
      [
        keys('edit.undo', 'Undo and redo', 'edit.redo'),
        keys('edit.cut'),
        keys('edit.copy', 'Copy and paste', 'edit.paste'),
        keys('edit.paste-over'),
        keys('edit.paste-to-replace'),
        keys('edit.duplicate'),
      ],
      [
        keys('edit.copy-properties', 'Copy and paste properties', 'edit.paste-properties'),
        keys('edit.copy-as-png'),
        keys('object.rename'),
        fixed('duplicate-drag', 'Duplicate while dragging', 'alt', 'drag'),
        keys('edit.delete'),
        keys('file.export'),
      ],
      [
        fixed('opacity-10', 'Opacity 10%', '1'),
        fixed('opacity-50', 'Opacity 50%', '5'),
        fixed('opacity-100', 'Opacity 100%', '0'),
        fixed('opacity-0', 'Opacity 0%', '0', '0'),
        keys('object.flip-horizontal', 'Flip horizontal and vertical', 'object.flip-vertical'),
      ],
    ],
  },
  {
    id: 'text',
    label: 'Text',
    columns: [
      [
        keys('text.bold'),
        keys('text.italic'),
        keys('text.underline'),
        keys('text.strikethrough'),
        keys('text.create-link'),
      ],
      [
        keys('text.align-left'),
        keys('text.align-center'),
        keys('text.align-right'),
        keys('text.align-justified'),
        keys('text.bulleted-list', 'Bulleted and numbered list', 'text.numbered-list'),
      ],
      [
        keys('text.larger', 'Font size', 'text.smaller'),
        keys('text.bolder', 'Font weight', 'text.lighter'),
        keys('text.more-line-height', 'Line height', 'text.less-line-height'),
        keys('text.more-letter-spacing', 'Letter spacing', 'text.less-letter-spacing'),
      ],
    ],
  },
  {
    id: 'shape',
    label: 'Shape',
    columns: [
      [
        tool('pen'),
        tool('pencil'),
        fixed('edit-shape', 'Edit a shape', 'enter'),
        fixed('bend', 'Bend a path', 'mod', 'drag'),
        fixed('paint', 'Paint areas of a path', 'b'),
      ],
      [
        keys('vector.union'),
        keys('vector.subtract'),
        keys('vector.intersect'),
        keys('vector.exclude'),
        keys('vector.flatten'),
      ],
      [
        keys('vector.outline-stroke'),
        keys('vector.join'),
        fixed('resize-center', 'Resize from the center', 'alt', 'drag'),
        fixed('resize-proportional', 'Resize proportionally', 'shift', 'drag'),
        fixed('resize-crop', 'Resize without the contents', 'mod', 'drag'),
      ],
    ],
  },
  {
    id: 'arrange',
    label: 'Arrange',
    columns: [
      [
        keys('object.bring-to-front', 'Bring to front, send to back', 'object.send-to-back'),
        keys('object.bring-forward', 'Bring forward, send backward', 'object.send-backward'),
        keys('object.group', 'Group and ungroup', 'object.ungroup'),
        keys('object.frame-selection'),
        keys('object.use-as-mask'),
      ],
      [
        keys('arrange.align-left', 'Align left and right', 'arrange.align-right'),
        keys('arrange.align-top', 'Align top and bottom', 'arrange.align-bottom'),
        keys('arrange.align-horizontal-centers', 'Align centers', 'arrange.align-vertical-centers'),
        keys('arrange.distribute-horizontal', 'Distribute spacing', 'arrange.distribute-vertical'),
        keys('arrange.tidy-up'),
      ],
      [
        heading('Components and layout'),
        keys('object.add-auto-layout', 'Add and remove auto layout', 'object.remove-auto-layout'),
        keys('object.create-component'),
        keys('object.detach-instance'),
      ],
    ],
  },
]

/** Returns the ids by which the settings remember that the user has used a row's shortcuts. */
export const usageIds = (row: Row): readonly string[] =>
  row.kind === 'keys' ? row.commands : row.kind === 'fixed' ? [row.id] : []

const tabUsageIds = (tab: ShortcutTab): string[] => tab.columns.flat().flatMap((row) => usageIds(row))

/**
 * Returns the tab that was completed by the latest shortcut, with that shortcut's position on the tab. `before` and
 * `after` are the ids of all shortcuts that the user has used.
 */
export function completedTab(
  before: readonly string[],
  after: readonly string[],
  tabs: readonly ShortcutTab[],
): { tab: ShortcutTab; from: number } | undefined {
  for (const tab of tabs) {
    const ids = tabUsageIds(tab)
    const from = ids.findIndex((id) => !before.includes(id))
    if (ids.length > 0 && from >= 0 && ids.every((id) => after.includes(id))) return { tab, from }
  }
  return undefined
}
