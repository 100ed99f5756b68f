import { findLengthProblem } from '../../../../shared/agents/schema/limits.ts'
import { MAX_EXACT_NUMBER } from '../../../../shared/document/max-exact-number.ts'

/**
 * Arguments that aren't checked here. Tools check the properties of layers themselves, so that one bad value doesn't
 * stop the others. `data` contains a file's bytes, which may be long.
 */
const UNCHECKED_ARGS: ReadonlySet<string> = new Set(['nodes', 'updates', 'properties', 'data'])
/** Arguments that contain names, for which a lower limit applies. */
const NAME_ARGS: ReadonlySet<string> = new Set(['name', 'names', 'modes', 'newValue'])
/** Arguments that contain positions or sizes. */
const GEOMETRY_ARGS: ReadonlySet<string> = new Set(['x', 'y', 'width', 'height'])

/**
 * Checks the arguments of a tool call against the editor's limits, such as the length of texts. Returns a message about
 * the first value that exceeds one, or null.
 */
export function findArgumentLimitError(argument: unknown, key = '', path = ''): string | null {
  if (typeof argument === 'string') {
    const wrong = findLengthProblem(argument, NAME_ARGS.has(key))
    return wrong && `${path}: ${wrong}`
  }
  if (typeof argument === 'number')
    return GEOMETRY_ARGS.has(key) && Math.abs(argument) > MAX_EXACT_NUMBER
      ? `${path}: at most ${MAX_EXACT_NUMBER}`
      : null
  if (typeof argument !== 'object' || argument === null) return null
  for (const [name, value] of Object.entries(argument)) {
    const isItem = Array.isArray(argument)
    if (UNCHECKED_ARGS.has(name)) continue
    const wrong = findArgumentLimitError(
      value,
      isItem ? key : name,
      isItem ? `${path}[${name}]` : path ? `${path}.${name}` : name,
    )
    if (wrong) return wrong
  }
  return null
}
