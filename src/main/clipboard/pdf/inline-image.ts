import { type Lexer, operatorOf } from './lexer.ts'

/**
 * Skips the data of an image within a page's content. The data ends with "EI", but may also contain these letters by
 * chance, so white space must surround them and readable text must follow.
 */
export function skipInlineImage(content: Uint8Array, lexer: Lexer): void {
  while (true) {
    const value = lexer.nextValue(false)
    if (value === undefined) return
    if (operatorOf(value) === 'ID') break
  }
  const bytes = Buffer.from(content.buffer, content.byteOffset, content.byteLength)
  const isSpace = (byte: number | undefined) =>
    byte === undefined || /[\0\t\n\f\r ]/.test(String.fromCharCode(byte))
  const isText = (byte: number) => byte < 127 && (byte >= 32 || isSpace(byte))
  let at = bytes.indexOf('EI', lexer.pos)
  while (at >= 0) {
    if (isSpace(bytes[at - 1]) && isSpace(bytes[at + 2]) && bytes.subarray(at + 2, at + 12).every(isText))
      break
    at = bytes.indexOf('EI', at + 2)
  }
  lexer.pos = at < 0 ? content.length : at + 2
}
