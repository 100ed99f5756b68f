import { pageOf } from '../doc/layer-tree.ts'
import { isVisibleInFocus } from '../input/pick-layers.ts'
import type { CanvasPen } from './pen.ts'

/** Draws the selections, pointers and cursor chats of other users, and this user's own cursor chat. */
export function drawOtherUsers(pen: CanvasPen) {
  const it = pen.instance
  for (const peer of it.peers) {
    for (const ref of peer.selection) {
      const layer = it.doc.layer(ref)
      if (layer && pageOf(layer) === it.shownPage && isVisibleInFocus(it, layer))
        pen.drawBoxOutline(it.doc.pageMatrix(layer), layer.laid.size, peer.color, 1)
    }
    if (!peer.cursor) continue
    const { x, y } = it.toScreen(peer.cursor.x, peer.cursor.y)
    pen.badges?.draw(pen, peer.name, peer.color, x, y)
    if (peer.chat)
      drawChatBubble(pen, peer.chat, x + 12, y + (peer.name ? 42 : 16), peer.color, peer.chatOpacity)
  }
  const { chat } = it
  const at = chat?.point ? it.toScreen(chat.point.x, chat.point.y) : it.input?.last
  if (chat && at)
    drawChatBubble(
      pen,
      chat.text,
      at.x + 12,
      at.y + 16,
      toHexColor(pen.resolveColor('selection')),
      chat.opacity,
      true,
    )
}

/** Maximum width of a line in a chat bubble, in CSS pixels. */
const MAX_LINE_WIDTH = 240
const LINE_HEIGHT = 16

const toHexByte = (part: number) =>
  Math.round(Math.min(1, Math.max(0, part)) * 255)
    .toString(16)
    .padStart(2, '0')
const toHexColor = (color: ArrayLike<number>) =>
  `#${toHexByte(color[0]!)}${toHexByte(color[1]!)}${toHexByte(color[2]!)}`

/** Shortens a line at its beginning, so that the user sees the characters that are being typed. */
function truncateStartToFit(pen: CanvasPen, line: string): string {
  const letters = Array.from(line)
  const from = (start: number) => (start ? `…${letters.slice(start).join('')}` : line)
  let [low, high] = [0, letters.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (pen.measure(from(middle)) <= MAX_LINE_WIDTH) high = middle
    else low = middle + 1
  }
  return from(low)
}

/** Draws a cursor chat next to a pointer. An empty bubble shows that the user is about to type. */
function drawChatBubble(
  pen: CanvasPen,
  text: string,
  x: number,
  y: number,
  color: string,
  opacity = 1,
  isOwnChat = false,
) {
  const lines = text
    .split('\n')
    .slice(-2)
    .map((line, i, { length }) =>
      isOwnChat && i === length - 1
        ? truncateStartToFit(pen, line)
        : pen.truncateToWidth(line, MAX_LINE_WIDTH),
    )
  const width = Math.max(24, ...lines.map((line) => pen.measure(line, 11))) + 16
  const alpha = toHexByte(opacity)
  pen.drawRect({ x, y, width, height: lines.length * LINE_HEIGHT + 8 }, color + alpha, null, 12)
  lines.forEach((line, i) =>
    pen.drawText(line, x + 8, Math.round(y) + 16 + i * LINE_HEIGHT, `#ffffff${alpha}`, 11),
  )
}
