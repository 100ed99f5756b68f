/**
 * The editor's menus. The functions return the entries of a menu, or run the entry that the user has chosen. The
 * component that shows a menu decides where it opens, and which element has the focus afterwards.
 */
export {
  alwaysShowAll,
  buildMenu,
  type MenuSpec,
  removeCheckMark,
  removeDisabledEntries,
  type SubmenuSpec,
} from './build-menu.ts'
export {
  canvasMenuWidth,
  createCanvasMenu,
  createResetSubmenu,
  type LayerUnderPointer,
  RESET_PREFIX,
} from './canvas-menu.ts'
export {
  type ActionItem,
  BRANCH_COMMANDS,
  createMainMenu,
  listSearchableActions,
  MAIN_MENU_WIDTH,
} from './main-menu.ts'
export { createPageMenu, runPageMenuItem } from './page-menu.ts'
export { runMenuItem } from './run-menu-item.ts'
