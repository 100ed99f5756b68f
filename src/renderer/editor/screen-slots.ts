import { type EditorUiState, isTimelineShown } from './controller/ui-state.ts'

/**
 * A slot of the editor's screen that features can fill with a component. Features refer to slots by name
 * (`registry.ts`), so the code in `shell/` can draw the slots without knowing any feature. The tables below list all
 * slots in the order in which they are drawn. An empty slot draws nothing.
 */
export interface Slot {
  readonly name: string
  /** Whether to draw the slot now. Without this function, it is always drawn. */
  readonly when?: (ui: EditorUiState) => boolean
  /** Whether the slot's content hides the whole canvas. */
  readonly covers?: true
}

const modeOf = (ui: EditorUiState) => ui.mode ?? 'design'
const isUiVisible = (ui: EditorUiState) => !ui.uiHidden

/** Items at the top of the navigation strip, which is at the window's left edge. */
export const RAIL_TOP = [{ name: 'rail.menu' }, { name: 'rail.tabs' }] as const satisfies readonly Slot[]
/** Items at the bottom of the navigation strip. */
export const RAIL_END = [
  { name: 'rail.missing-fonts' },
  { name: 'rail.library-updates' },
] as const satisfies readonly Slot[]

/** Shown instead of the file's name at the top of the left panel. */
export const FILE_TITLE = [{ name: 'file.title' }] as const satisfies readonly Slot[]

const isFindOpen = (ui: EditorUiState) => ui.railTab === 'file' && ui.find != null

/** Slots for the left panel. Only one is drawn: the first that a feature fills and whose `when` returns true. */
export const LEFT_PANELS = [
  { name: 'left.dev', when: (ui) => modeOf(ui) === 'dev' && !isFindOpen(ui) },
  {
    name: 'left.social-assets',
    when: (ui) => modeOf(ui) === 'social' && ui.socialView === 'asset' && ui.railTab === 'file',
  },
  { name: 'left.social-agents', when: (ui) => modeOf(ui) === 'social' && ui.railTab === 'agents' },
  { name: 'left.social-templates', when: (ui) => modeOf(ui) === 'social' && ui.railTab === 'templates' },
  { name: 'left.panel' },
] as const satisfies readonly Slot[]

/** Contents of the left panel for the tabs of the navigation strip. A tab whose slot is empty isn't offered. */
export const LEFT_TABS = [
  {
    name: 'tab.version',
    when: (ui) => ui.railTab === 'file' && ui.versionDialog === 'history' && ui.historyVersion != null,
  },
  { name: 'tab.find', when: isFindOpen },
  { name: 'tab.assets', when: (ui) => ui.railTab === 'assets' },
  { name: 'tab.agents', when: (ui) => ui.railTab === 'agents' },
] as const satisfies readonly Slot[]

/** Shown at the top of every right panel, before its buttons. */
export const HEADER = [
  { name: 'header.agents' },
  { name: 'header.people' },
] as const satisfies readonly Slot[]

/** Slots for the right panel. Only one is drawn: the first that a feature fills and whose `when` returns true. */
export const RIGHT_PANELS = [
  { name: 'right.versions', when: (ui) => ui.versionDialog === 'history' },
  { name: 'right.comments', when: (ui) => ui.commenting === true },
  { name: 'right.dev', when: (ui) => modeOf(ui) === 'dev' },
  { name: 'right.social', when: (ui) => modeOf(ui) === 'social' },
  { name: 'right.design' },
] as const satisfies readonly Slot[]

const isSocialBoardVisible = (ui: EditorUiState) => isUiVisible(ui) && modeOf(ui) === 'social'

/** Drawn over the whole canvas, but under the panels. Their positions are CSS pixels of the canvas. */
export const CANVAS_LAYERS = [
  { name: 'canvas.screen-reader' },
  { name: 'canvas.board-labels', when: isSocialBoardVisible },
  { name: 'canvas.profile', when: isSocialBoardVisible },
  { name: 'canvas.safe-areas', when: isSocialBoardVisible },
  { name: 'canvas.review-pins', when: isSocialBoardVisible },
  { name: 'canvas.agent-placeholders', when: isUiVisible },
  { name: 'canvas.dev-measurements', when: (ui) => isUiVisible(ui) && modeOf(ui) === 'dev' },
  { name: 'canvas.image-placer', when: isUiVisible },
  { name: 'canvas.image-tools', when: isUiVisible },
  { name: 'canvas.eyedropper' },
  { name: 'canvas.comments', when: isUiVisible },
  {
    name: 'canvas.version-preview',
    when: (ui) => isUiVisible(ui) && ui.versionDialog === 'history' && ui.historyVersion != null,
    covers: true,
  },
] as const satisfies readonly Slot[]

