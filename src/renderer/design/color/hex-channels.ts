import type { Channel } from '../../../shared/design/color.ts'

const CHANNELS: readonly Channel[] = ['r', 'g', 'b']

/**
 * Returns which channels of a hex code (red, green, blue) the caret or selection touches. The arrow keys change only
 * these channels.
 */
export function channelsInSelection(
  hexText: string,
  selectionStart: number,
  selectionEnd: number,
): ReadonlySet<Channel> {
  const shift = hexText.startsWith('#') ? 1 : 0
  const first = Math.min(2, Math.max(0, Math.floor((selectionStart - shift) / 2)))
  const last =
    selectionEnd > selectionStart
      ? Math.min(2, Math.max(0, Math.floor((selectionEnd - shift - 1) / 2)))
      : first
  return new Set(CHANNELS.slice(first, last + 1))
}

export function selectionOfChannels(channels: ReadonlySet<Channel>): { start: number; end: number } {
  const places = CHANNELS.flatMap((channel, at) => (channels.has(channel) ? [at] : []))
  return { start: (places[0] ?? 0) * 2, end: ((places.at(-1) ?? 2) + 1) * 2 }
}
