/**
 * The editor's menus: lists of entries for the design system's menus, and what a pick does. A menu's host says
 * where it opens and who has the keyboard afterwards.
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
