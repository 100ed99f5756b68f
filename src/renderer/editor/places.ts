import { type EditorUiState, isTimelineShown } from './controller/ui-state.ts'

/**
 * The screen's places and who may stand in them, in the order in which they are drawn.
 *
 * A feature fills a slot by name (`registry.ts`); the frame (`shell/`) reads these tables and never
 * names a feature. An empty slot draws nothing, so that each part of the editor can land alone.
 */
export interface Slot {
  readonly name: string
  /** When the slot is drawn; always, when absent. */
  readonly when?: (ui: EditorUiState) => boolean
  /** While it is drawn it hides the whole canvas. */
  readonly covers?: true
}

const mode = (ui: EditorUiState) => ui.mode ?? 'design'
const seen = (ui: EditorUiState) => !ui.uiHidden

/** Items of the navigation strip at the window's left edge, from the top … */
export const RAIL_TOP = [{ name: 'rail.menu' }, { name: 'rail.tabs' }] as const satisfies readonly Slot[]
/** … and those at its end. */
export const RAIL_END = [
  { name: 'rail.missing-fonts' },
  { name: 'rail.library-updates' },
] as const satisfies readonly Slot[]

/** In place of the file's name at the left panel's top. */
export const FILE_TITLE = [{ name: 'file.title' }] as const satisfies readonly Slot[]

const finds = (ui: EditorUiState) => ui.railTab === 'file' && ui.find != null

/** The first filled slot that applies is the left panel. */
export const LEFT_PANELS = [
  { name: 'left.dev', when: (ui) => mode(ui) === 'dev' && !finds(ui) },
  {
    name: 'left.social-assets',
    when: (ui) => mode(ui) === 'social' && ui.socialView === 'asset' && ui.railTab === 'file',
  },
  { name: 'left.social-agents', when: (ui) => mode(ui) === 'social' && ui.railTab === 'agents' },
  { name: 'left.social-templates', when: (ui) => mode(ui) === 'social' && ui.railTab === 'templates' },
  { name: 'left.panel' },
] as const satisfies readonly Slot[]

/** What the left panel shows for the rail's tabs; a tab whose place is empty isn't offered. */
export const LEFT_TABS = [
  {
    name: 'tab.version',
    when: (ui) => ui.railTab === 'file' && ui.versionDialog === 'history' && ui.historyVersion != null,
  },
  { name: 'tab.find', when: finds },
  { name: 'tab.assets', when: (ui) => ui.railTab === 'assets' },
  { name: 'tab.agents', when: (ui) => ui.railTab === 'agents' },
] as const satisfies readonly Slot[]

/** At the top of every right panel, before its buttons. */
export const HEADER = [
  { name: 'header.agents' },
  { name: 'header.people' },
] as const satisfies readonly Slot[]

/** The first filled slot that applies is the right panel. */
export const RIGHT_PANELS = [
  { name: 'right.versions', when: (ui) => ui.versionDialog === 'history' },
  { name: 'right.comments', when: (ui) => ui.commenting === true },
  { name: 'right.dev', when: (ui) => mode(ui) === 'dev' },
  { name: 'right.social', when: (ui) => mode(ui) === 'social' },
  { name: 'right.design' },
] as const satisfies readonly Slot[]

const social = (ui: EditorUiState) => seen(ui) && mode(ui) === 'social'

/** Drawn over the whole canvas, under the panels; positions are the canvas's CSS pixels. */
export const CANVAS_LAYERS = [
  { name: 'canvas.screen-reader' },
  { name: 'canvas.board-labels', when: social },
  { name: 'canvas.profile', when: social },
  { name: 'canvas.safe-areas', when: social },
  { name: 'canvas.review-pins', when: social },
  { name: 'canvas.agent-placeholders', when: seen },
  { name: 'canvas.dev-measurements', when: (ui) => seen(ui) && mode(ui) === 'dev' },
  { name: 'canvas.image-placer', when: seen },
  { name: 'canvas.image-tools', when: seen },
  { name: 'canvas.eyedropper' },
  { name: 'canvas.comments', when: seen },
  {
    name: 'canvas.version-preview',
    when: (ui) => seen(ui) && ui.versionDialog === 'history' && ui.historyVersion != null,
    covers: true,
  },
] as const satisfies readonly Slot[]

/** Drawn inside the visible part of the canvas, between the panels. */
export const CANVAS_VIEW = [
  { name: 'view.agents' },
  { name: 'view.multiplayer' },
  { name: 'view.health' },
  { name: 'view.empty-board', when: social },
  { name: 'view.social-focus', when: social },
  { name: 'view.brand-library', when: seen },
  { name: 'view.social-table', when: social },
  { name: 'view.focus-bar', when: seen },
  { name: 'view.ready-for-dev', when: seen },
  { name: 'view.rulers', when: seen },
  { name: 'view.help', when: (ui) => seen(ui) && !ui.shortcutsOpen && !isTimelineShown(ui) },
  { name: 'view.minimized-panels', when: (ui) => seen(ui) && ui.uiMinimized },
] as const satisfies readonly Slot[]

/** Over everything; later ones stack above earlier ones. Most show something only when asked to. */
export const OVERLAYS = [
  { name: 'over.toolbar', when: seen },
  { name: 'over.variables', when: (ui) => ui.variablesOpen },
  {
    name: 'over.brands',
    when: (ui) => seen(ui) && ui.railTab === 'brands' && !ui.variablesOpen && mode(ui) !== 'dev',
    covers: true,
  },
  { name: 'over.canvas-menu' },
  { name: 'over.spelling' },
  { name: 'over.shortcuts' },
  { name: 'over.motion', when: seen },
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

const COVERS = ([...CANVAS_LAYERS, ...OVERLAYS] as readonly Slot[]).filter(({ covers }) => covers)

/**
 * Whether something stands over the whole canvas. Keys, the clipboard and menus ask: the layers behind it stay selected,
 * and nobody means them.
 */
export const isCanvasCovered = (ui: EditorUiState): boolean => COVERS.some(({ when }) => when?.(ui) !== false)

/** The bar above the tools: the first filled slot that applies, where no path is being worked on. */
export const TOOL_SETTINGS = [
  { name: 'tool.draw-settings', when: (ui) => mode(ui) === 'draw' },
  { name: 'tool.frame-stepper', when: (ui) => mode(ui) === 'dev' },
  { name: 'tool.image-settings' },
] as const satisfies readonly Slot[]

/** Among the tools themselves. */
export const TOOLBAR_SLOT = [
  { name: 'toolbar.social', when: (ui) => mode(ui) === 'social' },
] as const satisfies readonly Slot[]

/** Beside the editor, also while a file opens: these can't count on an open file. */
export const PAGE = [
  { name: 'page.settings' },
  { name: 'page.idle-warning' },
  { name: 'page.transfers' },
] as const satisfies readonly Slot[]

export type PlaceName = (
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
