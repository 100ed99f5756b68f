import { needText, reject } from '../../properties/index.ts'

/**
 * How much one value may hold. A name of 1 MB or 2,000 shadows would stop the editor for half a minute, and again
 * whenever somebody opens the file.
 */
const LONGEST_NAME = 1000
const LONGEST_TEXT = 1_000_000

/** Agents are told this much of a text, and how long it is. */
export const LONGEST_TOLD = 5000
/** The same of a text that they ask for alone: longer answers don't reach every model whole. */
export const LONGEST_ALONE = 50_000

/** Why a text is too long; null for one that isn't. */
export function tooLong(text: string, isName = false): string | null {
  const most = isName ? LONGEST_NAME : LONGEST_TEXT
  return text.length > most ? `at most ${most} characters` : null
}

/** The text that a property takes. */
export function needShort(value: unknown, isName = false): string {
  const text = needText(value)
  const wrong = tooLong(text, isName)
  return wrong ? reject(wrong) : text
}

const MOST: Readonly<Record<string, number>> = { Paint: 100, Effect: 100, LayoutGrid: 100 }
const MOST_OTHERS = 1000

/** A list of values of a type of the schema. Notes what is wrong with anything else, and answers null. */
export function listOf(
  type: string,
  value: unknown,
  path: string,
  errors: string[],
  wanted = 'a list',
): readonly unknown[] | null {
  const most = Object.hasOwn(MOST, type) ? MOST[type]! : MOST_OTHERS
  if (Array.isArray(value) && value.length <= most) return value
  errors.push(`${path}: ${Array.isArray(value) ? `at most ${most}` : wanted}`)
  return null
}
