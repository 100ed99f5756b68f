/*
 * Turns the events of an agent's turn into the parts that a chat message shows: status, text, tool
 * calls and image cards. applyAgentEvent returns only the fields that change, so the caller has to
 * merge them into the message. An image card starts as generating, becomes ready when its call is
 * done, and placed once markImagePlaced gets the image that readPlacedImage found in a tool
 * result. finishParts settles what is still open when the response ends.
 */
import type { AnswerMessage, ChatMessage, ImageCard, MessagePart } from '../../../../shared/agents/chats.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { AgentEvent } from '../../../../shared/agents/turns.ts'
import { requestedAspectRatio } from './message-analysis.ts'

/**
 * Updates an agent's response in a chat while events arrive from the agent. These functions return new objects instead
 * of changing existing ones.
 */

const MAKES_IMAGE = 'generate_image'
type ToolEvent = Extract<AgentEvent, { type: 'tool' }>

const removeStatusParts = (parts: readonly MessagePart[]) => parts.filter(({ kind }) => kind !== 'status')
/**
 * Compares by identity, so `old` must be the object taken from this same list. An equal copy would
 * replace nothing.
 */
const replacePart = (parts: readonly MessagePart[], old: MessagePart, part: MessagePart) =>
  parts.map((each) => (each === old ? part : each))

function applyToolEvent(allParts: readonly MessagePart[], event: ToolEvent): MessagePart[] {
  const { id, name, state, summary, args } = event
  const parts = removeStatusParts(allParts)
  const known = parts.find((part) => part.kind === 'tool' && part.id === id)
  // An event may come without a summary; the one from an earlier event of the same call is then
  // kept.
  const told = summary ?? (known?.kind === 'tool' ? known.summary : undefined)
  const tool: MessagePart = { kind: 'tool', id, name, state, ...(told !== undefined && { summary: told }) }
  const next = known ? replacePart(parts, known, tool) : [...parts, tool]
  if (name !== MAKES_IMAGE) return next

  const cards = next.filter((part): part is ImageCard => part.kind === 'image')
  const aspect = requestedAspectRatio(args)
  // A card belongs to this call through its id if it was made below, or through `tool` if it was
  // an asked card that the call took over.
  let card = cards.find((each) => each.id === `image:${id}` || each.tool === id)
  let bound = next
  // Calls take over asked cards in list order. A call that fails first takes none, so the card
  // stays free for another call. A card with `fill` keeps its own aspect ratio instead of the one
  // in the arguments.
  const waiting = cards.find((each) => each.asked && !each.tool && each.state === 'generating')
  if (!card && waiting && state !== 'error') {
    card = { ...waiting, tool: id, ...(!waiting.fill && { aspect }) }
    bound = replacePart(next, waiting, card)
  }
  if (!card) {
    if (state === 'error') return next
    const made: ImageCard = {
      kind: 'image',
      id: `image:${id}`,
      aspect,
      state: state === 'done' ? 'ready' : 'generating',
    }
    // `tool` is the same object that was put into `next`, so indexOf finds it and the card lands
    // directly after its call.
    const at = next.indexOf(tool) + 1
    return [...next.slice(0, at), made, ...next.slice(at)]
  }
  // A failed call takes its card away, unless the image has already been placed.
  if (state === 'error') return card.state === 'placed' ? bound : bound.filter((part) => part !== card)
  return state === 'done' && card.state === 'generating'
    ? replacePart(bound, card, { ...card, state: 'ready' })
    : bound
}

