import { isNumber } from './pcm.ts'

const NOTE_LENGTH = /^(\d{1,2})\/(\d{1,2})$/

/** Seconds, or the length of a note such as "1/8" at this tempo. */
export function delaySeconds(time: unknown, bpm: number, fallback: number): number {
  if (isNumber(time) && time > 0) return time
  const [, count, part] = (typeof time === 'string' && NOTE_LENGTH.exec(time.trim())) || []
  const seconds = ((240 / bpm) * Number(count)) / Number(part)
  return seconds > 0 && Number.isFinite(seconds) ? seconds : fallback
}
