import { isHighSurrogate } from './edit-text.ts'

/** Removes the first half of a surrogate pair from the end of a text, where it would be stored as "�". */
export const withoutHalfSurrogate = (text: string): string =>
  isHighSurrogate(text.charCodeAt(text.length - 1)) ? text.slice(0, -1) : text

/** Returns the beginning of a text, with at most `maxLength` characters. */
export const truncateText = (text: string, maxLength: number): string =>
  text.length <= maxLength ? text : withoutHalfSurrogate(text.slice(0, maxLength))

const MAX_NAME_LENGTH = 40

/** Returns the name of a text layer, which is the beginning of its first line. */
export function layerNameFromText(characters: string): string {
  const [line = ''] = characters
    .trimStart()
    .slice(0, MAX_NAME_LENGTH * 2)
    .split(/[\n\u2028]/)
  return [...line].slice(0, MAX_NAME_LENGTH).join('').trimEnd()
}
