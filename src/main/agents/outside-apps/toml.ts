import { parse, TomlError } from 'smol-toml'
import { type ConfigFormat, type Entry, OUR_NAME } from './config.ts'

const KEY = 'mcp_servers'
const OURS = new RegExp(`^\\[\\s*${KEY}\\s*\\.\\s*(["']?)${OUR_NAME}\\1\\s*[.\\]]`)

/** Strings are written as in JSON, which TOML reads alike. */
function valueOf(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(valueOf).join(', ')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const members = Object.entries(value).map(([name, each]) => `${name} = ${valueOf(each)}`)
  return `{ ${members.join(', ')} }`
}

const table = (entry: Entry) =>
  [
    `[${KEY}.${OUR_NAME}]`,
    ...Object.entries(entry).map(([name, value]) => `${name} = ${valueOf(value)}`),
    '',
  ].join('\n')

export const TOML_CONFIG: ConfigFormat = {
  key: KEY,
  paste: table,
  read,
  add(text, entry) {
    const [own] = sections(text)
    if (own)
      return (
        text.slice(0, own.start) + table(entry) + (own.end < text.length ? '\n' : '') + text.slice(own.end)
      )
    if (!text.trim()) return table(entry)
    return `${text}${text.endsWith('\n') ? '' : '\n'}\n${table(entry)}`
  },
  remove(text) {
    let left = text
    for (let [own] = sections(left); own; [own] = sections(left)) {
      const before = left.slice(0, own.start)
      // at the end the blank line that led to it goes along
      left = own.end < left.length ? before + left.slice(own.end) : before.replace(/\r?\n(\r?\n)$/, '$1')
    }
    return left
  },
}

/** Its tables are plain objects, as those of other formats. */
function read(text: string): Record<string, unknown> {
  try {
    return structuredClone(parse(text))
  } catch (error) {
    // the rest shows the line itself, which may hold a secret
    const [reason] = (error as Error).message.split('\n')
    throw new Error(error instanceof TomlError ? `${reason} in line ${error.line}` : reason)
  }
}

/** Our own sections. */
function sections(text: string): { start: number; end: number }[] {
  const heads = [...text.matchAll(/^\[/gm)].map(({ index }) => index)
  const found: { start: number; end: number }[] = []
  for (const start of heads) {
    if (!OURS.test(text.slice(start)) || !isWhole(text.slice(0, start))) continue
    const next = heads.find((each) => each > start && isWhole(text.slice(start, each))) ?? text.length
    found.push({ start, end: beforeRemarks(text, start, next) })
  }
  return found
}

/** Comments behind a section's last line are about what follows, and whoever wrote them wants to keep them. */
function beforeRemarks(text: string, start: number, end: number): number {
  const lines = text.slice(start, end).split(/(?<=\n)/)
  const last = lines.findLastIndex((line) => /^\s*[^\s#]/.test(line))
  const remark = lines.findIndex((line, at) => at > last && /^\s*#/.test(line))
  return remark < 0 ? end : start + lines.slice(0, remark).join('').length
}

/** A line that begins with "[" may also lie within a list or a text: then what comes before it has no end. */
function isWhole(text: string): boolean {
  try {
    parse(text)
    return true
  } catch {
    return false
  }
}
