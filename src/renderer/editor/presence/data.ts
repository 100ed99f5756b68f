import type { Point } from '../../../shared/geometry/matrix.ts'

/** Where somebody looks: the middle of their view on the page. */
export interface ViewPoint extends Point {
  zoom: number
}

/** What a session tells the others in a file about itself, always whole. */
export interface PresenceData {
  cursor: Point | null
  page: string
  selection: string[]
  view: ViewPoint | null
  spotlight?: true
  /** The session that this one follows. */
  observing?: number
  /** Empty when the chat was just opened. */
  chat?: string
  audio?: { muted: boolean }
}

export const SELECTION_MAX = 200
export const CHAT_LINE_MAX = 100
const CHAT_LINES = 2

const round = (value: number, steps: number) => Math.round(value * steps) / steps
const roundPoint = ({ x, y }: Point): Point => ({ x: round(x, 100), y: round(y, 100) })

/** Rounded, so that what nobody can see isn't sent. */
export const tidyPresence = ({ cursor, page, selection, view, ...more }: PresenceData): PresenceData => ({
  cursor: cursor && roundPoint(cursor),
  page,
  selection: selection.slice(0, SELECTION_MAX),
  view: view && { ...roundPoint(view), zoom: round(view.zoom, 100_000) },
  ...more,
})

/** The last two lines, each as long as a bubble takes. */
export const cleanChat = (text: string): string =>
  text
    .split('\n')
    .slice(-CHAT_LINES)
    .map((line) =>
      Array.from(line.replace(/\p{Cc}/gu, ' '))
        .slice(0, CHAT_LINE_MAX)
        .join(''),
    )
    .join('\n')

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
const fieldsOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}

function pointFrom(value: unknown): Point | null {
  const { x, y } = fieldsOf(value)
  return isNumber(x) && isNumber(y) ? { x, y } : null
}

/** What came from another computer, as far as it can be shown. Null without a page. */
export function readPresence(value: unknown): PresenceData | null {
  const { cursor, page, selection, view, spotlight, observing, chat, audio } = fieldsOf(value)
  if (typeof page !== 'string') return null
  const middle = pointFrom(view)
  const { zoom } = fieldsOf(view)
  const refs = Array.isArray(selection) ? selection.slice(0, SELECTION_MAX) : []
  return {
    cursor: pointFrom(cursor),
    page,
    selection: refs.filter((ref) => typeof ref === 'string'),
    view: middle && isNumber(zoom) && zoom > 0 ? { ...middle, zoom } : null,
    ...(spotlight === true && { spotlight }),
    ...(isNumber(observing) && { observing }),
    ...(typeof chat === 'string' && { chat: cleanChat(chat) }),
    ...(typeof audio === 'object' && audio !== null && { audio: { muted: fieldsOf(audio).muted === true } }),
  }
}
