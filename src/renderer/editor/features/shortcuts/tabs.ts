/*
 * Defines what the shortcuts panel lists on each tab and works out when the user has completed
 * one. Small helpers build the rows, which SHORTCUT_TABS arranges in tabs and columns for the
 * panel to draw. A row yields the ids under which its use is remembered: the command ids for rows
 * the user can change, the row's own id for fixed gestures and none for headings.
 * findNewlyCompletedTab compares these ids with the used ones before and after a change, so adding
 * a command or gesture also adds a condition for completing its tab.
 */
import { TOOLS, type ToolId } from '../../../../shared/design/tools.ts'
import type { IconName } from '../../../design/index.ts'

/**
 * A row in the shortcuts panel: a heading, a gesture with fixed keys, or commands whose shortcuts the user can change.
 */
export type ShortcutsRow =
  | { kind: 'heading'; text: string }
  | { kind: 'fixed'; id: string; label: string; icon?: IconName; caps: readonly string[] }
  | {
      /**
       * Only this kind gets buttons for recording and resetting. Fixed rows just show their caps.
       */
      kind: 'keys'
      /**
       * Identifies the recording button together with the command's position in the row, so it
       * must be unique on its tab. The helpers use the first command's id.
       */
      id: string
      /**
       * Without a label, the row is named after its first command.
       */
      label?: string
      icon?: IconName
      /**
       * With two commands, each gets its own button, and the panel puts “and” between them.
       */
      commands: readonly string[]
      /** Explains what the command is useful for. Rows with a description are numbered. */
      description?: string
    }

export interface ShortcutTab {
  /**
   * Must differ from layout, the id that the panel adds for the keyboard layout tab. The panel
   * opens with essential, so a tab with that id has to exist.
   */
  id: string
  label: string
  /**
   * The outer list holds the columns, the inner ones their rows from top to bottom. Flattening it
   * gives the order for the numbers: on the essential tab, edit.duplicate follows the four rows of
   * the first column and gets number 5.
   */
  columns: readonly (readonly ShortcutsRow[])[]
}

/**
 * Has no id, so it neither lights up as used nor counts towards completing the tab.
 */
const headingRow = (text: string): ShortcutsRow => ({ kind: 'heading', text })
/** Creates the row of a command. With `other`, the row contains two related commands and has the given label. */
const commandRow = (command: string, label?: string, other?: string, icon?: IconName): ShortcutsRow => ({
  kind: 'keys',
  id: command,
  commands: other ? [command, other] : [command],
  ...(label ? { label } : {}),
  ...(icon ? { icon } : {}),
})
/**
 * Takes a ToolId, so TypeScript rejects an unknown tool, which it can't do for the plain strings
 * of commandRow. The tool move becomes the command tool.move and brings its icon from TOOLS.
 */
const toolRow = (id: ToolId): ShortcutsRow =>
  commandRow(`tool.${id}`, undefined, undefined, TOOLS[id].icon as IconName)
/**
 * Sets no label, so the row shows the command's name, with the description added and a number in
 * front.
 */
const essentialRow = (command: string, description: string): ShortcutsRow => ({
  kind: 'keys',
  id: command,
  commands: [command],
  description,
})
/**
 * The id has to match the one that usage tracking reports, such as select-none for Escape;
 * otherwise the row never lights up as used. Each cap is a separate argument, so opacity-0 passes
 * two zeros for two presses of the key.
 */
const fixedRow = (id: string, label: string, ...caps: string[]): ShortcutsRow => ({
  kind: 'fixed',
  id,
  label,
  caps,
})

/**
 * The order of the tabs matters twice: the panel shows them in this order, and if one shortcut
 * completes several tabs at once, the first of them is celebrated. A command may stand on more
 * than one tab, as edit.duplicate does on essential and edit; using it once counts on both.
 */
