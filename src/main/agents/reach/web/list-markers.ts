/**
 * Runs in the page, so this function can't use anything from outside. Stores the marker of each list item in an
 * attribute, for example "•" or "3.", because scripts can't read markers.
 */
export function storeListMarkers(): void {
  const SYMBOLS: Record<string, string> = {
    disc: '•',
    circle: '◦',
    square: '▪',
    'disclosure-closed': '▸',
    'disclosure-open': '▾',
  }
  const ROMAN: [string, number][] = [
    ['m', 1000],
    ['cm', 900],
    ['d', 500],
    ['cd', 400],
    ['c', 100],
    ['xc', 90],
    ['l', 50],
    ['xl', 40],
    ['x', 10],
    ['ix', 9],
    ['v', 5],
    ['iv', 4],
    ['i', 1],
  ]
  const roman = (number: number): string => {
    let [text, rest] = ['', number]
    for (const [letters, worth] of ROMAN) for (; rest >= worth; rest -= worth) text += letters
    return text
  }
  const letters = (number: number): string =>
    number > 0 ? letters(Math.floor((number - 1) / 26)) + String.fromCharCode(97 + ((number - 1) % 26)) : ''

  const isItem = (element: Element) => getComputedStyle(element).display.includes('list-item')
  const numbers = new Map<Element, number>()
  /** Numbers all items of a list at once, because it may have thousands. */
  function count(list: Element): void {
    const items = [...list.children].filter(isItem)
    const ordered = list instanceof HTMLOListElement ? list : null
    const step = ordered?.reversed ? -1 : 1
    let next = ordered?.hasAttribute('start') ? ordered.start : step < 0 ? items.length : 1
    for (const item of items) {
      if (item.hasAttribute('value')) next = Number(item.getAttribute('value'))
      numbers.set(item, next)
      next += step
    }
  }
  function numberOf(item: Element): number {
    if (!numbers.has(item) && item.parentElement) count(item.parentElement)
    return numbers.get(item) ?? 1
  }

  function signOf(item: Element): string {
    const { content } = getComputedStyle(item, '::marker')
    const { listStyleType: type } = getComputedStyle(item)
    const [, own] = /^"(.*)"$/s.exec(content) ?? /^"(.*)"$/s.exec(type) ?? []
    if (own !== undefined) return own
    if (type === 'none' || content === 'none') return ''
    const symbol = SYMBOLS[type]
    if (symbol) return symbol
    const number = numberOf(item)
    const isCounted = number > 0 && number < 4000
    if (isCounted && type.endsWith('-roman'))
      return `${type.startsWith('upper') ? roman(number).toUpperCase() : roman(number)}.`
    if (isCounted && /-(?:alpha|latin)$/.test(type))
      return `${type.startsWith('upper') ? letters(number).toUpperCase() : letters(number)}.`
    return `${type === 'decimal-leading-zero' ? `${number}`.padStart(2, '0') : number}.`
  }

  for (const element of document.querySelectorAll('li, summary'))
    if (isItem(element)) {
      const sign = signOf(element).trim()
      if (sign) element.setAttribute('data-mirelo-sign', sign)
    }
}
