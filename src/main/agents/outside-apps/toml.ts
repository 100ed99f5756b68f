import { parse, TomlError } from 'smol-toml'
import { type ConfigFormat, OUR_NAME, type ServerEntry } from './config.ts'

const KEY = 'mcp_servers'
const OUR_SECTION = new RegExp(`^\\[\\s*${KEY}\\s*\\.\\s*(["']?)${OUR_NAME}\\1\\s*[.\\]]`)

/** Formats a value as TOML. Strings are written as in JSON, which TOML reads in the same way. */
function formatValue(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(formatValue).join(', ')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const members = Object.entries(value).map(([name, each]) => `${name} = ${formatValue(each)}`)
  return `{ ${members.join(', ')} }`
}

const formatSection = (entry: ServerEntry) =>
  [
    `[${KEY}.${OUR_NAME}]`,
    ...Object.entries(entry).map(([name, value]) => `${name} = ${formatValue(value)}`),
    '',
  ].join('\n')

export const TOML_FORMAT: ConfigFormat = {
  key: KEY,
  textToPaste: formatSection,
  read: parseToml,
  addEntry(text, entry) {
    const [own] = findOurSections(text)
    if (own)
      return (
        text.slice(0, own.start) +
        formatSection(entry) +
        (own.end < text.length ? '\n' : '') +
        text.slice(own.end)
      )
    if (!text.trim()) return formatSection(entry)
    return `${text}${text.endsWith('\n') ? '' : '\n'}\n${formatSection(entry)}`
  },
  removeEntry(text) {
    let left = text
    for (let [own] = findOurSections(left); own; [own] = findOurSections(left)) {
      const before = left.slice(0, own.start)
      // at the end of the file, also remove the blank line before our section
      left = own.end < left.length ? before + left.slice(own.end) : before.replace(/\r?\n(\r?\n)$/, '$1')
    }
    return left
  },
}

/** Parses TOML to plain objects, which `isDeepStrictEqual` can compare. */
function parseToml(text: string): Record<string, unknown> {
  try {
    return structuredClone(parse(text))
  } catch (error) {
    // use only the first line of the message: the others quote the file, which may contain a secret
    const [reason] = (error as Error).message.split('\n')
    throw new Error(error instanceof TomlError ? `${reason} in line ${error.line}` : reason)
  }
}

/** Returns the positions of our own sections in the text. */
function findOurSections(text: string): { start: number; end: number }[] {
  const heads = [...text.matchAll(/^\[/gm)].map(({ index }) => index)
  const found: { start: number; end: number }[] = []
  for (const start of heads) {
    if (!OUR_SECTION.test(text.slice(start)) || !isCompleteToml(text.slice(0, start))) continue
    const next = heads.find((each) => each > start && isCompleteToml(text.slice(start, each))) ?? text.length
    found.push({ start, end: findSectionEnd(text, start, next) })
  }
  return found
}

/**
 * Returns the end of a section, without the comments after its last entry. These comments belong to the next section,
 * and must stay when this one is removed.
 */
function findSectionEnd(text: string, start: number, end: number): number {
  const lines = text.slice(start, end).split(/(?<=\n)/)
  const last = lines.findLastIndex((line) => /^\s*[^\s#]/.test(line))
  const remark = lines.findIndex((line, at) => at > last && /^\s*#/.test(line))
  return remark < 0 ? end : start + lines.slice(0, remark).join('').length
}

/**
 * Whether a text is complete TOML. Shows whether a line with "[" starts a section: if the text before the line is
 * incomplete, the line is inside a list or string.
 */
function isCompleteToml(text: string): boolean {
  try {
    parse(text)
    return true
  } catch {
    return false
  }
}
