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

/** Whether somebody who wrote so far may be writing a price. */
export const endsInPrice = (text: string): boolean => BEGUN.test(text)

export const isOnePrice = (text: string): boolean => text.replace(PRICE, '') === '' && text !== ''

/** A text in which each price is one letter. */
export interface Folded {
  text: string
  /** Where its letters stand in the text itself, and the end behind them. */
  starts: ArrayLike<number>
  /** Of a stop behind a price as well: whoever types it may be on the way to the cents. */
  isPrice(at: number): boolean
}

/** Equal prices become equal letters, which none of the texts has: fonts of icons may use any. */
export function foldPrices(texts: readonly string[]): Folded[] {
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
    const starts: number[] = []
    let [folded, at] = ['', 0]
    const pass = (to: number) => {
      folded += text.slice(at, to)
      for (; at < to; at++) starts.push(at)
    }
    for (const { 0: price, index } of text.matchAll(PRICE)) {
      pass(index)
      folded += letterOf(price)
      starts.push(at)
      at += price.length
    }
    pass(text.length)
    starts.push(at)
    return {
      text: folded,
      starts,
      isPrice: (at) => prices.has(folded[at]!) || (/[.,:]/.test(folded[at]!) && prices.has(folded[at - 1]!)),
    }
  })
}

/** The same with each letter by itself. */
export const asLetters = (texts: readonly string[]): Folded[] =>
  texts.map((text) => ({
    text,
    starts: Array.from({ length: text.length + 1 }, (_, at) => at),
    isPrice: () => false,
  }))
