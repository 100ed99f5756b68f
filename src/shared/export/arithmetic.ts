/** The value of a plain sum: numbers with + − * /, powers and parentheses; NaN for anything else. */
export function evaluate(text: string): number {
  const tokens = text.replace(/\s+/g, '').match(/\d*\.?\d+(?:e[+-]?\d+)?|[-+*/^()]|./g) ?? []
  let at = 0
  const value = (): number => {
    const token = tokens[at++]
    if (token === '-') return -power()
    if (token === '+') return power()
    if (token === '(') {
      const inner = sum()
      return tokens[at++] === ')' ? inner : Number.NaN
    }
    return token === undefined ? Number.NaN : Number(token)
  }
  const power = (): number => {
    const base = value()
    if (tokens[at] !== '^') return base
    at++
    return base ** power()
  }
  const product = (): number => {
    let result = power()
    while (tokens[at] === '*' || tokens[at] === '/')
      result = tokens[at++] === '*' ? result * power() : result / power()
    return result
  }
  const sum = (): number => {
    let result = product()
    while (tokens[at] === '+' || tokens[at] === '-')
      result = tokens[at++] === '+' ? result + product() : result - product()
    return result
  }
  const result = sum()
  return at === tokens.length ? result : Number.NaN
}