export const SHORTCUT_TABS: readonly ShortcutTab[] = [
  {
    id: 'essential',
    label: 'Essential',
    columns: [
      [
        essentialRow('tool.frame', 'Draw a screen, or pick a device’s size'),
        essentialRow('tool.text', 'Click to type, or drag a box to write in'),
        essentialRow('object.add-auto-layout', 'Layers line up, and their frame fits them'),
        essentialRow('object.create-component', 'Change it once, and every copy follows'),
      ],
      [
        essentialRow('edit.duplicate', 'Copy what is selected in one go'),
        essentialRow('object.group', 'Move and resize layers as one'),
        essentialRow('edit.copy-properties', 'Take a layer’s look along to others'),
        essentialRow('edit.select-matching', 'Edit the same layer in many frames'),
      ],
      [
        essentialRow('tool.actions', 'Search for anything you can do here'),
        essentialRow('view.zoom-fit', 'See everything on the page'),
        essentialRow('view.toggle-ui', 'Give your design the whole window'),
        essentialRow('help.shortcuts', 'Open and close this list'),
      ],
    ],
  },
  {
    id: 'tools',
    label: 'Tools',
    columns: [
      [
        toolRow('move'),
        toolRow('hand'),
        toolRow('scale'),
        toolRow('frame'),
        toolRow('section'),
        toolRow('slice'),
      ],
      [
        toolRow('rectangle'),
        toolRow('line'),
        toolRow('arrow'),
        toolRow('ellipse'),
        toolRow('image'),
        toolRow('text'),
      ],
      [
        toolRow('pen'),
        toolRow('pencil'),
        toolRow('brush'),
        toolRow('comment'),
        toolRow('annotation'),
        toolRow('measurement'),
        commandRow('edit.pick-color'),
      ],
    ],
  },
  {
    id: 'view',
    label: 'View',
    columns: [
      [
        commandRow('view.toggle-ui'),
        commandRow('view.minimize-ui'),
        commandRow('view.rulers'),
        commandRow('view.pixel-grid'),
        commandRow('view.layout-guides'),
        commandRow('view.outlines'),
      ],
      [
        commandRow('view.zoom-in', 'Zoom in and out', 'view.zoom-out'),
        commandRow('view.zoom-100'),
        commandRow('view.zoom-fit'),
        commandRow('view.zoom-selection'),
        fixedRow('pan', 'Move the canvas', 'Space', 'drag'),
      ],
      [
        commandRow('view.next-frame', 'Next and previous frame', 'view.previous-frame'),
        commandRow('view.next-page', 'Next and previous page', 'view.previous-page'),
        commandRow('view.present'),
        commandRow('view.dev-mode'),
        commandRow('view.comments'),
        commandRow('view.multiplayer-cursors'),
      ],
    ],
  },
  {
    id: 'selection',
    label: 'Selection',
    columns: [
      [
        commandRow('edit.select-all'),
        commandRow('edit.select-inverse'),
        commandRow('edit.select-matching'),
        fixedRow('select-none', 'Select none', 'escape'),
        commandRow('edit.find'),
      ],
      [
        fixedRow('select-children', 'Select children', 'enter'),
        fixedRow('select-parent', 'Select parent', 'shift', 'enter'),
        fixedRow('select-next-sibling', 'Select next layer', 'tab'),
        fixedRow('select-previous-sibling', 'Select previous layer', 'shift', 'tab'),
        fixedRow('measure', 'Measure to other layers', 'alt'),
      ],
      [
        fixedRow('deep-select', 'Select inside groups and frames', 'mod', 'click'),
        fixedRow('deep-select-rect', 'Select an area inside a frame', 'mod', 'drag'),
        commandRow('object.toggle-visible'),
        commandRow('object.toggle-lock'),
      ],
    ],
  },
  {
    id: 'edit',
    label: 'Edit',
    columns: [
      [
        commandRow('edit.undo', 'Undo and redo', 'edit.redo'),
        commandRow('edit.cut'),
        commandRow('edit.copy', 'Copy and paste', 'edit.paste'),
        commandRow('edit.paste-over'),
        commandRow('edit.paste-to-replace'),
        commandRow('edit.duplicate'),
      ],
      [
        commandRow('edit.copy-properties', 'Copy and paste properties', 'edit.paste-properties'),
        commandRow('edit.copy-as-png'),
        commandRow('object.rename'),
        fixedRow('duplicate-drag', 'Duplicate while dragging', 'alt', 'drag'),
        commandRow('edit.delete'),
        commandRow('file.export'),
      ],
      [
        fixedRow('opacity-10', 'Opacity 10%', '1'),
        fixedRow('opacity-50', 'Opacity 50%', '5'),
        fixedRow('opacity-100', 'Opacity 100%', '0'),
        fixedRow('opacity-0', 'Opacity 0%', '0', '0'),
        commandRow('object.flip-horizontal', 'Flip horizontal and vertical', 'object.flip-vertical'),
      ],
    ],
  },
  {
    id: 'text',
    label: 'Text',
    columns: [
      [
        commandRow('text.bold'),
        commandRow('text.italic'),
        commandRow('text.underline'),
        commandRow('text.strikethrough'),
        commandRow('text.create-link'),
      ],
      [
        commandRow('text.align-left'),
        commandRow('text.align-center'),
        commandRow('text.align-right'),
        commandRow('text.align-justified'),
        commandRow('text.bulleted-list', 'Bulleted and numbered list', 'text.numbered-list'),
      ],
      [
        commandRow('text.larger', 'Font size', 'text.smaller'),
        commandRow('text.bolder', 'Font weight', 'text.lighter'),
        commandRow('text.more-line-height', 'Line height', 'text.less-line-height'),
        commandRow('text.more-letter-spacing', 'Letter spacing', 'text.less-letter-spacing'),
      ],
    ],
  },
  {
    id: 'shape',
    label: 'Shape',
    columns: [
      [
        toolRow('pen'),
        toolRow('pencil'),
        fixedRow('edit-shape', 'Edit a shape', 'enter'),
        fixedRow('bend', 'Bend a path', 'mod', 'drag'),
        fixedRow('paint', 'Paint areas of a path', 'b'),
      ],
      [
        commandRow('vector.union'),
        commandRow('vector.subtract'),
        commandRow('vector.intersect'),
        commandRow('vector.exclude'),
        commandRow('vector.flatten'),
      ],
      [
        commandRow('vector.outline-stroke'),
        commandRow('vector.join'),
        fixedRow('resize-center', 'Resize from the center', 'alt', 'drag'),
        fixedRow('resize-proportional', 'Resize proportionally', 'shift', 'drag'),
        fixedRow('resize-crop', 'Resize without the contents', 'mod', 'drag'),
      ],
    ],
  },
  {
    id: 'arrange',
    label: 'Arrange',
    columns: [
      [
        commandRow('object.bring-to-front', 'Bring to front, send to back', 'object.send-to-back'),
        commandRow('object.bring-forward', 'Bring forward, send backward', 'object.send-backward'),
        commandRow('object.group', 'Group and ungroup', 'object.ungroup'),
        commandRow('object.frame-selection'),
        commandRow('object.use-as-mask'),
      ],
      [
        commandRow('arrange.align-left', 'Align left and right', 'arrange.align-right'),
        commandRow('arrange.align-top', 'Align top and bottom', 'arrange.align-bottom'),
        commandRow('arrange.align-horizontal-centers', 'Align centers', 'arrange.align-vertical-centers'),
        commandRow('arrange.distribute-horizontal', 'Distribute spacing', 'arrange.distribute-vertical'),
        commandRow('arrange.tidy-up'),
      ],
      [
        headingRow('Components and layout'),
        commandRow('object.add-auto-layout', 'Add and remove auto layout', 'object.remove-auto-layout'),
        commandRow('object.create-component'),
        commandRow('object.detach-instance'),
      ],
    ],
  },
]

