/*
 * Sends a chosen entry to the code that handles it, judging by its id alone. Ids with a known
 * prefix carry their argument in the rest of the string, such as a layer or a page; whatever
 * matches no prefix is run as an editor command.
 */
import { runEditorCommand } from '../commands/index.ts'
import { resetOverrides, resetPropertyValue } from '../components/actions.ts'
import type { EditorController } from '../controller/controller.ts'
import { addButtonAtContextMenu } from '../links/new-button.ts'
import { runPluginMenuItem } from '../plugins/menus.ts'
import { selectedPosts } from '../social/board.ts'
import { POST_MENU_PREFIX, runPostMenuEntry } from '../social/post-menu.ts'
import {
  ADD_BUTTON_PREFIX,
  MOVE_TO_PAGE_PREFIX,
  RESET_PREFIX,
  RESET_PROPERTY_PREFIX,
  SELECT_LAYER_PREFIX,
  selectedInstance,
} from './canvas-menu.ts'

/** Runs the chosen entry of the main menu or of the canvas's context menu. Returns whether it did anything. */
export function runMenuItem(ed: EditorController, itemId: string): boolean {
  // Plugins are asked first, and the rest is tried only if they don't claim the id.
  if (runPluginMenuItem(ed, itemId)) return true
  if (itemId.startsWith(SELECT_LAYER_PREFIX)) {
    ed.engine.setSelection([itemId.slice(SELECT_LAYER_PREFIX.length)])
    return true
  }
  if (itemId.startsWith(MOVE_TO_PAGE_PREFIX)) {
    const page = itemId.slice(MOVE_TO_PAGE_PREFIX.length)
    // The child count serves as the index, which puts the moved layers behind the page's existing
    // children. A page that can't be read ends the attempt.
    const children = ed.engine.readNode(page, { fields: [], childIds: true })?.childIds
    if (!children) return false
    if (ed.engine.moveNodes(ed.selection, page, children.length, { joinSections: true }) === 0) return false
    // Cleared only after a successful move; a failed one leaves the selection alone.
    ed.engine.setSelection([])
    return true
  }
  if (itemId.startsWith(ADD_BUTTON_PREFIX)) {
    const style = itemId.slice(ADD_BUTTON_PREFIX.length) === 'secondary' ? 'secondary' : 'primary'
    void addButtonAtContextMenu(ed, style)
    return true
  }
  if (itemId.startsWith(POST_MENU_PREFIX)) {
    runPostMenuEntry(ed, itemId.slice(POST_MENU_PREFIX.length), selectedPosts(ed), ed.store.page)
    return true
  }
  const instance = selectedInstance(ed)
  if (itemId.startsWith(RESET_PREFIX))
    return instance !== undefined && resetOverrides(ed, instance, itemId.slice(RESET_PREFIX.length))
  if (itemId.startsWith(RESET_PROPERTY_PREFIX))
    return (
      instance !== undefined && resetPropertyValue(ed, instance, itemId.slice(RESET_PROPERTY_PREFIX.length))
    )
  return runEditorCommand(ed, itemId)
}
