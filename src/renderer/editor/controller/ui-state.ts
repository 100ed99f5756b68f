import type { EditorModeId } from '../../../shared/design/tool-groups.ts'

/**
 * The state of the timeline in motion mode. All ids refer to keyframes, animations and sounds in the timeline's model.
 */
export interface MotionUi {
  /** The position of the playhead in microseconds. During playback it is updated only a few times a second. */
  timeUs: number
  /** Whether changing a layer creates keyframes automatically. */
  autoKeyframe: boolean
  playing: boolean
  selectedKeyframes?: readonly string[]
  /** Ids of the selected easings. An easing connects two keyframes and has the id of the second one. */
  selectedSegments?: readonly string[]
  /** Id of the animation whose settings are open. */
  selectedClip?: string | null
  /** Id of the animation whose easing is being edited. */
  clipEasing?: string | null
  selectedAudio?: string | null
}

export type EditorMode = EditorModeId

interface Point {
  x: number
  y: number
}

/** A rectangle on the screen, in CSS pixels of the browser page. */
export interface Place extends Point {
  width: number
  height: number
}

/** The open context menu. Its position is in CSS pixels of the browser page. */
export interface ContextMenuState extends Point {
  /** The layers under the pointer, topmost first. Absent if the menu was opened in a list. */
  layers?: readonly string[]
  /** The ruler on which the menu was opened. */
  ruler?: 'X' | 'Y'
  /** Id of the guide on which the menu was opened. */
  guide?: string
  /** The point of the canvas where the menu was opened; null if it was opened in a list. */
  canvas: Point | null
}

export type FindFilter = 'text' | 'frame' | 'component' | 'instance' | 'image' | 'shape'

export interface FindState {
  query: string
  replaceWith: string
  /** Whether the field for the replacement text is shown. */
  replace: boolean
  /** The types of layers to search for. An empty list means all types. */
  types: readonly FindFilter[]
  /** The index of the current search result; -1 if there is none. */
  at: number
  matchCase: boolean
  wholeWords: boolean
  scope: 'page' | 'all'
}

export type Renaming = { kind: 'layer' | 'page'; id: string } | { kind: 'file' }

/** The page and the starting frame of a prototype that plays in the preview. */
interface PagePreview {
  page: string
  node: string | null
}

/**
 * The state of the editor's user interface, which isn't part of the document. Features add their own fields by
 * declaring them in this interface. If a field is absent, the default of its feature applies.
 */
export interface EditorUiState {
  fileName: string
  /** The current mode; absent means `design`. It may only be changed by `setMode`, which also updates the engine. */
  mode?: EditorMode
  railTab: string
  leftWidth: number
  rightWidth: number
  /** The width of the right panel in Dev Mode. */
  devRightWidth?: number
  socialRightWidth?: number
  devTab?: 'inspect' | 'plugins'
  rightTab: string
  /** Whether all panels, toolbars and overlays are hidden. */
  uiHidden: boolean
  /** Whether the side panels are reduced to two small cards. */
  uiMinimized: boolean
  navMinimized?: boolean
  rulers: boolean
  /** The layer, page or file whose name is being edited in a panel. */
  renaming: Renaming | null
  /** Ids of the open rows in the layers list. */
  expanded: ReadonlySet<string>
  /** The row at which a range selection with Shift-click starts. */
  anchor: string | null
  pageSearch: string | null
  /** The state of the find panel, which replaces the lists of pages and layers while it is open. */
  find?: FindState | null
  shortcutsOpen: boolean
  propertyLabels: boolean
  contextMenu: ContextMenuState | null
  versionDialog: string | null
  placingImages: unknown
  returnToInstance: unknown
  assetsView: string
  assetsClosed: ReadonlySet<string>
  /**
   * The library whose components the assets panel shows, or '' for those of the file. Null means that the panel shows
   * the list of libraries.
   */
  assetsLibrary: string | null
  stylesClosed: ReadonlySet<string>
  variablesOpen: boolean
  publishOpen: boolean
  exportDialog: unknown
  shareOpen: boolean
  /** The open tab of the libraries dialog. `update` is the id of the update that the user is looking at. */
  librariesDialog: { tab: 'libraries' | 'updates'; update?: string } | null
  presenting: { page: string; node?: string | null } | null
  /** The prototype preview that is open next to the canvas. */
  preview: PagePreview | null
  /** The last prototype preview, kept after closing so that it can be opened again. */
  previewKept: PagePreview | null
  memoryUsage?: boolean

  socialView?: string
  socialTimeline?: boolean
  /** The design whose status menu is open, with the position of the button that opened it. */
  statusMenu?: ({ ref: string } & Place) | null
  /**
   * The annotation that is being edited. `ref` is its layer, and `index` its position among the layer's annotations, or
   * -1 for a new annotation.
   */
  annotationEditor?: ({ ref: string; index: number } & Place) | null
  measurementEditor?: ({ id: string; text: string } & Place) | null
  /** If set, only annotations of this category are shown. */
  annotationCategory?: string | null
  /** Whether the user may only view the file. */
  viewOnly?: boolean
  /** Id of the design that is shown alone, without the rest of its page. */
  focus?: string | null
  motion?: MotionUi
  /** Whether the timeline is open in Dev Mode, where it is read-only. */
  devTimeline?: boolean
}

/** Whether the canvas shows the designs as they are at the current time of the timeline. */
export const isTimelineShown = ({ mode, devTimeline, socialTimeline }: EditorUiState): boolean =>
  mode === 'motion' ||
  (mode === 'dev' && devTimeline === true) ||
  (mode === 'social' && socialTimeline === true)

/** Whether the timeline is open and can be edited. In Dev Mode it is read-only. */
export const isTimelineEdited = (ui: EditorUiState): boolean => ui.mode !== 'dev' && isTimelineShown(ui)

/** The initial width of the side panels in px. */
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
