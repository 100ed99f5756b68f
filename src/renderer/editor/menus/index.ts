/**
 * The editor's menus: functions that return their entries, and functions that run the chosen one. The component that
 * shows a menu decides where it opens, and what has the focus afterwards.
 */
export { build, kept, type MenuSpec, type SubmenuSpec, withoutCheck, withoutDisabled } from './build.ts'
export {
  canvasMenu,
  canvasMenuWidth,
  type LayerUnderPointer,
  RESET_PREFIX,
  resetSubmenu,
} from './canvas-menu.ts'
export { type ActionItem, actionItems, BRANCH_COMMANDS, MAIN_MENU_WIDTH, mainMenu } from './main-menu.ts'
export { pageMenu, runPageMenuItem } from './page-menu.ts'
export { runMenuItem } from './run.ts'
