/*
 * Draws the tool buttons for vector editing from a static table, plus a "More" button that opens a
 * menu with further tools. The active tool is read from the store of `ed.vector`, and buttons and
 * menu both change it through `choose`, so the highlighted button follows the store and not the
 * click. The only local state is the position of the menu, which also tells whether it's open.
 */
import { useRef, useState } from 'react'
import type { VectorTool } from '../../../../../engine/index.ts'
import { formatShortcut } from '../../../../shared/design/keys.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { useLocale } from '../../../boot/locale.ts'
import {
  ContextMenu,
  IconButton,
  type IconName,
  type MenuEntry,
  Toolbar,
  ToolbarDivider,
  ToolTextButton,
  useT,
} from '../../../design/index.ts'
import { useEditor, useStoreSlice } from '../../controller/hooks.ts'

interface Tool {
  id: VectorTool
  /**
   * English text that is both the key for the translation and the key in `VECTOR_TOOL_WIDTH`.
   * Change it in both places, or the button loses its fixed width.
   */
  label: string
  icon: IconName
  shortcut: string
}

/**
 * Each inner list is drawn as one run of buttons, with a divider before every list but the first.
 * The first tool's id is the key of that divider, so a tool may appear in one list only.
 */
const VECTOR_TOOL_GROUPS: readonly (readonly Tool[])[] = [
  [
    { id: 'MOVE', label: 'Move', icon: '24.move', shortcut: 'V' },
    { id: 'LASSO', label: 'Lasso', icon: '24.lasso', shortcut: 'Q' },
  ],
  [
    { id: 'PEN', label: 'Pen', icon: '24.pen', shortcut: 'P' },
    { id: 'BEND', label: 'Bend', icon: '24.bend', shortcut: formatShortcut(['shift', 'b']) },
    { id: 'CUT', label: 'Cut', icon: '24.scissors', shortcut: 'C' },
    { id: 'ERASE', label: 'Erase', icon: '24.eraser', shortcut: 'E' },
  ],
  [{ id: 'PAINT_BUCKET', label: 'Paint', icon: '24.paint-bucket', shortcut: 'B' }],
]
/**
 * Widths of the buttons in px, by their English label. Fixed widths keep the toolbar from shifting when another tool is
 * selected. In other languages, buttons are as wide as their labels.
 */
const VECTOR_TOOL_WIDTH: Readonly<Record<string, number>> = {
  Move: 68,
  Lasso: 68,
  Pen: 60,
  Bend: 66,
  Cut: 60,
  Erase: 68,
  Paint: 68,
  More: 78,
}
/**
 * The tools that have no button of their own. The "More" button is shown as active while one of
 * them is selected, so this list must match the entries of `moreVectorToolsMenu`.
 */
const MORE_TOOLS: readonly VectorTool[] = ['SHAPE_BUILDER', 'VARIABLE_WIDTH']

/**
 * The id of each entry must be a `VectorTool`, because the toolbar casts the chosen id and passes
 * it straight to `setTool`. The entries are built again on each render while the menu is open, so
 * the checked one follows the active tool.
 */
function moreVectorToolsMenu(activeTool: VectorTool, canVaryWidth: boolean): MenuEntry[] {
  return [
    {
      id: 'SHAPE_BUILDER',
      label: t('Shape builder'),
      icon: '24.shape-builder',
      shortcut: 'M',
      radio: true,
      checked: activeTool === 'SHAPE_BUILDER',
    },
    {
      id: 'VARIABLE_WIDTH',
      label: t('Variable width'),
      icon: '24.variable-width',
      shortcut: formatShortcut(['shift', 'w']),
      radio: true,
      checked: activeTool === 'VARIABLE_WIDTH',
      disabled: !canVaryWidth,
    },
  ]
}

/** The toolbar that is shown while the user edits a vector path. */
export function VectorToolbar() {
  const t = useT()
  const ed = useEditor()
  const english = useLocale() === 'en'
  const tool = useStoreSlice(ed.vector.state, (state) => state.tool)
  const variableWidth = useStoreSlice(ed.vector.state, (state) => state.variableWidth)
  const moreButton = useRef<HTMLButtonElement>(null)
  // Null means that the menu is closed. `aria-expanded` is derived from this too.
  const [menuPosition, setAt] = useState<{ x: number; y: number } | null>(null)
  // The click leaves the focus on the button or in the menu, so it's handed back to the canvas
  // after the tool is set.
  const choose = (id: VectorTool) => {
    ed.vector.setTool(id)
    ed.focusCanvas()
  }
  const toggle = () => {
    // Measured on each opening, because the button moves with the window size and the label
    // widths. With the button's left edge at 100 and its top at 700, the menu is placed at x 89, y
    // 684. If the menu is already open, or the button isn't mounted, the position becomes null.
    const box = moreButton.current?.getBoundingClientRect()
    setAt(menuPosition || !box ? null : { x: box.left - 11, y: box.top - 16 })
  }
  return (
    <Toolbar secondary label={t('Vector edit tools')}>
      {VECTOR_TOOL_GROUPS.map((group, i) => [
        i > 0 && <ToolbarDivider key={group[0]?.id} />,
        ...group.map(({ id, label, icon, shortcut }) => (
          <ToolTextButton
            key={id}
            icon={icon}
            label={t(label)}
            shortcut={shortcut}
            active={tool === id}
            disabled={!ed.vector.hasTool(id)}
            width={english ? VECTOR_TOOL_WIDTH[label] : undefined}
            onSelect={() => choose(id)}
          />
        )),
      ])}
      <ToolbarDivider />
      <ToolTextButton
        ref={moreButton}
        icon="24.more"
        label={t('More')}
        chevron
        active={MORE_TOOLS.includes(tool)}
        width={english ? VECTOR_TOOL_WIDTH.More : undefined}
        aria-haspopup="menu"
        aria-expanded={menuPosition !== null}
        onSelect={toggle}
      />
      {menuPosition && (
        <ContextMenu
          at={menuPosition}
          above
          flush
          label={t('Vector editing tools')}
          minWidth={189}
          ignore={moreButton}
          entries={moreVectorToolsMenu(tool, variableWidth && ed.vector.hasTool('VARIABLE_WIDTH'))}
          onSelect={(id) => choose(id as VectorTool)}
          onClose={() => setAt(null)}
        />
      )}
      <ToolbarDivider />
      <IconButton
        icon="24.close.small"
        label={t('Close')}
        onClick={() => {
          // Ends vector editing first, then gives the focus to the canvas, like the other actions
          // here.
          ed.vector.end()
          ed.focusCanvas()
        }}
      />
    </Toolbar>
  )
}
