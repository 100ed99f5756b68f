/** Number of peaks per second. Each is the loudest sample in its part of the sound. */
const PEAKS_PER_SECOND = 100
const MAX_COLUMNS = 4000

/** Returns the peaks of a sound, as values from 0 to 1. */
export function computePeaks(channels: readonly Float32Array[], sampleRate: number): Float32Array {
  const length = channels[0]?.length ?? 0
  const step = Math.max(1, Math.round(sampleRate / PEAKS_PER_SECOND))
  const peaks = new Float32Array(Math.ceil(length / step))
  for (const samples of channels)
    for (let i = 0; i < peaks.length; i++) {
      let peak = peaks[i]!
      const end = Math.min(length, (i + 1) * step)
      for (let k = i * step; k < end; k++) peak = Math.max(peak, Math.abs(samples[k]!))
      peaks[i] = peak
    }
  return peaks
}

/** Returns the number of vertical lines in a waveform of this width, in px. */
export const columnCount = (width: number): number => Math.max(1, Math.min(MAX_COLUMNS, Math.floor(width)))

/**
 * Returns the SVG path of a waveform, for the part of a sound that a clip plays. It has one vertical line in each
 * column, centred on the middle. Times are in microseconds.
 */
export function waveformPath(
  peaks: Float32Array,
  startUs: number,
  durationUs: number,
  columns: number,
  height: number,
): string {
  const middle = height / 2
  const windowAt = (column: number) =>
    Math.floor(((startUs + (column / columns) * durationUs) / 1_000_000) * PEAKS_PER_SECOND)
  let path = ''
  for (let x = 0; x < columns; x++) {
    const from = windowAt(x)
    const to = Math.min(peaks.length, Math.max(from + 1, windowAt(x + 1)))
    let peak = 0
    for (let i = from; i < to; i++) peak = Math.max(peak, peaks[i]!)
    const half = Math.max(0.5, peak * middle)
    path += `M${x + 0.5} ${(middle - half).toFixed(1)}V${(middle + half).toFixed(1)}`
  }
  return path
}
