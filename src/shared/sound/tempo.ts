import { isNumber } from './samples.ts'

const NOTE_LENGTH = /^(\d{1,2})\/(\d{1,2})$/

/**
 * Converts a time to seconds. It can be given in seconds, or as the length of a note such as "1/8" at this tempo. Any
 * other value gives `fallback`.
 */
export function parseDelaySeconds(time: unknown, bpm: number, fallback: number): number {
  if (isNumber(time) && time > 0) return time
  const [, count, part] = (typeof time === 'string' && NOTE_LENGTH.exec(time.trim())) || []
  const seconds = ((240 / bpm) * Number(count)) / Number(part)
  return seconds > 0 && Number.isFinite(seconds) ? seconds : fallback
}
