/** Of the motion mode. Ids are those of the timeline's model. */
export interface MotionUi {
  /** The playhead; while it plays, a few times a second. */
  timeUs: number
  /** Changes make keyframes by themselves. */
  autoKeyframe: boolean
  playing: boolean
  selectedKeyframes?: readonly string[]
  /** Easings, named by the keyframes that they lead to. */
  selectedSegments?: readonly string[]
  /** The animation whose settings are open, and the one whose easing is. */
  selectedClip?: string | null
  clipEasing?: string | null
  selectedAudio?: string | null
}

export type EditorMode = 'design' | 'dev' | 'draw' | 'motion' | 'social'

interface Point {
  x: number
  y: number
}

/** Where something lies on the screen, in the page's pixels. */
export interface Place extends Point {
  width: number
  height: number
}

/** The menu at the pointer, in the page's pixels. */
export interface ContextMenuState extends Point {
  /** Under the pointer, topmost first; absent when opened on a row of a list. */
  layers?: readonly string[]
  /** Opened on that ruler, or on a guide. */
  ruler?: 'X' | 'Y'
  guide?: string
  /** The point of the canvas; null when opened on a row of a list. */
  canvas: Point | null
}

export type FindFilter = 'text' | 'frame' | 'component' | 'instance' | 'image' | 'shape'

export interface FindState {
  query: string
  replaceWith: string
  /** The row to replace with is shown. */
  replace: boolean
  /** None means all. */
  types: readonly FindFilter[]
  /** The result that one is at; -1 for none. */
  at: number
  matchCase: boolean
  wholeWords: boolean
  scope: 'page' | 'all'
}

export type Renaming = { kind: 'layer' | 'page'; id: string } | { kind: 'file' }

/**
 * What an editor page shows beside the document. Features add keys of their own by declaring them into this
 * interface; an absent key reads as its feature's default.
 */
interface PagePreview {
  page: string
  node: string | null
}

export interface EditorUiState {
  fileName: string
  /** Unset is "design". Changed by `setMode` alone, which also tells the engine. */
  mode?: EditorMode
  railTab: string
  leftWidth: number
  rightWidth: number
  /** In Dev Mode. */
  devRightWidth?: number
  socialRightWidth?: number
  devTab?: 'inspect' | 'plugins'
  rightTab: string
  /** No panel, toolbar or overlay at all. */
  uiHidden: boolean
  /** The panels give way to two small cards. */
  uiMinimized: boolean
  navMinimized?: boolean
  rulers: boolean
  /** Whose name is being edited in a panel. */
  renaming: Renaming | null
  /** Open rows of the layers list. */
  expanded: ReadonlySet<string>
  /** The row a shift-click range starts from. */
  anchor: string | null
  pageSearch: string | null
  /** The find panel's state; it stands in place of pages and layers. */
  find?: FindState | null
  shortcutsOpen: boolean
  propertyLabels: boolean
  contextMenu: ContextMenuState | null
  versionDialog: string | null
  placingImages: unknown
  returnToInstance: unknown
  assetsView: string
  assetsClosed: ReadonlySet<string>
  /** The library whose components the panel shows, '' for the file's own; null for a choice of them. */
  assetsLibrary: string | null
  stylesClosed: ReadonlySet<string>
  variablesOpen: boolean
  publishOpen: boolean
  exportDialog: unknown
  shareOpen: boolean
  /** `update`: the one that is looked at, by its id. */
  librariesDialog: { tab: 'libraries' | 'updates'; update?: string } | null
  presenting: { page: string; node?: string | null } | null
  /** The prototype that plays beside the canvas; `previewKept`: the last one, which waits for being opened again. */
  preview: PagePreview | null
  previewKept: PagePreview | null
  memoryUsage?: boolean

  socialView?: string
  socialTimeline?: boolean
  /** The design whose status is being chosen, and what asked. */
  statusMenu?: ({ ref: string } & Place) | null
  /** A layer's note by its number, -1 for a new one. */
  annotationEditor?: ({ ref: string; index: number } & Place) | null
  measurementEditor?: ({ id: string; text: string } & Place) | null
  /** Only notes of this category show. */
  annotationCategory?: string | null
  /** This person may look at the file, and no more. */
  viewOnly?: boolean
  /** The design that shows alone. */
  focus?: string | null
  motion?: MotionUi
  /** Dev Mode shows the timeline, to look at. */
  devTimeline?: boolean
}

/** Whether designs show as their timeline has them. */
export const isTimelineShown = ({ mode, devTimeline, socialTimeline }: EditorUiState): boolean =>
  mode === 'motion' ||
  (mode === 'dev' && devTimeline === true) ||
  (mode === 'social' && socialTimeline === true)

/** In Dev Mode people only look at it. */
export const isTimelineEdited = (ui: EditorUiState): boolean => ui.mode !== 'dev' && isTimelineShown(ui)

/** Panels are this wide until somebody drags them. */
const PANEL_WIDTH = 240

export function initialUiState(fileName: string): EditorUiState {
  return {
    fileName,
    railTab: 'file',
    leftWidth: PANEL_WIDTH,
    rightWidth: PANEL_WIDTH,
    rightTab: 'design',
    uiHidden: false,
    uiMinimized: false,
    rulers: false,
    renaming: null,
    expanded: new Set(),
    anchor: null,
    pageSearch: null,
    shortcutsOpen: false,
    propertyLabels: false,
    contextMenu: null,
    versionDialog: null,
    placingImages: null,
    returnToInstance: null,
    assetsView: 'grid',
    assetsClosed: new Set(),
    assetsLibrary: null,
    stylesClosed: new Set(),
    variablesOpen: false,
    publishOpen: false,
    exportDialog: false,
    shareOpen: false,
    librariesDialog: null,
    presenting: null,
    preview: null,
    previewKept: null,
  }
}
