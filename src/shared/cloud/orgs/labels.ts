/**
 * English labels for an organisation's records. Pages translate them with `t`, exported CSV files contain
 * them as they are.
 */
import { EVENT_LABELS } from './event-labels.ts'
import type { ActivityEvent, Seat } from './records.ts'

export const SEAT_LABEL: Record<Seat, string> = { full: 'Full', dev: 'Dev', collab: 'Collab', view: 'View' }

export const PRODUCT_LABEL: Record<string, string> = {
  design: 'Vuzir Design',
  vidudo: 'VidUdo',
  slides: 'Vuzir Slides',
  buzz: 'Vuzir Buzz',
  sites: 'Vuzir Sites',
  make: 'Vuzir Make',
}

export const productNameOf = ({ entity }: ActivityEvent): string =>
  Object.hasOwn(PRODUCT_LABEL, entity.editor_type ?? '')
    ? (PRODUCT_LABEL[entity.editor_type ?? ''] ?? '')
    : ''

/** Formats a time from the activity log, which is in seconds since 1970. */
export function formatUtc(seconds: number, locale = 'en-US'): string {
  const at = new Date(seconds * 1000)
  const date = at.toLocaleDateString(locale, {
    month: 'short',
    day: 'numeric',
    year: 'numeric',
    timeZone: 'UTC',
  })
  return `${date}, ${at.toISOString().slice(11, 16)}`
}

/**
 * Describes an event type of the activity log. A type that only a newer service knows is returned with spaces
 * instead of underscores.
 */
export const describeEvent = (type: string): string =>
  Object.hasOwn(EVENT_LABELS, type) ? (EVENT_LABELS[type] ?? type) : type.replaceAll('_', ' ')

/** Explains what each type of seat allows. */
export const SEAT_HINT: Record<Seat, string> = {
  full: 'Design, prototype and everything else',
  dev: 'Inspect designs and get code',
  collab: 'Comment and work in Social files',
  view: 'View and comment',
}
