import type { ViewOptions } from '../../../../engine/index.ts'
import { onLocaleChange } from '../../../shared/i18n/index.ts'
import { runCleanups } from '../run-cleanups.ts'
import type { EditorController } from './controller.ts'
import { type PreferenceKey, preferenceValue } from './preferences.ts'
import type { EditorUiState } from './ui-state.ts'

declare module './ui-state.ts' {
  interface EditorUiState {
    pixelGrid?: boolean
    outlines?: boolean
    layoutGuides?: boolean
    showSlices?: boolean
    pixelPreview?: 0 | 1 | 2
    frameOutlines?: boolean
    maskOutlines?: boolean
    outlineHiddenLayers?: boolean
    outlineObjectBounds?: boolean
    /** Whether links between frames are shown on the canvas while the user edits a prototype. Absent means yes. */
    prototypingInfo?: boolean
  }
}

/** Preferences that are also passed on to the engine. */
const ENGINE_PREFERENCES = [
  'snapToPixelGrid',
  'snapToGeometry',
  'snapToObjects',
  'keepToolSelected',
  'showDimensions',
  'flipWhileResizing',
  'keyboardZoomsIntoSelection',
  'invertZoom',
  'scrollWheelZoom',
  'rightDragPan',
  'highlightOnHover',
  'hideCanvasUI',
  'renameDuplicatedLayers',
  'smartQuotes',
  'rotateWithArrows',
  'ctrlClickMenus',
] as const satisfies readonly PreferenceKey[]

/** Whether the user is editing a prototype, so that the canvas can show the links between frames. */
export const isPrototyping = ({ mode = 'design', rightTab, uiHidden }: EditorUiState): boolean =>
  mode === 'design' && rightTab === 'prototype' && !uiHidden

export function toViewOptions(ui: EditorUiState): ViewOptions {
  return {
    ...Object.fromEntries(ENGINE_PREFERENCES.map((key) => [key, preferenceValue(ui, key)])),
    pixelGrid: ui.pixelGrid !== false,
    layoutGuides: ui.layoutGuides !== false,
    showSlices: ui.showSlices !== false,
    outlines: ui.outlines === true,
    rulers: ui.rulers === true,
    pixelPreview: ui.pixelPreview ?? 0,
    frameOutlines: ui.frameOutlines === true,
    maskOutlines: ui.maskOutlines === true,
    outlineHiddenLayers: ui.outlineHiddenLayers === true,
    outlineObjectBounds: ui.outlineObjectBounds === true,
    assetChrome: ui.mode === 'social',
    prototypeLinks: isPrototyping(ui) && ui.prototypingInfo !== false,
  }
}

/** Passes view options on to the engine, now and whenever they change in the UI state. */
export function syncViewOptions(ed: EditorController): () => void {
  let sent = ''
  const send = () => {
    const options = toViewOptions(ed.ui.get())
    const key = JSON.stringify(options)
    if (key === sent || ed.engine.destroyed) return
    sent = key
    ed.engine.setViewOptions(options)
  }
  send()
  const ends = [
    ed.ui.subscribe(send),
    // the engine draws some text itself, so set the view options again to redraw the canvas in the new language
    onLocaleChange(() => {
      sent = ''
      send()
    }),
  ]
  return () => runCleanups(ends)
}