/** Returns the ids by which the settings remember that the user has used a row's shortcuts. */
export const usageIdsOf = (row: ShortcutsRow): readonly string[] =>
  row.kind === 'keys' ? row.commands : row.kind === 'fixed' ? [row.id] : []

/**
 * A row with two commands adds both ids. The zoom row yields view.zoom-in and view.zoom-out, so
 * zooming in alone isn't enough to complete the tab.
 */
const tabUsageIds = (tab: ShortcutTab): string[] => tab.columns.flat().flatMap((row) => usageIdsOf(row))

/**
 * Returns the tab that was completed by the latest shortcut, with that shortcut's position on the tab. `usedBefore` and
 * `usedNow` are the ids of all shortcuts that the user has used.
 */
export function findNewlyCompletedTab(
  usedBefore: readonly string[],
  usedNow: readonly string[],
  tabs: readonly ShortcutTab[],
): { tab: ShortcutTab; from: number } | undefined {
  for (const tab of tabs) {
    const ids = tabUsageIds(tab)
    // Finds the first id that was still unused before. The result is -1 if there is none, so a tab
    // that was already complete isn't reported again.
    const from = ids.findIndex((id) => !usedBefore.includes(id))
    // Suppose object.group was the only unused id on the essential tab. Then from is 5, and once
    // usedNow contains it, every id is used and the tab is returned. A tab with headings only has
    // no ids and is never returned.
    if (ids.length > 0 && from >= 0 && ids.every((id) => usedNow.includes(id))) return { tab, from }
  }
  return undefined
}
