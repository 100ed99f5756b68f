import type { EditorController } from './controller.ts'
import { type EditorMode, type EditorUiState, isTimelineShown } from './ui-state.ts'

/** The modes that design files offer, in the order of the mode switch. */
export const DESIGN_FILE_MODES: readonly EditorMode[] = ['design', 'draw', 'motion', 'dev', 'social']
/** The modes that social files offer, in the order of the mode switch. */
export const SOCIAL_FILE_MODES: readonly EditorMode[] = ['social', 'design']

const MOTION_START: NonNullable<EditorUiState['motion']> = { timeUs: 0, autoKeyframe: false, playing: false }

export const modeOf = (ed: Pick<EditorController, 'ui'>): EditorMode => ed.ui.get().mode ?? 'design'
export const isSocialFile = (ed: Pick<EditorController, 'source'>): boolean => ed.source.editorType === 'buzz'

/**
 * Functions that features register to decide what the engine shows in the current mode, such as annotations. If two
 * features provide the same function, the last registered one is used.
 */
export interface ModeProviders {
  annotationsShown?: (ed: EditorController) => boolean
  motionLayerOn?: (ed: EditorController) => boolean
  /** Whether the user may only view the file. */
  viewOnly?: (ed: EditorController) => boolean
  closeFocus?: (ed: EditorController) => void
}
const providers: ModeProviders = {}
export const isViewOnly = (ed: EditorController): boolean => Boolean(providers.viewOnly?.(ed))
export function provideForModes(given: ModeProviders): void {
  Object.assign(providers, given)
}

/** Changes the mode. All other code has to use this function, because it also updates the engine. */
export function setMode(ed: EditorController, mode: EditorMode): void {
  if (mode === modeOf(ed) || (isSocialFile(ed) && !SOCIAL_FILE_MODES.includes(mode))) return
  const { focus, motion = MOTION_START, railTab } = ed.ui.get()
  if (focus && mode !== 'dev') providers.closeFocus?.(ed)
  ed.ui.set({
    mode,
    motion: mode === 'motion' ? motion : { ...motion, playing: false },
    railTab: railTabForMode(mode, railTab, isSocialFile(ed)),
    socialTimeline: false,
    statusMenu: null,
    annotationEditor: null,
    measurementEditor: null,
  })
  applyModeToEngine(ed)
  ed.focusCanvas()
}

function railTabForMode(mode: EditorMode, tab: string, socialFile: boolean): string {
  if (mode === 'social') return socialFile && tab && tab !== 'file' ? tab : 'agents'
  return tab === 'templates' ? 'file' : tab
}

const VIEWER_TOOLS: readonly string[] = ['MOVE', 'HAND', 'COMMENT']

/** Applies the current mode and related UI settings to the engine. */
export function applyModeToEngine(ed: EditorController): void {
  const { engine } = ed
  if (engine.destroyed) return
  const { mode, annotationCategory, motion = MOTION_START } = ed.ui.get()
  const dev = mode === 'dev'
  const viewOnly = isViewOnly(ed)
  if (Boolean(ed.ui.get().viewOnly) !== viewOnly) {
    ed.ui.set({ viewOnly })
    // if the user has lost the right to edit while a drawing tool is active, switch to the move tool
    if (viewOnly && !VIEWER_TOOLS.includes(ed.store.tool)) ed.setTool('MOVE')
  }
  engine.setViewerMode(dev || viewOnly, { devEdits: !viewOnly, inspect: dev })
  engine.setAnnotationView(providers.annotationsShown?.(ed) ?? dev, dev)
  engine.setAnnotationFilter(annotationCategory ?? null)
  const on = providers.motionLayerOn?.(ed) ?? isTimelineShown(ed.ui.get())
  engine.setMotion({ on, root: null, timeUs: motion.timeUs, autoKeyframe: motion.autoKeyframe })
  ed.store.invalidateAllNodes()
  refreshWhileTimelineIsOn(ed, on)
}

const motionWatches = new WeakMap<EditorController, () => void>()

/**
 * While the timeline is on, marks all cached layer records as outdated after every change. Any change of the document
 * or the animations can then change the values of any layer.
 */
function refreshWhileTimelineIsOn(ed: EditorController, isTimelineOn: boolean) {
  const watching = motionWatches.get(ed)
  if (isTimelineOn === Boolean(watching)) return
  if (watching) {
    watching()
    motionWatches.delete(ed)
    return
  }
  const refresh = () => ed.store.invalidateAllNodes()
  const offs = [ed.engine.on('DOCUMENT_CHANGED', refresh), ed.engine.on('MOTION_CHANGED', refresh)]
  motionWatches.set(ed, () => offs.forEach((off) => void off()))
}
