import { isNumber } from './samples.ts'

const NOTE_LENGTH = /^(\d{1,2})\/(\d{1,2})$/

/**
 * Returns a delay in seconds. It can be given in seconds, or as the length of a note such as "1/8", which depends on
 * the tempo `bpm`. Any other value gives `fallbackSeconds`.
 */
export function parseDelaySeconds(
  secondsOrNoteLength: unknown,
  bpm: number,
  fallbackSeconds: number,
): number {
  if (isNumber(secondsOrNoteLength) && secondsOrNoteLength > 0) return secondsOrNoteLength
  const [, count, part] =
    (typeof secondsOrNoteLength === 'string' && NOTE_LENGTH.exec(secondsOrNoteLength.trim())) || []
  const seconds = ((240 / bpm) * Number(count)) / Number(part)
  return seconds > 0 && Number.isFinite(seconds) ? seconds : fallbackSeconds
}
