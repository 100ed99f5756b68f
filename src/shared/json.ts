/** Whether a value is an object that is neither null nor an array. */
export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Maximum number of characters per line. Only a single long value may exceed it. */
const MAX_LINE_LENGTH = 120

/**
 * Formats a value as JSON with several short values per line. The text is easy to read and half as long as with one
 * value per line.
 */
export function prettyPrintJson(value: unknown): string {
  const write = (each: unknown, indent: string): string | undefined => {
    if (typeof each !== 'object' || each === null || 'toJSON' in each) return JSON.stringify(each)
    const inner = `${indent} `
    const isList = Array.isArray(each)
    const parts = isList
      ? each.map((item) => write(item, inner) ?? 'null')
      : Object.entries(each).flatMap(([key, member]) => {
          const text = write(member, inner)
          return text === undefined ? [] : [`${JSON.stringify(key)}: ${text}`]
        })
    const [open, close] = isList ? '[]' : '{}'
    const length = parts.reduce((sum, part) => sum + part.length + 2, indent.length)
    const isLong = (part: string) => part.includes('\n')
    if (length <= MAX_LINE_LENGTH && !parts.some(isLong)) return open + parts.join(', ') + close
    const lines: string[] = []
    let room = 0
    for (const part of parts) {
      const fits = !isList && part.length + 2 <= room && !isLong(part)
      if (fits) lines.push(`${lines.pop()}, ${part}`)
      else lines.push(part)
      room = isLong(part) ? 0 : (fits ? room : MAX_LINE_LENGTH - inner.length) - part.length - 2
    }
    return `${open}\n${inner}${lines.join(`,\n${inner}`)}\n${indent}${close}`
  }
  return write(value, '') ?? ''
}
