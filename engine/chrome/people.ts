/*
 * Paints the overlay for the other people in a document, then the local user's own chat bubble.
 * For each peer, it outlines the selected layers that are on the shown page and in focus, then
 * draws an arrow and a label at the peer's pointer. Pointer positions are converted to screen
 * coordinates first, so the offsets of the label are added in screen units.
 */
import { pageOf } from '../doc/layers.ts'
import { isInFocus } from '../input/pick.ts'
import type { CanvasPen } from './pen.ts'

/** Other people's selections, pointers and what they say. */
export function drawPeople(pen: CanvasPen) {
  const it = pen.instance
  for (const peer of it.peers) {
    for (const ref of peer.selection) {
      const layer = it.doc.layer(ref)
      if (layer && pageOf(layer) === it.shownPage && isInFocus(it, layer))
        pen.outline(it.doc.pageMatrix(layer), layer.laid.size, peer.color, 1)
    }
    if (!peer.cursor) continue
    const { x, y } = it.toScreen(peer.cursor.x, peer.cursor.y)
    drawPointer(pen, x, y, peer.color)
    const said = peer.chat
    const text = said || peer.name
    if (!text) continue
    const width = pen.measure(text, 11) + 16
    // A chat message gets radius 11, half the height of 22, so its ends are round. A name gets 4.
    pen.rect({ x: x + 12, y: y + 16, width, height: 22 }, peer.color, null, said ? 11 : 4)
    pen.text(text, x + 20, Math.round(y) + 31, '#ffffff', 11)
  }
  if (it.chat) {
    const at = it.input?.last
    if (!at) return
    const width = Math.max(40, pen.measure(it.chat, 11) + 16)
    pen.rect({ x: at.x + 12, y: at.y + 16, width, height: 22 }, 'selection', null, 11)
    pen.text(it.chat, at.x + 20, Math.round(at.y) + 31, '#ffffff', 11)
  }
}

function drawPointer(pen: CanvasPen, x: number, y: number, color: string) {
  const { canvas, kit } = pen
  const points = [0, 0, 0, 15, 4.2, 11.4, 7, 17, 9.6, 15.8, 6.9, 10.3, 12, 10.3]
  const path = kit.Path.MakeFromCmds([
    kit.MOVE_VERB,
    x,
    y,
    ...Array.from({ length: points.length / 2 - 1 }, (_, i) => [
      kit.LINE_VERB,
      x + points[i * 2 + 2]!,
      y + points[i * 2 + 3]!,
    ]).flat(),
    kit.CLOSE_VERB,
  ])
  if (!path) return
  canvas.drawPath(path, pen.fill(color))
  canvas.drawPath(path, pen.stroke('#ffffff', 1))
  // CanvasKit paths live in WebAssembly memory, which the garbage collector doesn't free.
  path.delete()
}
