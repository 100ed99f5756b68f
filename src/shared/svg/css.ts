/** Parses the part of CSS that SVG files usually contain: declarations, and rules with simple selectors. */

export type Declarations = Map<string, string>

export interface CssRule {
  selector: { tag?: string; id?: string; classes: string[] }
  specificity: number
  order: number
  decls: Declarations
}

/** Parses a list of declarations. `!important` is ignored. */
export function parseDeclarations(text: string): Declarations {
  const decls: Declarations = new Map()
  for (const part of text.split(';')) {
    const colon = part.indexOf(':')
    if (colon < 0) continue
    const property = part.slice(0, colon).trim().toLowerCase()
    const value = part
      .slice(colon + 1)
      .replace(/!important/i, '')
      .trim()
    if (property && value) decls.set(property, value)
  }
  return decls
}

/**
 * Parses a style sheet. Returns one rule for each simple selector, which consists only of a tag name, classes and an
 * id. `ruleCounter` numbers the rules across all style sheets.
 */
export function parseCss(text: string, ruleCounter: { n: number }): CssRule[] {
  const rules: CssRule[] = []
  for (const block of withoutAtRules(withoutComments(text)).split('}').slice(0, -1)) {
    const open = block.indexOf('{')
    if (open < 0) continue
    const decls = parseDeclarations(block.slice(open + 1))
    // a statement such as `@import` ends at its semicolon and doesn't belong to the next selector
    const selectors = block.slice(block.lastIndexOf(';', open) + 1, open)
    for (const written of selectors.split(',')) {
      const selector = parseSimpleSelector(written.trim())
      if (!selector) continue
      const specificity = (selector.id ? 100 : 0) + selector.classes.length * 10 + (selector.tag ? 1 : 0)
      rules.push({ selector, specificity, order: ruleCounter.n++, decls })
    }
  }
  return rules
}

function withoutComments(text: string): string {
  let kept = ''
  for (let at = 0; ; ) {
    const start = text.indexOf('/*', at)
    const end = start < 0 ? -1 : text.indexOf('*/', start + 2)
    if (end < 0) return kept + text.slice(at)
    kept += text.slice(at, start)
    at = end + 2
  }
}

/**
 * Removes rules such as `@media` and `@font-face`. They apply to other situations, such as printing, and don't affect
 * how the drawing looks.
 */
function withoutAtRules(text: string): string {
  let kept = ''
  let open = -1
  for (let at = 0; ; ) {
    const start = text.indexOf('@', at)
    if (open < start) open = text.indexOf('{', start)
    if (start < 0 || open < 0) return kept + text.slice(at)
    kept += text.slice(at, start)
    const head = text.slice(start, open)
    at = head.includes(';') ? start + head.indexOf(';') + 1 : findBlockEnd(text, open)
  }
}

/** Returns the index after the closing brace of the block whose opening brace is at `openBraceIndex`. */
function findBlockEnd(text: string, openBraceIndex: number): number {
  let depth = 0
  for (let at = openBraceIndex; at < text.length; at++) {
    if (text[at] === '{') depth++
    else if (text[at] === '}' && --depth === 0) return at + 1
  }
  return text.length
}

function parseSimpleSelector(text: string): CssRule['selector'] | null {
  const [head, ...parts] = /^[.#]/.test(text) ? ['', ...text.split(/(?=[.#])/)] : text.split(/(?=[.#])/)
  const tag = head && head !== '*' ? head : undefined
  if ((tag && !/^[A-Za-z][\w-]*$/.test(tag)) || !parts.every((part) => /^[.#][\w-]+$/.test(part))) return null
  const named = (sign: string) => parts.filter((part) => part[0] === sign).map((part) => part.slice(1))
  return { tag, id: named('#')[0], classes: named('.') }
}
