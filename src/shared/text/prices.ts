const GAP = '[^\\S\\n]'
const NUMBER = `\\d+(?:[.,:'’]\\d+|${GAP}\\d{3}(?!\\d))*`
const BEFORE = `(?:\\p{Sc}|(?<!\\w)[A-Z]{3})${GAP}?`
/** Behind a number there may be a point that was typed on the way to the cents. */
const BEHIND = `[.,]?${GAP}?(?:[\\p{Sc}%]|[A-Z]{3}(?!\\w))`
/**
 * A number with its money, by sign or by name, which people mean as a whole. Whoever begins with the sign has written a price
 * as well.
 */
const PRICE = new RegExp(`(?:${BEFORE})?${NUMBER}(?:${BEHIND})?|\\p{Sc}`, 'gu')

const BEGUN = new RegExp(`(?:\\p{Sc}|\\d[.,:'’]?)${GAP}?(?:[\\p{Sc}%]|[A-Z]{0,3})$`, 'u')

/** Characters at a text's end that tell whether a price is being written there. */
const LONGEST_BEGUN = 16

/** Whether somebody who wrote so far may be writing a price. */
export const endsInPrice = (text: string): boolean => BEGUN.test(text.slice(-LONGEST_BEGUN))

export const isOnePrice = (text: string): boolean => text.replace(PRICE, '') === '' && text !== ''

/** A text in which each price is one letter. */
export interface Folded {
  text: string
  /** Where its letters stand in the text itself, and the end behind them. */
  starts: ArrayLike<number>
  /** Whether one of the texts that are merged has a price. */
  hasPrices: boolean
  /** Of a stop behind a price as well: whoever types it may be on the way to the cents. */
  isPrice(at: number): boolean
}

/** Every price contains a digit or a currency sign. */
const OF_PRICES = /[\d\p{Sc}]/u

/** Equal prices become equal letters, which none of the texts has: fonts of icons may use any. */
export function foldPrices(texts: readonly string[]): Folded[] {
  if (!texts.some((text) => OF_PRICES.test(text))) return asLetters(texts)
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

/** The numbers from 0 on: the indices of all texts without prices. */
let counted = new Int32Array(0)

function countTo(length: number): Int32Array {
  if (counted.length < length) counted = Int32Array.from({ length: 2 * length }, (_, at) => at)
  return counted
}

/** The same with each letter by itself. */
export const asLetters = (texts: readonly string[]): Folded[] =>
  texts.map((text) => ({ text, starts: countTo(text.length + 1), hasPrices: false, isPrice: () => false }))
