/*
 * Makes deleting, copying, cutting and pasting act on the timeline's selection. attachChosen
 * registers a choice with the editor's commands, through which deletion runs, and listens for
 * clipboard events on the document before other handlers get them. Copied keyframes stay in this
 * module, while the system's clipboard carries just a mark with a number that tells whether they
 * are still the latest copy.
 */
import { type Choice, choicesOf, deleteBeside } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { isTimelineShown, type MotionUi } from '../../controller/ui-state.ts'
import { isEditable, isOffCanvas } from '../../input/targets.ts'
import { type CopiedLayer, copyKeyframes } from '../../timeline/drags.ts'
import { type MotionHost, motionHostOf } from '../../timeline/host.ts'

/** What is selected in the timeline is what "Delete", copy and paste mean, wherever the keyboard is. */

export const NOTHING_CHOSEN: Partial<MotionUi> = {
  selectedKeyframes: [],
  selectedSegments: [],
  selectedClip: null,
  clipEasing: null,
  selectedAudio: null,
}

/** Says on the system's clipboard that the page's copied keyframes are the last thing copied. */
const MARK = 'application/x-keyframes'
/** One copy for the page: keyframes go from file to file with it. */
let copied: CopiedLayer[] = []
/**
 * Goes up with each copy and is written into the mark. After a second copy the number is 2, so a
 * clipboard that still holds 1 no longer matches.
 */
let copies = 0

/**
 * Deletes one kind of thing at a time: keyframes come before a clip, and a clip before audio.
 */
function deleteChosen(host: MotionHost): void {
  const { selectedKeyframes: ids, selectedClip, selectedAudio } = host.ui
  if (ids?.length) host.run('MOTION_DELETE_KEYFRAMES', { ids })
  else if (selectedClip) host.run('MOTION_REMOVE_ANIMATIONS', { ids: [selectedClip] })
  else if (selectedAudio)
    host.run('MOTION_REMOVE_AUDIO', { root: host.getModel()?.root, ids: [selectedAudio] })
  // Cleared afterwards, so that the selection doesn't keep ids of things that are gone.
  host.set(NOTHING_CHOSEN)
}

/** At the playhead, on the layers that they are from; those of one layer go to the selected ones. */
function pasteKeyframes(ed: EditorController, host: MotionHost) {
  const model = host.getModel()
  if (!copied.length || !model) return
  // The timeline's root isn't a target, even if it is selected.
  const chosen = ed.selection.filter((ref) => ref !== model.root)
  // Keyframes of one layer with three layers selected are pasted onto all three. Keyframes of two
  // layers return to those two, whatever is selected.
  const one = copied.length === 1 && chosen.length > 0
  const targets = copied.map(({ node, tracks }) => ({ nodes: one ? chosen : [node], tracks }))
  const atUs = host.playhead.get().timeUs
  // The batch makes one undo step of all layers, and collects the ids of the new keyframes.
  const pasted = ed.batch('Paste keyframes', () =>
    targets.flatMap(({ nodes, tracks }) =>
      host.create('MOTION_PASTE_KEYFRAMES', { nodes, atUs, clipboard: { tracks } }),
    ),
  )
  // Selects what was pasted in place of the earlier selection. If nothing was created, the
  // selection stays.
  if (pasted.length) host.set({ ...NOTHING_CHOSEN, selectedKeyframes: pasted })
}

export function attachChosen(ed: EditorController): () => void {
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  // The listeners are on the document and see every clipboard event, so this leaves those alone
  // that belong to text editing, input fields or places off the canvas.
  const isOurs = ({ target }: Event) =>
    isTimelineShown(ed.ui.get()) &&
    !ed.engine.destroyed &&
    !ed.engine.textEdit &&
    !isEditable(target) &&
    !isOffCanvas(ed, target)
  const mayEdit = () => ed.ui.get().mode !== 'dev' && !isViewOnly(ed)
  const take = (event: Event) => {
    event.preventDefault()
    // Keeps other listeners, including later ones on the document, from handling the same event a
    // second time.
    event.stopImmediatePropagation()
  }
  const choice: Choice = {
    isChosen() {
      const { selectedKeyframes, selectedSegments, selectedClip, selectedAudio } = ed.ui.get().motion ?? {}
      if (!isTimelineShown(ed.ui.get()) || ed.engine.textEdit) return false
      return !!(selectedKeyframes?.length || selectedSegments?.length || selectedClip || selectedAudio)
    },
    // Selected segments can't be deleted, so they block deletion even though they count as chosen.
    canDelete: () => mayEdit() && !ed.ui.get().motion?.selectedSegments?.length,
    delete: () => deleteChosen(motionHostOf(ed)),
    leave: () => motionHostOf(ed).set(NOTHING_CHOSEN),
    // a clip brings the selection of its layer along
    goesWith: (refs) => isOfLayers(motionHostOf(ed), refs),
  }
  choicesOf(ed).add(choice)
  const onCopy = (event: ClipboardEvent) => {
    const host = motionHostOf(ed)
    const ids = host.ui.selectedKeyframes ?? []
    // Without selected keyframes the event passes on, so that layers can be copied as usual.
    if (!event.clipboardData || !ids.length || !isOurs(event)) return
    // Has to happen before a cut deletes the keyframes, as they are read from the model.
    copied = copyKeyframes(host.getModel()?.layers ?? [], new Set(ids))
    event.clipboardData.setData(MARK, String(++copies))
    // Where editing isn't allowed, cutting just copies.
    if (event.type === 'cut' && mayEdit()) deleteBeside(ed)
    take(event)
  }
  document.addEventListener('copy', onCopy, options)
  document.addEventListener('cut', onCopy, options)
  document.addEventListener(
    'paste',
    (event) => {
      // Copying something else replaces the clipboard and with it the mark, so the paste is left
      // to the other handlers.
      if (event.clipboardData?.getData(MARK) !== String(copies) || !isOurs(event)) return
      // The event is taken even if nothing may be edited, so that no other handler pastes instead.
      if (mayEdit()) pasteKeyframes(ed, motionHostOf(ed))
      take(event)
    },
    options,
  )
  return () => {
    // Removes all three listeners at once through their shared signal.
    end.abort()
    choicesOf(ed).delete(choice)
  }
}

/** What is selected in the timeline lies on these layers alone. */
function isOfLayers(host: MotionHost, refs: readonly string[]): boolean {
  const { selectedKeyframes = [], selectedSegments = [], selectedClip, selectedAudio } = host.ui
  // Audio belongs to the timeline's root and not to a layer.
  if (selectedAudio) return false
  const own = (host.getModel()?.layers ?? []).filter(({ node }) => refs.includes(node))
  const ids = new Set(
    own.flatMap(({ clips, tracks }) => [
      ...clips.map(({ id }) => id),
      ...tracks.flatMap(({ keyframes }) => keyframes.map(({ id }) => id)),
    ]),
  )
  // A single id outside these layers makes the answer false. With nothing selected it is true.
  return [...selectedKeyframes, ...selectedSegments, ...(selectedClip ? [selectedClip] : [])].every((id) =>
    ids.has(id),
  )
}
