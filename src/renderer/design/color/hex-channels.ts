import type { Channel } from '../../../shared/design/color.ts'

const CHANNELS: readonly Channel[] = ['r', 'g', 'b']

/** The channels of six hex digits that a caret or selection touches; all of them for the whole text. */
export function hexTargets(text: string, start: number, end: number): ReadonlySet<Channel> {
  const shift = text.startsWith('#') ? 1 : 0
  const first = Math.min(2, Math.max(0, Math.floor((start - shift) / 2)))
  const last = end > start ? Math.min(2, Math.max(0, Math.floor((end - shift - 1) / 2))) : first
  return new Set(CHANNELS.slice(first, last + 1))
}

export function hexSelection(channels: ReadonlySet<Channel>): { start: number; end: number } {
  const places = CHANNELS.flatMap((channel, at) => (channels.has(channel) ? [at] : []))
  return { start: (places[0] ?? 0) * 2, end: ((places.at(-1) ?? 2) + 1) * 2 }
}