/** Drawn over the part of the canvas that no panel covers. */
export const CANVAS_VIEW = [
  { name: 'view.agents' },
  { name: 'view.multiplayer' },
  { name: 'view.health' },
  { name: 'view.empty-board', when: isSocialBoardVisible },
  { name: 'view.social-focus', when: isSocialBoardVisible },
  { name: 'view.brand-library', when: isUiVisible },
  { name: 'view.social-table', when: isSocialBoardVisible },
  { name: 'view.focus-bar', when: isUiVisible },
  { name: 'view.ready-for-dev', when: isUiVisible },
  { name: 'view.rulers', when: isUiVisible },
  { name: 'view.help', when: (ui) => isUiVisible(ui) && !ui.shortcutsOpen && !isTimelineShown(ui) },
  { name: 'view.minimized-panels', when: (ui) => isUiVisible(ui) && ui.uiMinimized },
] as const satisfies readonly Slot[]

/**
 * Drawn in front of everything else, with the last one at the front. Most of them are empty until the user opens
 * something, such as a menu.
 */
export const OVERLAYS = [
  { name: 'over.toolbar', when: isUiVisible },
  { name: 'over.variables', when: (ui) => ui.variablesOpen },
  {
    name: 'over.brands',
    when: (ui) => isUiVisible(ui) && ui.railTab === 'brands' && !ui.variablesOpen && modeOf(ui) !== 'dev',
    covers: true,
  },
  { name: 'over.canvas-menu' },
  { name: 'over.spelling' },
  { name: 'over.shortcuts' },
  { name: 'over.motion', when: isUiVisible },
  { name: 'over.social' },
  { name: 'over.social-template' },
  { name: 'over.social-convert' },
  { name: 'over.actions' },
  { name: 'over.ai' },
  { name: 'over.plugins' },
  { name: 'over.versions' },
  { name: 'over.libraries' },
  { name: 'over.export' },
  { name: 'over.vuzir-images' },
  { name: 'over.image-tools' },
  { name: 'over.presenting', when: (ui) => ui.presenting !== null, covers: true },
  { name: 'over.inline-preview' },
  { name: 'over.share' },
  { name: 'over.links' },
  { name: 'over.grid-tracks' },
  { name: 'over.annotations' },
  { name: 'over.canvas-windows' },
  { name: 'over.commands' },
  { name: 'over.dev-status' },
  { name: 'over.visual-search' },
  { name: 'over.code-connect' },
  { name: 'over.branching' },
  { name: 'over.rename-layers' },
] as const satisfies readonly Slot[]

const COVERING_SLOTS = ([...CANVAS_LAYERS, ...OVERLAYS] as readonly Slot[]).filter(({ covers }) => covers)

/**
 * Whether something hides the whole canvas. The layers behind it stay selected, so keyboard shortcuts, the clipboard
 * and menus check this before they act on the selection.
 */
export const isCanvasCovered = (ui: EditorUiState): boolean =>
  COVERING_SLOTS.some(({ when }) => when?.(ui) !== false)

/**
 * Slots for the bar above the toolbar. Only one is drawn: the first that a feature fills and whose `when` returns true.
 * While the user edits a path, none is.
 */
export const TOOL_SETTINGS = [
  { name: 'tool.draw-settings', when: (ui) => modeOf(ui) === 'draw' },
  { name: 'tool.frame-stepper', when: (ui) => modeOf(ui) === 'dev' },
  { name: 'tool.image-settings' },
] as const satisfies readonly Slot[]

/** Shown in the toolbar, among the tools. */
export const TOOLBAR_SLOT = [
  { name: 'toolbar.social', when: (ui) => modeOf(ui) === 'social' },
] as const satisfies readonly Slot[]

/** Shown next to the editor, even while a file is still opening. These components can't rely on an open file. */
export const PAGE = [
  { name: 'page.settings' },
  { name: 'page.idle-warning' },
  { name: 'page.transfers' },
] as const satisfies readonly Slot[]

export type SlotName = (
  | typeof RAIL_TOP
  | typeof RAIL_END
  | typeof FILE_TITLE
  | typeof LEFT_PANELS
  | typeof LEFT_TABS
  | typeof HEADER
  | typeof RIGHT_PANELS
  | typeof CANVAS_LAYERS
  | typeof CANVAS_VIEW
  | typeof OVERLAYS
  | typeof TOOL_SETTINGS
  | typeof TOOLBAR_SLOT
  | typeof PAGE
)[number]['name']
