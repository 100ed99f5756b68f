import { isDeepStrictEqual } from 'node:util'
import { isObject } from '../../../shared/json.ts'

/** The entry for our server in another program's settings. */
export interface ServerEntry {
  [field: string]: unknown
}

/** A file format in which other programs store their list of servers. */
export interface ConfigFormat {
  /** Parses a settings file. Throws if it is invalid or has an unexpected structure. */
  read(text: string): Record<string, unknown>
  /** Name of the field that contains the list of servers. */
  readonly key: string
  addEntry(text: string, entry: ServerEntry): string
  /** Removes only our own entry. */
  removeEntry(text: string): string
  /** Returns the text that users can paste into the settings file by hand. */
  textToPaste(entry: ServerEntry): string
}

export const OUR_NAME = 'quorix'

const readServers = (format: ConfigFormat, text: string): Record<string, unknown> | undefined => {
  const content = format.read(text)
  const servers = Object.hasOwn(content, format.key) ? content[format.key] : undefined
  if (servers !== undefined && !isObject(servers)) throw new Error(`${format.key} isn't a list of names`)
  return servers
}

export const readServerNames = (format: ConfigFormat, text: string): string[] =>
  Object.keys(readServers(format, text) ?? {})

export function findOurEntry(format: ConfigFormat, text: string): ServerEntry | null {
  const servers = readServers(format, text)
  const entry = servers && Object.hasOwn(servers, OUR_NAME) ? servers[OUR_NAME] : undefined
  return isObject(entry) ? entry : entry === undefined ? null : {}
}

/** Returns everything in a settings file except our entry. */
function contentWithoutOurEntry(format: ConfigFormat, text: string) {
  const content = { ...format.read(text) }
  const { [OUR_NAME]: _, ...servers } = readServers(format, text) ?? {}
  if (Object.keys(servers).length > 0) return { ...content, [format.key]: servers }
  delete content[format.key]
  return content
}

/**
 * Returns the changed text of a settings file. Throws if the change affects anything besides our entry, because the
 * file belongs to another program.
 */
function ensureOnlyEntryChanged(
  format: ConfigFormat,
  before: string,
  after: string,
  entry: ServerEntry | null,
): string {
  const isSame = () =>
    isDeepStrictEqual(contentWithoutOurEntry(format, before), contentWithoutOurEntry(format, after)) &&
    isDeepStrictEqual(findOurEntry(format, after), entry)
  if (isTrueWithoutError(isSame)) return after
  throw new Error('its entries are written in a way that can’t be changed safely')
}

function isTrueWithoutError(check: () => boolean): boolean {
  try {
    return check()
  } catch {
    return false
  }
}

export function addOurEntry(format: ConfigFormat, text: string, entry: ServerEntry): string {
  // throw now if the file itself is invalid, so that the error isn't about our change
  findOurEntry(format, text)
  return ensureOnlyEntryChanged(format, text, format.addEntry(text, entry), entry)
}

/**
 * Removes our entry from a settings file. `originalText` is the file's text from before our first change, or null if
 * there was no file. It is returned as it is if nothing else has changed since. A returned null therefore means that
 * the file should be deleted.
 */
export function removeOurEntry(
  format: ConfigFormat,
  text: string,
  originalText: string | null,
): string | null {
  const entry = findOurEntry(format, text)
  if (!entry) return text
  const restored =
    originalText !== null &&
    isTrueWithoutError(
      () => !findOurEntry(format, originalText) && format.addEntry(originalText, entry) === text,
    )
  if (restored) return originalText
  if (originalText === null && format.addEntry('', entry) === text) return null
  return ensureOnlyEntryChanged(format, text, format.removeEntry(text), null)
}
