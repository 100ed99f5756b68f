import { isDeepStrictEqual } from 'node:util'
import { isObject } from '../../../shared/json.ts'

/** How a program is told of the server: what its files hold under our name. */
export interface Entry {
  [field: string]: unknown
}

/** A kind of file that other programs keep their servers in. */
export interface ConfigFormat {
  /** Throws for a text that can't be read, or has an odd shape. */
  read(text: string): Record<string, unknown>
  /** The list of servers within it. */
  readonly key: string
  add(text: string, entry: Entry): string
  /** Takes out our own lines alone. */
  remove(text: string): string
  /** What people paste by hand. */
  paste(entry: Entry): string
}

export const OUR_NAME = 'quorix'

const serversOf = (format: ConfigFormat, text: string): Record<string, unknown> | undefined => {
  const content = format.read(text)
  const servers = Object.hasOwn(content, format.key) ? content[format.key] : undefined
  if (servers !== undefined && !isObject(servers)) throw new Error(`${format.key} isn't a list of names`)
  return servers
}

export const serverNames = (format: ConfigFormat, text: string): string[] =>
  Object.keys(serversOf(format, text) ?? {})

export function entryIn(format: ConfigFormat, text: string): Entry | null {
  const servers = serversOf(format, text)
  const entry = servers && Object.hasOwn(servers, OUR_NAME) ? servers[OUR_NAME] : undefined
  return isObject(entry) ? entry : entry === undefined ? null : {}
}

/** What the file says besides our entry. */
function others(format: ConfigFormat, text: string) {
  const content = { ...format.read(text) }
  const { [OUR_NAME]: _, ...servers } = serversOf(format, text) ?? {}
  if (Object.keys(servers).length > 0) return { ...content, [format.key]: servers }
  delete content[format.key]
  return content
}

/** Nobody's file may say something else after we have been there. */
function checked(format: ConfigFormat, before: string, after: string, entry: Entry | null): string {
  const isSame = () =>
    isDeepStrictEqual(others(format, before), others(format, after)) &&
    isDeepStrictEqual(entryIn(format, after), entry)
  if (isSound(isSame)) return after
  throw new Error('its entries are written in a way that can’t be changed safely')
}

function isSound(look: () => boolean): boolean {
  try {
    return look()
  } catch {
    return false
  }
}

export function withEntry(format: ConfigFormat, text: string, entry: Entry): string {
  // whoever reads why it can't be done is told of the file, not of our change
  entryIn(format, text)
  return checked(format, text, format.add(text, entry), entry)
}

/**
 * The file without our entry. `before` is how it was when we first came: with nothing changed since, it is that again
 * to the letter. Null: there was no file.
 */
export function withoutEntry(format: ConfigFormat, text: string, before: string | null): string | null {
  const entry = entryIn(format, text)
  if (!entry) return text
  const restored =
    before !== null && isSound(() => !entryIn(format, before) && format.add(before, entry) === text)
  if (restored) return before
  if (before === null && format.add('', entry) === text) return null
  return checked(format, text, format.remove(text), null)
}
