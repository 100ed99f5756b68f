import type { EditorController } from '../../controller/controller.ts'
import { isTimelineShown } from '../../controller/ui-state.ts'
import { isEditable } from '../../input/key-targets.ts'
import { motionHostOf } from '../../timeline/motion-host.ts'

/** How long Space may be held, in ms, to start or stop the animation. Holding it longer is for moving the canvas. */
const MAX_TAP_MS = 300

export function attachPlayShortcut(ed: EditorController, area: HTMLElement): () => void {
  let pressed = 0
  const forgetPress = () => {
    pressed = 0
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.repeat) return
    // ignore Space while the user types a text, which can also be in a field over the canvas, such as that of a comment
    const isTyped = ed.engine.textEdit || isEditable(event.target)
    pressed = event.code === 'Space' && !isTyped ? event.timeStamp : 0
  }
  const onKeyUp = (event: KeyboardEvent) => {
    const tapped = event.code === 'Space' && pressed > 0 && event.timeStamp - pressed < MAX_TAP_MS
    forgetPress()
    if (tapped && isTimelineShown(ed.ui.get())) motionHostOf(ed).toggle()
  }
  area.addEventListener('keydown', onKeyDown, { capture: true })
  area.addEventListener('keyup', onKeyUp, { capture: true })
  area.addEventListener('pointerdown', forgetPress, { capture: true })
  return () => {
    area.removeEventListener('keydown', onKeyDown, { capture: true })
    area.removeEventListener('keyup', onKeyUp, { capture: true })
    area.removeEventListener('pointerdown', forgetPress, { capture: true })
  }
}
