import { applyEdits, modify, type ParseError, parse, printParseErrorCode } from 'jsonc-parser'
import { isObject } from '../../../shared/json.ts'
import { type ConfigFormat, OUR_NAME, type ServerEntry } from './config.ts'

const BYTE_ORDER_MARK = '\uFEFF'

/** Edits settings in JSON with comments. All text except our entry stays exactly as it was. */
export function createJsonFormat(key: string): ConfigFormat {
  const paste = (entry: ServerEntry) => JSON.stringify({ [key]: { [OUR_NAME]: entry } }, null, 2)
  const edit = (text: string, path: string[], value: unknown) =>
    // pass no formatting options, because neighbouring entries would be reformatted too
    applyEdits(text, modify(text, path, value, {}))
  return {
    key,
    textToPaste: paste,
    read: parseJsonWithComments,
    addEntry: (text, entry) => (text.trim() ? edit(text, [key, OUR_NAME], entry) : `${paste(entry)}\n`),
    removeEntry: (text) => edit(text, [key, OUR_NAME], undefined),
  }
}

function parseJsonWithComments(text: string): Record<string, unknown> {
  if (!text.trim()) return {}
  const errors: ParseError[] = []
  const value = parse(text.startsWith(BYTE_ORDER_MARK) ? text.slice(1) : text, errors, {
    allowTrailingComma: true,
  })
  const [error] = errors
  if (error) {
    const line = text.slice(0, error.offset).split('\n').length
    throw new Error(`${printParseErrorCode(error.error)} in line ${line}`)
  }
  if (!isObject(value)) throw new Error('not a JSON object')
  return value
}
