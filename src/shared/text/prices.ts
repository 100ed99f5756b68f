const SPACE_PATTERN = '[^\\S\\n]'
const NUMBER = `\\d+(?:[.,:'’]\\d+|${SPACE_PATTERN}\\d{3}(?!\\d))*`
const CURRENCY_BEFORE = `(?:\\p{Sc}|(?<!\\w)[A-Z]{3})${SPACE_PATTERN}?`
/**
 * Matches the currency after the number of a price. There may be a point in between, after which the user will type the
 * cents.
 */
const CURRENCY_AFTER = `[.,]?${SPACE_PATTERN}?(?:[\\p{Sc}%]|[A-Z]{3}(?!\\w))`
/**
 * Matches a number with its currency sign or abbreviation, because people change a price as a whole. Also matches a
 * currency sign alone, which may be the beginning of a price.
 */
const PRICE = new RegExp(`(?:${CURRENCY_BEFORE})?${NUMBER}(?:${CURRENCY_AFTER})?|\\p{Sc}`, 'gu')

const UNFINISHED_PRICE = new RegExp(`(?:\\p{Sc}|\\d[.,:'’]?)${SPACE_PATTERN}?(?:[\\p{Sc}%]|[A-Z]{0,3})$`, 'u')

/** How many characters at the end of a text are examined to find out whether a price is being typed there. */
const MAX_UNFINISHED_PRICE = 16

/** Whether a text ends in such a way that the user may be typing a price. */
export const mayEndInPrice = (text: string): boolean =>
  UNFINISHED_PRICE.test(text.slice(-MAX_UNFINISHED_PRICE))

export const isSinglePrice = (text: string): boolean => text.replace(PRICE, '') === '' && text !== ''

/** A text in which each price was replaced by a single character. */
export interface FoldedText {
  text: string
  /** For each character its index in the original text, followed by the length of that text. */
  starts: ArrayLike<number>
  /** Whether any of the texts to merge contains a price. */
  hasPrices: boolean
  /**
   * Whether the character at this index replaces a price. A point after a price is part of the price, since the cents
   * may follow.
   */
  isPrice(at: number): boolean
}

/**
 * Matches a digit or a currency sign. Every price contains at least one of them, so a text without a match has no
 * prices.
 */
const PRICE_CHARACTER = /[\d\p{Sc}]/u

/**
 * Replaces each price by a single character. Equal prices get the same character. Characters that already occur in one
 * of the texts are skipped, since icon fonts may use any of them.
 */
export function foldPricesToCharacters(texts: readonly string[]): FoldedText[] {
  if (!texts.some((text) => PRICE_CHARACTER.test(text))) return toUnfoldedTexts(texts)
  const letters = new Map<string, string>()
  const prices = new Set<string>()
  let code = 0xe000
  const letterOf = (price: string) => {
    let letter = letters.get(price)
    if (letter) return letter
    do letter = String.fromCharCode(code++)
    while (texts.some((text) => text.includes(letter!)))
    letters.set(price, letter)
    prices.add(letter)
    return letter
  }
  return texts.map((text) => {
    const starts = new Int32Array(text.length + 1)
    let [folded, count, at] = ['', 0, 0]
    const pass = (to: number) => {
      folded += text.slice(at, to)
      while (at < to) starts[count++] = at++
    }
    for (const { 0: price, index } of text.matchAll(PRICE)) {
      pass(index)
      folded += letterOf(price)
      starts[count++] = at
      at += price.length
    }
    pass(text.length)
    starts[count] = at
    return {
      text: folded,
      starts,
      hasPrices: true,
      isPrice: (at) => prices.has(folded[at]!) || (/[.,:]/.test(folded[at]!) && prices.has(folded[at - 1]!)),
    }
  })
}

/** The numbers 0, 1, 2 and so on. All texts without prices share this list as their `starts`. */
let sharedIndices = new Int32Array(0)

function indicesUpTo(length: number): Int32Array {
  if (sharedIndices.length < length) sharedIndices = Int32Array.from({ length: 2 * length }, (_, at) => at)
  return sharedIndices
}

/** Returns texts in the form of `foldPricesToCharacters`, but without replacing prices. */
export const toUnfoldedTexts = (texts: readonly string[]): FoldedText[] =>
  texts.map((text) => ({
    text,
    starts: indicesUpTo(text.length + 1),
    hasPrices: false,
    isPrice: () => false,
  }))
