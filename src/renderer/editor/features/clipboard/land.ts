import { messageAt } from '../../../../shared/clipboard/index.ts'
import { encodeMessage, type Message } from '../../../../shared/schema/index.ts'
import type { EditorController, PasteMode } from '../../controller/controller.ts'
import { pageBounds } from '../../controller/geometry.ts'
import { frameAt } from '../../controller/placing.ts'

/** Puts pasted layers into the document; they become the selection. Answers how many came in at the top. */
export function pasteInto(ed: EditorController, message: Message, mode: PasteMode | null): number {
  const count = land(ed, message, mode)
  ed.focusCanvas()
  return count
}

function land(ed: EditorController, message: Message, mode: PasteMode | null): number {
  const { engine } = ed
  if (!mode) return engine.pasteKiwi(encodeMessage(message))
  if (mode.mode === 'point') {
    const { x, y, zoom } = engine.getCamera()
    const frame = frameAt(ed, mode.x * zoom + x, mode.y * zoom + y)
    engine.setSelection(frame ? [frame] : [])
    return at(ed, message, mode)
  }
  const selection = ed.selection
  const box = pageBounds(ed, selection)
  if (!box) return engine.pasteKiwi(encodeMessage(message))
  return mode.mode === 'over' ? at(ed, message, box) : replace(ed, message, selection)
}

const at = (ed: EditorController, message: Message, point: { x: number; y: number }) =>
  ed.engine.pasteKiwi(encodeMessage(messageAt(message, point)), { inPlace: true })

/** Every selected layer gives way to a copy at its place and in its order. */
function replace(ed: EditorController, message: Message, selection: readonly string[]): number {
  const { engine } = ed
  return ed.batch('Paste to replace', () => {
    const made: string[] = []
    for (const ref of selection) {
      const parent = ed.store.readNode(ref)?.parentIndex?.guid
      const box = pageBounds(ed, [ref])
      if (!parent || !box) continue
      // a variant stays one only where it is pasted into its set
      engine.setSelection(engine.readNode(parent)?.isStateGroup ? [parent] : [])
      if (at(ed, message, box) === 0) continue
      const copies = engine.getSelection().refs
      const siblings = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
      const index = siblings.filter((id) => !copies.includes(id)).indexOf(ref)
      // a component's instance can't go into it: what was there stays
      if (engine.moveNodes(copies, parent, index) === 0) {
        engine.setSelection(copies)
        engine.command('DELETE')
        continue
      }
      engine.setSelection([ref])
      engine.command('DELETE')
      made.push(...copies)
    }
    engine.setSelection(made)
    return made.length
  })
}
