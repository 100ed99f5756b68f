/*
 * Works out from an entry's id what to do and reports whether something was done. The checks run
 * in a fixed order: plugins, then the prefixes whose remainder is an argument, then editor
 * commands as the fallback.
 */
import { runEditorCommand } from '../commands/index.ts'
import { resetChanges, resetPropertyValue } from '../components/actions.ts'
import type { EditorController } from '../controller/controller.ts'
import { addButtonHere } from '../links/new-button.ts'
import { runPluginMenuItem } from '../plugins/menus.ts'
import { selectedPosts } from '../social/board.ts'
import { POST_ROW, runPostMenu } from '../social/menu.ts'
import {
  ADD_BUTTON,
  MOVE_TO_PAGE,
  RESET_PREFIX,
  RESET_PROPERTY_PREFIX,
  SELECT_LAYER,
  selectedInstance,
} from './canvas-menu.ts'

/** Runs the chosen entry of the main menu or of the canvas's context menu. Returns whether it did anything. */
export function runMenuItem(ed: EditorController, id: string): boolean {
  if (runPluginMenuItem(ed, id)) return true
  if (id.startsWith(SELECT_LAYER)) {
    ed.engine.setSelection([id.slice(SELECT_LAYER.length)])
    return true
  }
  // The remainder is the id of the target page. The selected layers go to its end, since the index
  // equals its number of children, and are then deselected. If nothing was moved, the result is
  // false and the selection stays.
  if (id.startsWith(MOVE_TO_PAGE)) {
    const page = id.slice(MOVE_TO_PAGE.length)
    const children = ed.engine.readNode(page, { fields: [], childIds: true })?.childIds
    if (!children) return false
    if (ed.engine.moveNodes(ed.selection, page, children.length, { joinSections: true }) === 0) return false
    ed.engine.setSelection([])
    return true
  }
  if (id.startsWith(ADD_BUTTON)) {
    // Any remainder other than 'secondary' gives a primary button.
    const style = id.slice(ADD_BUTTON.length) === 'secondary' ? 'secondary' : 'primary'
    void addButtonHere(ed, style)
    return true
  }
  if (id.startsWith(POST_ROW)) {
    runPostMenu(ed, id.slice(POST_ROW.length), selectedPosts(ed), ed.store.page)
    return true
  }
  // Both kinds of reset need a selected instance and return false without one.
  const instance = selectedInstance(ed)
  if (id.startsWith(RESET_PREFIX))
    return instance !== undefined && resetChanges(ed, instance, id.slice(RESET_PREFIX.length))
  if (id.startsWith(RESET_PROPERTY_PREFIX))
    return instance !== undefined && resetPropertyValue(ed, instance, id.slice(RESET_PROPERTY_PREFIX.length))
  return runEditorCommand(ed, id)
}
