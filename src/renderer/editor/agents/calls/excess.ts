import { tooLong } from '../../../../shared/agents/schema/limits.ts'
import { LARGEST } from '../../../../shared/document/largest.ts'

/** Of layers: their tools refuse one property and go on with the others. A file's bytes are as long as they are. */
const APART: ReadonlySet<string> = new Set(['nodes', 'updates', 'properties', 'data'])
/** Of variables, modes, styles, pages, properties of components. */
const NAMES: ReadonlySet<string> = new Set(['name', 'names', 'modes', 'newValue'])
const PLACES: ReadonlySet<string> = new Set(['x', 'y', 'width', 'height'])

/** What in a call's arguments is more than the editor could show, whichever tool it is for; null when nothing is. */
export function excessIn(given: unknown, key = '', path = ''): string | null {
  if (typeof given === 'string') {
    const wrong = tooLong(given, NAMES.has(key))
    return wrong && `${path}: ${wrong}`
  }
  if (typeof given === 'number')
    return PLACES.has(key) && Math.abs(given) > LARGEST ? `${path}: at most ${LARGEST}` : null
  if (typeof given !== 'object' || given === null) return null
  for (const [name, value] of Object.entries(given)) {
    const isItem = Array.isArray(given)
    if (APART.has(name)) continue
    const wrong = excessIn(
      value,
      isItem ? key : name,
      isItem ? `${path}[${name}]` : path ? `${path}.${name}` : name,
    )
    if (wrong) return wrong
  }
  return null
}