/** Returns the new values of those fields of a response that an event changes. */
export function applyAgentEvent(
  { parts, error }: Pick<AnswerMessage, 'parts' | 'error'>,
  event: AgentEvent,
): Pick<Partial<AnswerMessage>, 'parts' | 'state' | 'error'> {
  switch (event.type) {
    case 'status':
      // A status only fills the time before the first text or tool call. Until then, a newer
      // status replaces the older one.
      if (parts.some(({ kind }) => kind === 'text' || kind === 'tool')) return {}
      return { parts: [...removeStatusParts(parts), { kind: 'status', text: event.text }] }
    case 'text': {
      const rest = removeStatusParts(parts)
      const last = rest.at(-1)
      // Text after a tool call or image starts a new part, which keeps the order of the response.
      // Otherwise the deltas join: "Hel" and "lo" become "Hello".
      if (last?.kind !== 'text') return { parts: [...rest, { kind: 'text', text: event.delta }] }
      return { parts: [...rest.slice(0, -1), { kind: 'text', text: last.text + event.delta }] }
    }
    case 'tool':
      return { parts: applyToolEvent(parts, event) }
    case 'error':
      return { state: 'error', error: error ? `${error}\n${event.message}` : event.message }
    default:
      return {}
  }
}

/** Returns the parts of a response after its end. Tools and images that are still in progress get a final state. */
export const finishParts = (parts: readonly MessagePart[], wasStopped: boolean): MessagePart[] =>
  removeStatusParts(parts).map((part): MessagePart => {
    if (part.kind === 'tool' && part.state === 'running')
      return { ...part, state: wasStopped ? 'error' : 'done' }
    // An image that is ready but was never placed also ends as failed. An asked card that no call
    // took over counts as cancelled.
    if (part.kind === 'image' && (part.state === 'generating' || part.state === 'ready'))
      return { ...part, state: part.asked && !part.tool ? 'cancelled' : 'failed' }
    return part
  })

export const removeCancelledImages = (parts: readonly MessagePart[]): MessagePart[] =>
  parts.filter((part) => part.kind !== 'image' || part.state !== 'cancelled')

export interface PlacedImage {
  hash: string
  width: number
  height: number
}

/** Returns the image that a tool has placed, if its result describes one. */
export function readPlacedImage({ content }: ToolResult): PlacedImage | null {
  for (const item of content) {
    if (item.type !== 'text') continue
    try {
      // JSON such as `null` parses, but makes this destructuring throw, so the catch below skips
      // it like ordinary text.
      const { imageHash, imageSize } = JSON.parse(item.text) as Record<string, unknown>
      if (typeof imageHash !== 'string') continue
      const { width, height } = (imageSize ?? {}) as Record<string, unknown>
      return { hash: imageHash, width: Number(width) || 1, height: Number(height) || 1 }
    } catch {
      // Ordinary text, not JSON.
    }
  }
  return null
}

export function markImagePlaced(parts: readonly MessagePart[], placedImage: PlacedImage): MessagePart[] {
  const placed = {
    ...placedImage,
    state: 'placed' as const,
    aspect: placedImage.width / Math.max(1, placedImage.height),
  }
  // The result doesn't name a card, so the first one that isn't placed yet gets the image.
  const card = parts.find(
    (part): part is ImageCard =>
      part.kind === 'image' && (part.state === 'generating' || part.state === 'ready'),
  )
  if (card) return replacePart(parts, card, { ...card, ...placed })
  // The list length in the id keeps two cards apart when the same image is appended twice.
  return [...parts, { kind: 'image', id: `image:${placedImage.hash}:${parts.length}`, ...placed }]
}

export const textOfParts = (parts: readonly MessagePart[]): string =>
  parts.flatMap((part) => (part.kind === 'text' ? [part.text] : [])).join('\n')

/** Returns the text of a message, without its tool calls and images. */
export const messageText = (message: ChatMessage): string =>
  message.role === 'user' ? message.text : textOfParts(message.parts)

const STATUS_CHARS = 120

/** Returns the beginning of a response as one line, for the list of chats. */
export function answerPreviewLine(answer: AnswerMessage): string {
  const plain = messageText(answer)
    .replace(/[#*_`>]+/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  // 119 characters and the ellipsis make at most 120.
  return plain.length > STATUS_CHARS ? `${plain.slice(0, STATUS_CHARS - 1).trimEnd()}…` : plain
}
