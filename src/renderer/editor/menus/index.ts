/**
 * The editor's menus: functions that return their entries, and functions that run the chosen one. The component that
 * shows a menu decides where it opens, and what has the focus afterwards.
 */
export {
  alwaysShowAll,
  buildMenu,
  type MenuSpec,
  removeCheckMark,
  removeDisabled,
  type SubmenuSpec,
} from './build-menu.ts'
export {
  canvasMenuWidth,
  createCanvasMenu,
  type LayerUnderPointer,
  RESET_PREFIX,
  resetSubmenu,
} from './canvas-menu.ts'
export {
  type ActionItem,
  BRANCH_COMMANDS,
  createMainMenu,
  listActions,
  MAIN_MENU_WIDTH,
} from './main-menu.ts'
export { createPageMenu, runPageMenuItem } from './page-menu.ts'
export { runMenuItem } from './run-menu-item.ts'
