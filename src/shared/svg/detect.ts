import { findDeclarationEnd } from './xml.ts'

/** How many characters at the beginning of a text are searched for the `svg` element. */
const SEARCHED_CHARACTERS = 8192

/** Whether a text is an SVG document. Its first element, after declarations and comments, must be `svg`. */
export function isSvgText(text: string): boolean {
  let head = text.slice(0, SEARCHED_CHARACTERS).trimStart()
  while (head.startsWith('<?') || head.startsWith('<!')) {
    const mark = head.startsWith('<?') ? '?>' : head.startsWith('<!--') ? '-->' : '>'
    const end = mark === '>' ? findDeclarationEnd(head, 0) : head.indexOf(mark, 2)
    if (end < 0) return false
    head = head.slice(end + mark.length).trimStart()
  }
  return /^<(?:svg:)?svg[\s>]/i.test(head)
}

export const SVG_TYPE = 'image/svg+xml'

export const isSvgFile = ({ name, type }: { name: string; type: string }): boolean =>
  type === SVG_TYPE || (type === '' && /\.svgz?$/i.test(name))
