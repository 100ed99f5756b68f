import { rejectValue, requireString } from '../../properties/index.ts'

/**
 * Maximum length of a name, in characters. A name of 1 MB would stop the editor for half a minute, and again whenever
 * the file is opened.
 */
const LONGEST_NAME = 1000
/** Maximum length of a text, in characters. */
const LONGEST_TEXT = 1_000_000

/**
 * How many characters of a text agents see when several layers are described. They are also told the text's full
 * length.
 */
export const MAX_SHOWN_TEXT = 5000
/** Number of characters that agents see if they request a single text. Some models cut off longer results. */
export const MAX_SINGLE_SHOWN_TEXT = 50_000

/** Returns why a text is too long, or null if it isn't. */
export function findLengthProblem(text: string, isName = false): string | null {
  const most = isName ? LONGEST_NAME : LONGEST_TEXT
  return text.length > most ? `at most ${most} characters` : null
}

/** Returns the value if it is a text within the length limit. Rejects all other values. */
export function requireTextWithinLimit(value: unknown, isName = false): string {
  const text = requireString(value)
  const wrong = findLengthProblem(text, isName)
  return wrong ? rejectValue(wrong) : text
}

/** Maximum number of paints, effects or guides in a list. 2,000 shadows would stop the editor for half a minute. */
const MOST: Readonly<Record<string, number>> = { Paint: 100, Effect: 100, LayoutGrid: 100 }
/** Maximum length of all other lists. */
const MOST_OTHERS = 1000

/**
 * Returns a list of values of the given schema type. Adds an error and returns null if the value isn't a list or is too
 * long.
 */
export function validateList(
  elementType: string,
  value: unknown,
  path: string,
  errors: string[],
  expectedText = 'a list',
): readonly unknown[] | null {
  const most = Object.hasOwn(MOST, elementType) ? MOST[elementType]! : MOST_OTHERS
  if (Array.isArray(value) && value.length <= most) return value
  errors.push(`${path}: ${Array.isArray(value) ? `at most ${most}` : expectedText}`)
  return null
}
