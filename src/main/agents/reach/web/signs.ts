/**
 * Runs in the page, and so knows nothing from outside: notes on each item of a list the sign that the browser puts before
 * it, such as "•" or "3.", which scripts can't read.
 */
export function noteSigns(): void {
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
  function numberOf(item: Element): number {
    const list = item.parentElement instanceof HTMLOListElement ? item.parentElement : null
    const step = list?.reversed ? -1 : 1
    let passed = 0
    for (let each: Element | null = item; each; each = each.previousElementSibling) {
      if (each !== item && isItem(each)) passed++
      if (each.hasAttribute('value')) return Number(each.getAttribute('value')) + passed * step
    }
    const first = list?.reversed && !list.hasAttribute('start') ? [...list.children].filter(isItem).length : 1
    return (list?.hasAttribute('start') ? list.start : first) + passed * step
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
