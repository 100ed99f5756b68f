import {
  deleteNonLayerSelection,
  type NonLayerSelection,
  nonLayerSelectionsOf,
} from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { isTimelineShown, type MotionUi } from '../../controller/ui-state.ts'
import { isCanvasOutOfUse, isEditable } from '../../input/key-targets.ts'
import { type CopiedLayer, copyKeyframes } from '../../timeline/drags.ts'
import { type MotionHost, motionHostOf } from '../../timeline/motion-host.ts'

/** A patch of the UI state that deselects everything in the timeline. */
export const NO_TIMELINE_SELECTION: Partial<MotionUi> = {
  selectedKeyframes: [],
  selectedSegments: [],
  selectedClip: null,
  clipEasing: null,
  selectedAudio: null,
}

/**
 * Clipboard type under which copying keyframes stores the number of the copy. Keyframes are only pasted if the
 * clipboard still contains this number, because the user may have copied something else since then.
 */
const CLIPBOARD_TYPE = 'application/x-keyframes'
/** The copied keyframes. They are kept when this page opens another file, and can be pasted there. */
let copiedKeyframes: CopiedLayer[] = []
let copyCount = 0

function deleteTimelineSelection(host: MotionHost): void {
  const { selectedKeyframes: ids, selectedClip, selectedAudio } = host.ui
  if (ids?.length) host.run('MOTION_DELETE_KEYFRAMES', { ids })
  else if (selectedClip) host.run('MOTION_REMOVE_ANIMATIONS', { ids: [selectedClip] })
  else if (selectedAudio)
    host.run('MOTION_REMOVE_AUDIO', { root: host.getModel()?.root, ids: [selectedAudio] })
  host.set(NO_TIMELINE_SELECTION)
}

/**
 * Pastes the copied keyframes at the playhead, on the layers that they were copied from. Keyframes of a single layer
 * are pasted on the selected layers instead.
 */
function pasteKeyframes(ed: EditorController, host: MotionHost) {
  const model = host.getModel()
  if (!copiedKeyframes.length || !model) return
  const chosen = ed.selection.filter((ref) => ref !== model.root)
  const one = copiedKeyframes.length === 1 && chosen.length > 0
  const targets = copiedKeyframes.map(({ node, tracks }) => ({ nodes: one ? chosen : [node], tracks }))
  const atUs = host.playhead.get().timeUs
  const pasted = ed.batch('Paste keyframes', () =>
    targets.flatMap(({ nodes, tracks }) =>
      host.runCreateCommand('MOTION_PASTE_KEYFRAMES', { nodes, atUs, clipboard: { tracks } }),
    ),
  )
  if (pasted.length) host.set({ ...NO_TIMELINE_SELECTION, selectedKeyframes: pasted })
}

/**
 * Makes "Delete", copy, cut and paste apply to the selection in the timeline, even if the focus is on the canvas.
 * Returns a function that stops this.
 */
export function attachTimelineEditHandlers(ed: EditorController): () => void {
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  const isForTimeline = ({ target }: Event) =>
    isTimelineShown(ed.ui.get()) &&
    !ed.engine.destroyed &&
    !ed.engine.textEdit &&
    !isEditable(target) &&
    !isCanvasOutOfUse(ed, target)
  const mayEdit = () => ed.ui.get().mode !== 'dev' && !isViewOnly(ed)
  const consumeEvent = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const choice: NonLayerSelection = {
    isSelected() {
      const { selectedKeyframes, selectedSegments, selectedClip, selectedAudio } = ed.ui.get().motion ?? {}
      if (!isTimelineShown(ed.ui.get()) || ed.engine.textEdit) return false
      return !!(selectedKeyframes?.length || selectedSegments?.length || selectedClip || selectedAudio)
    },
    canDelete: () => mayEdit() && !ed.ui.get().motion?.selectedSegments?.length,
    delete: () => deleteTimelineSelection(motionHostOf(ed)),
    deselect: () => motionHostOf(ed).set(NO_TIMELINE_SELECTION),
    // selecting an animation in the timeline also selects its layer, which must not deselect the animation again
    goesWith: (refs) => isTimelineSelectionOnLayers(motionHostOf(ed), refs),
  }
  nonLayerSelectionsOf(ed).add(choice)
  const onCopy = (event: ClipboardEvent) => {
    const host = motionHostOf(ed)
    const ids = host.ui.selectedKeyframes ?? []
    if (!event.clipboardData || !ids.length || !isForTimeline(event)) return
    copiedKeyframes = copyKeyframes(host.getModel()?.layers ?? [], new Set(ids))
    event.clipboardData.setData(CLIPBOARD_TYPE, String(++copyCount))
    if (event.type === 'cut' && mayEdit()) deleteNonLayerSelection(ed)
    consumeEvent(event)
  }
  document.addEventListener('copy', onCopy, options)
  document.addEventListener('cut', onCopy, options)
  document.addEventListener(
    'paste',
    (event) => {
      if (event.clipboardData?.getData(CLIPBOARD_TYPE) !== String(copyCount) || !isForTimeline(event)) return
      if (mayEdit()) pasteKeyframes(ed, motionHostOf(ed))
      consumeEvent(event)
    },
    options,
  )
  return () => {
    end.abort()
    nonLayerSelectionsOf(ed).delete(choice)
  }
}

/** Whether everything that is selected in the timeline belongs to the given layers. */
function isTimelineSelectionOnLayers(host: MotionHost, layerIds: readonly string[]): boolean {
  const { selectedKeyframes = [], selectedSegments = [], selectedClip, selectedAudio } = host.ui
  if (selectedAudio) return false
  const own = (host.getModel()?.layers ?? []).filter(({ node }) => layerIds.includes(node))
  const ids = new Set(
    own.flatMap(({ clips, tracks }) => [
      ...clips.map(({ id }) => id),
      ...tracks.flatMap(({ keyframes }) => keyframes.map(({ id }) => id)),
    ]),
  )
  return [...selectedKeyframes, ...selectedSegments, ...(selectedClip ? [selectedClip] : [])].every((id) =>
    ids.has(id),
  )
}
