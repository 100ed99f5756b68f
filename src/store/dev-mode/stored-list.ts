import { isObject } from '../../shared/json.ts'
import { StoreError } from '../../shared/store/index.ts'

/** A list of entries that is stored next to a file's document, for example links of layers. */
export interface StoredList<T> {
  entries: T[]
  /** Entries that this version doesn't know, perhaps from a newer one. They are saved again with the list. */
  strange: unknown[]
  /** Unknown fields of the record, which are saved again too. */
  fields: Record<string, unknown>
}

const FORMAT_VERSION = 1

/**
 * Parses a stored list. Null gives an empty list. Throws if the text can't be parsed, because the next save would
 * otherwise overwrite it with an empty list. The error's code says why:
 * - `corrupt`: the text is damaged, and may be renamed to save a new one
 * - `unsupported-format`: a newer version of the application has written the text
 */
export function parseStoredList<T>(
  text: string | null,
  listName: string,
  isEntry: (value: unknown) => value is T,
): StoredList<T> {
  if (text === null) return { entries: [], strange: [], fields: {} }
  let found: unknown
  try {
    found = JSON.parse(text)
  } catch {
    throw new StoreError('corrupt', `the list of ${listName} can't be read`)
  }
  const { v, [listName]: list, ...fields } = isObject(found) ? found : {}
  if (typeof v === 'number' && v > FORMAT_VERSION)
    throw new StoreError('unsupported-format', `a newer version wrote the list of ${listName}`)
  if (!Array.isArray(list)) throw new StoreError('corrupt', `the list of ${listName} is missing`)
  return { entries: list.filter(isEntry), strange: list.filter((entry) => !isEntry(entry)), fields }
}

export const serializeStoredList = <T>(
  listName: string,
  { entries, strange, fields }: StoredList<T>,
): string => JSON.stringify({ ...fields, v: FORMAT_VERSION, [listName]: [...entries, ...strange] })
