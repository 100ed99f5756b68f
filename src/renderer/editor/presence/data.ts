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

const SELECTION_MAX = 200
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

function viewFrom(value: unknown): ViewPoint | null {
  const middle = pointFrom(value)
  const { zoom } = fieldsOf(value)
  return middle && isNumber(zoom) && zoom > 0 ? { ...middle, zoom } : null
}

/** How each field is read of what another computer sent; undefined for what says nothing. */
const READ: { [Name in keyof PresenceData]-?: (value: unknown) => PresenceData[Name] | undefined } = {
  cursor: pointFrom,
  page: (value) => (typeof value === 'string' ? value : undefined),
  selection: (value) =>
    Array.isArray(value) ? value.slice(0, SELECTION_MAX).filter((ref) => typeof ref === 'string') : [],
  view: viewFrom,
  spotlight: (value) => (value === true ? value : undefined),
  observing: (value) => (isNumber(value) ? value : undefined),
  chat: (value) => (typeof value === 'string' ? cleanChat(value) : undefined),
  audio: (value) =>
    typeof value === 'object' && value !== null ? { muted: fieldsOf(value).muted === true } : undefined,
}

/** What came from another computer, as far as it can be shown. Null without a page. */
export function readPresence(value: unknown): PresenceData | null {
  const sent = fieldsOf(value)
  const read = Object.entries(READ).map(([name, read]) => [name, read(sent[name])] as const)
  const presence = Object.fromEntries(read.filter(([, field]) => field !== undefined))
  return 'page' in presence ? (presence as unknown as PresenceData) : null
}
