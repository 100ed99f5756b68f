import { isHigh } from './text-data.ts'

/** Without half of a pair at its end, which would be stored as "�". */
export const wholeEnd = (text: string): string =>
  isHigh(text.charCodeAt(text.length - 1)) ? text.slice(0, -1) : text

/** The first characters of a text, at most so many. */
export const clip = (text: string, most: number): string =>
  text.length <= most ? text : wholeEnd(text.slice(0, most))

const NAME_LENGTH = 40

/** A text's layer is called after its first line. */
export function nameOf(characters: string): string {
  const [line = ''] = characters
    .trimStart()
    .slice(0, NAME_LENGTH * 2)
    .split(/[\n\u2028]/)
  return [...line].slice(0, NAME_LENGTH).join('').trimEnd()
}
