import type { EditorController } from '../../controller/controller.ts'
import { isTimelineEdited } from '../../controller/ui-state.ts'
import { isCanvasCovered } from '../../screen-slots.ts'
import { isAudioFile } from '../../timeline/audio/import-sounds.ts'
import { motionHostOf } from '../../timeline/motion-host.ts'
import { addAudioFiles } from './timeline/TimelinePanel.tsx'

/**
 * Adds audio files to the timeline when the user drops them on the canvas. Ignores drops while the timeline is closed,
 * and drops of other files.
 */
export function attachAudioDrop(ed: EditorController, canvasArea: HTMLElement): () => void {
  const onDrop = (event: DragEvent) => {
    const files = [...(event.dataTransfer?.files ?? [])].filter(isAudioFile)
    if (!files.length || !isTimelineEdited(ed.ui.get()) || isCanvasCovered(ed.ui.get())) return
    const host = motionHostOf(ed)
    const { left, top } = canvasArea.getBoundingClientRect()
    const [under] = ed.engine.hitTest(event.clientX - left, event.clientY - top) ?? []
    const root = (under && ed.engine.motionTimeline(under)?.root) || host.getModel()?.root
    if (!root) return
    event.preventDefault()
    event.stopPropagation()
    void addAudioFiles(ed, files, root, host.playhead.get().timeUs)
  }
  canvasArea.addEventListener('drop', onDrop, { capture: true })
  return () => canvasArea.removeEventListener('drop', onDrop, { capture: true })
}
