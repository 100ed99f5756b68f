/** Maximum line length in generated files, in characters. Keeps search results readable. */
const MAX_LINE_LENGTH = 110

/** Joins the items of an array or object literal with commas and wraps long lines. */
export function joinAndWrapItems(items: string[]): string {
  const lines: string[] = []
  let line = ''
  for (const item of items) {
    if (line && line.length + item.length + 2 > MAX_LINE_LENGTH) {
      lines.push(line)
      line = ''
    }
    line += line ? `, ${item}` : item
  }
  return [...lines, line].join(',\n  ')
}

/** Wraps a long text without spaces. */
export function wrapText(text: string): string {
  return text.match(new RegExp(`.{1,${MAX_LINE_LENGTH}}`, 'g'))?.join('\n') ?? ''
}
