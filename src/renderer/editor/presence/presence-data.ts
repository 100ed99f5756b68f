import type { Point } from '../../../shared/geometry/matrix.ts'

/** The centre and zoom of a person's view of a page. `x` and `y` are in page units. */
export interface ViewPoint extends Point {
  zoom: number
}

/** What each client tells the other people in a file about its user. Every message contains all fields. */
export interface PresenceData {
  cursor: Point | null
  page: string
  selection: string[]
  view: ViewPoint | null
  spotlight?: true
  /** Session number of the person whom the user follows. */
  observing?: number
  /** Text of the cursor chat, empty if the user has opened it and not typed anything yet. */
  chat?: string
  audio?: { muted: boolean }
}

/** Maximum number of selected layers that other people are told about. */
const SELECTION_MAX = 200
/** Maximum length of a line in the cursor chat, in characters. */
export const CHAT_LINE_MAX = 100
const CHAT_LINES = 2

const roundToFraction = (value: number, steps: number) => Math.round(value * steps) / steps
const roundPoint = ({ x, y }: Point): Point => ({ x: roundToFraction(x, 100), y: roundToFraction(y, 100) })

/** Rounds positions and shortens the selection before they are sent. Changes too small to see then cause no message. */
export const compactPresence = ({ cursor, page, selection, view, ...more }: PresenceData): PresenceData => ({
  cursor: cursor && roundPoint(cursor),
  page,
  selection: selection.slice(0, SELECTION_MAX),
  view: view && { ...roundPoint(view), zoom: roundToFraction(view.zoom, 100_000) },
  ...more,
})

/** Returns the last two lines of a cursor chat, each without control characters and cut to its maximum length. */
export const limitChatText = (text: string): string =>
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

function parsePoint(value: unknown): Point | null {
  const { x, y } = fieldsOf(value)
  return isNumber(x) && isNumber(y) ? { x, y } : null
}

function parseView(value: unknown): ViewPoint | null {
  const middle = parsePoint(value)
  const { zoom } = fieldsOf(value)
  return middle && isNumber(zoom) && zoom > 0 ? { ...middle, zoom } : null
}

/**
 * Checks the fields of a message from another client, one function for each. Fields that return undefined are left out.
 */
const FIELD_READERS: { [Name in keyof PresenceData]-?: (value: unknown) => PresenceData[Name] | undefined } =
  {
    cursor: parsePoint,
    page: (value) => (typeof value === 'string' ? value : undefined),
    selection: (value) =>
      Array.isArray(value) ? value.slice(0, SELECTION_MAX).filter((ref) => typeof ref === 'string') : [],
    view: parseView,
    spotlight: (value) => (value === true ? value : undefined),
    observing: (value) => (isNumber(value) ? value : undefined),
    chat: (value) => (typeof value === 'string' ? limitChatText(value) : undefined),
    audio: (value) =>
      typeof value === 'object' && value !== null ? { muted: fieldsOf(value).muted === true } : undefined,
  }

/** Returns the valid part of what another client sent about its user, or null if it names no page. */
export function parsePresence(value: unknown): PresenceData | null {
  const sent = fieldsOf(value)
  const read = Object.entries(FIELD_READERS).map(([name, read]) => [name, read(sent[name])] as const)
  const presence = Object.fromEntries(read.filter(([, field]) => field !== undefined))
  return 'page' in presence ? (presence as unknown as PresenceData) : null
}
