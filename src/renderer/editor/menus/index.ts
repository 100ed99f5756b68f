/**
 * The editor's menus: functions that return their entries, and functions that run the chosen one. The component that
 * shows a menu decides where it opens, and what has the focus afterwards.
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
