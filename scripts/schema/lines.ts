/** Generated files are found by searches, so their lines stay short enough to read in a list of results. */
const MAX_LINE_LENGTH = 110

/** Joins the items of an array or object literal with commas, and breaks the line where it would get too long. */
export function listInLines(items: string[]): string {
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

/** Breaks a long text without spaces into lines. */
export function textInLines(text: string): string {
  return text.match(new RegExp(`.{1,${MAX_LINE_LENGTH}}`, 'g'))?.join('\n') ?? ''
}
