import { isObject } from '../../shared/json.ts'
import { StoreError } from '../../shared/store/index.ts'

/** What lies beside a local file for developers: a list of one kind of entry. */
export interface KeptList<T> {
  entries: T[]
  /** Entries and fields that a later version may have written: they go along with each write. */
  strange: unknown[]
  fields: Record<string, unknown>
}

const VERSION = 1

/**
 * Reads such a record; a missing one is empty. A text that can't be read throws: whoever took it for empty would write
 * over it next. `corrupt` ones may be set aside, `unsupported-format` ones belong to a newer version.
 */
export function readList<T>(
  text: string | null,
  name: string,
  isEntry: (value: unknown) => value is T,
): KeptList<T> {
  if (text === null) return { entries: [], strange: [], fields: {} }
  let found: unknown
  try {
    found = JSON.parse(text)
  } catch {
    throw new StoreError('corrupt', `the list of ${name} can't be read`)
  }
  const { v, [name]: list, ...fields } = isObject(found) ? found : {}
  if (typeof v === 'number' && v > VERSION)
    throw new StoreError('unsupported-format', `a newer version wrote the list of ${name}`)
  if (!Array.isArray(list)) throw new StoreError('corrupt', `the list of ${name} is missing`)
  return { entries: list.filter(isEntry), strange: list.filter((entry) => !isEntry(entry)), fields }
}

export const writeList = <T>(name: string, { entries, strange, fields }: KeptList<T>): string =>
  JSON.stringify({ ...fields, v: VERSION, [name]: [...entries, ...strange] })
