import { useMemo } from 'react'
import { isComponentSet, isGroup } from '../../../../shared/document/layer-kinds.ts'
import type { MenuEntry } from '../../../design/index.ts'
import { ContextMenu, useT } from '../../../design/index.ts'
import { COMMANDS_BY_ID, createCommandMenuItem } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { toLayerDetails } from '../../controller/layer-tree.ts'
import type { ContextMenuState } from '../../controller/ui-state.ts'
import { editorLayerIcon } from '../../layers/layer-icons.ts'
import {
  buildMenu,
  canvasMenuWidth,
  createCanvasMenu,
  type LayerUnderPointer,
  removeDisabledEntries,
  runMenuItem,
} from '../../menus/index.ts'

/**
 * Distance between the pointer and the menu, in px. Without it, releasing the button that opened the menu would choose
 * an entry.
 */
const POINTER_GAP = 4

/** Menu entries for each ruler. X is the left ruler, from which vertical guides are dragged, and Y the top one. */
const RULER_MENU = {
  X: ['view.rulers', '-', 'canvas.remove-vertical-guides'],
  Y: ['view.rulers', '-', 'canvas.remove-horizontal-guides'],
}

function describeLayers(ed: EditorController, refs: readonly string[]): LayerUnderPointer[] {
  const nodes = new Map(ed.engine.readNodes(refs).map((node) => [node.guid, node]))
  return refs.flatMap((id) => {
    const node = nodes.get(id)
    if (!node) return []
    const { name, visible: _, locked, ...details } = toLayerDetails(node)
    const icon = editorLayerIcon({
      type: node.type,
      group: isGroup(node),
      ...(isComponentSet(node) ? { stateGroup: true as const } : {}),
      ...details,
    })
    return [{ id, name, locked, icon }]
  })
}

function menuEntriesFor(ed: EditorController, menu: ContextMenuState): MenuEntry[] {
  if (menu.ruler) return removeDisabledEntries(ed, buildMenu(ed, RULER_MENU[menu.ruler], 'ruler.', true))
  if (menu.guide)
    return COMMANDS_BY_ID.has('canvas.remove-guide') ? [createCommandMenuItem(ed, 'canvas.remove-guide')] : []
  return createCanvasMenu(ed, describeLayers(ed, menu.layers ?? []), { row: menu.canvas === null })
}

/** The context menu of the canvas, of its rulers and of rows in the Layers panel. */
export function CanvasContextMenu() {
  const menu = useUi((ui) => ui.contextMenu)
  // The key creates a new menu when the position changes, so that it doesn't keep the state of the previous one.
  return menu && <Menu key={`${menu.x} ${menu.y}`} menu={menu} />
}

function Menu({ menu }: { menu: ContextMenuState }) {
  const t = useT()
  const ed = useEditor()
  const entries = useMemo(() => menuEntriesFor(ed, menu), [ed, menu])
  return (
    <ContextMenu
      context
      label={t('Canvas')}
      at={{ x: menu.x + POINTER_GAP, y: menu.y, flipX: menu.x - POINTER_GAP }}
      entries={entries}
      minWidth={canvasMenuWidth(entries)}
      onSelect={(id) => void runMenuItem(ed, id)}
      onClose={() => {
        ed.ui.set({ contextMenu: null })
        if (!ed.ui.get().renaming) ed.focusCanvas()
      }}
    />
  )
}
