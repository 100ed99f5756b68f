/** A line of a note. Notes are written in a small subset of Markdown; older documents contain HTML instead. */
export interface MarkdownLine {
  text: string
  heading: boolean
  bullet: boolean
  /** Number of the item in a numbered list, or 0 for any other line. */
  number: number
}

const FENCE = '```'

export function parseMarkdownLines(markdown: string): MarkdownLine[] {
  const lines: MarkdownLine[] = []
  let code = false
  for (const line of markdown.split('\n').map((each) => each.trim())) {
    if (line.startsWith(FENCE)) code = !code
    else if (line)
      lines.push(code ? { text: line, heading: false, bullet: false, number: 0 } : parseMarkdownLine(line))
  }
  return lines
}

function parseMarkdownLine(line: string): MarkdownLine {
  const heading = line.startsWith('#')
  const bullet = /^[-*+] /.test(line)
  const item = /^(\d+)[.)] /.exec(line)
  const text = heading
    ? line.replace(/^#+/, '')
    : bullet
      ? line.slice(2)
      : item
        ? line.slice(item[0].length)
        : line
  return { text: removeInlineMarkup(text.trim()), heading, bullet, number: item ? Number(item[1]) : 0 }
}

// Escaped characters are replaced while the markup is removed. Their placeholders are code points that never occur in a
// text.
const SIGNS = '*_~`[]()'
const ASIDE = 0xfdd0
const placeholderOf = (sign: string) => {
  const at = SIGNS.indexOf(sign)
  return at < 0 ? sign : String.fromCharCode(ASIDE + at)
}

/** Removes the markup for bold text, links and so on from a line. */
export const removeInlineMarkup = (text: string): string =>
  text
    .replace(/\\([\s\S])/g, (_, sign: string) => placeholderOf(sign))
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replaceAll('`', '')
    .replace(/(\*\*|__)(\S(?:[\s\S]*?\S)?)\1/g, '$2')
    .replace(/~~(\S(?:[\s\S]*?\S)?)~~/g, '$1')
    .replace(/(?<![\w*])\*([^\s*](?:[^*]*[^\s*])?)\*(?!\w)/g, '$1')
    .replace(/(?<!\w)_([^\s_](?:[^_]*[^\s_])?)_(?!\w)/g, '$1')
    .replace(/[\ufdd0-\ufdd7]/g, (code) => SIGNS[code.charCodeAt(0) - ASIDE])

/** Converts a note to plain text, for the canvas and for other programs. */
export const markdownToPlainText = (markdown: string): string =>
  parseMarkdownLines(markdown)
    .map(({ text, bullet, number }) => (bullet ? `• ${text}` : number ? `${number}. ${text}` : text))
    .join('\n')

/** Converts an HTML note from an older document to Markdown, for editing. */
export const htmlToMarkdown = (html: string): string =>
  html.includes('<') ? replaceHtmlTags(html, '- ') : html
/** Converts an HTML note from an older document to plain text. */
export const htmlToPlainText = (html: string): string => replaceHtmlTags(html, '• ')

const replaceHtmlTags = (html: string, item: string) =>
  html
    .replace(/<\s*br\s*\/?\s*>/gi, '\n')
    .replace(/<li\b[^<>]*>/gi, item)
    .replace(/<\s*\/\s*(?:p|div|li|h[1-9])\s*>/gi, '\n')
    .replace(/<[^<>]*>/g, '')
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&#39;', "'")
    .replaceAll('&amp;', '&')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
