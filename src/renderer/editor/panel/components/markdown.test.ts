/*
 * Runs Markdown through HTML and back, and feeds pasted-style HTML to the converter, without a
 * browser. `parse` builds a small tree of `Piece` objects from an HTML string, which
 * `htmlToMarkdown` then walks as if they were DOM nodes. The parser handles just the simple,
 * well-nested markup used here, with attributes in double quotes.
 */
import { expect, test } from 'vitest'
import { htmlToMarkdown, markdownToHtml } from './markdown.ts'

/**
 * A `<br>` has no closing tag. If it stayed on the stack of open elements, the text after it would
 * become its child.
 */
const VOID = new Set(['BR'])
const CODES: Record<string, string> = { '&lt;': '<', '&gt;': '>', '&quot;': '"', '&amp;': '&' }

/** Minimal replacement for DOM nodes, with only the members that `htmlToMarkdown` reads. */
class Piece {
  childNodes: Piece[] = []
  constructor(
    readonly nodeName: string,
    readonly nodeType: number,
    readonly text = '',
    readonly attributes: Record<string, string> = {},
  ) {}
  get textContent(): string {
    return this.nodeType === 3 ? this.text : this.childNodes.map((child) => child.textContent).join('')
  }
  getAttribute(name: string) {
    return this.attributes[name] ?? null
  }
  /**
   * Turns the style attribute into camel-cased keys as in the DOM, so `font-weight: 700` is read
   * as `fontWeight` with the value "700".
   */
  get style() {
    const pairs = (this.attributes.style ?? '').split(';').map((pair) => pair.split(':'))
    const camel = (name = '') => name.trim().replace(/-(.)/g, (_, letter) => letter.toUpperCase())
    return Object.fromEntries(pairs.map(([name, value = '']) => [camel(name), value.trim()]))
  }
}
function parse(html: string): Node {
  // The last entry is the innermost open element, which receives new children. The outer DIV is
  // never closed by balanced input and becomes the root.
  const open = [new Piece('DIV', 1)]
  for (const [, end, name, rest, text] of html.matchAll(/<(\/?)(\w+)([^>]*)>|([^<]+)/g)) {
    const plain = (coded = '') => coded.replace(/&\w+;/g, (code) => CODES[code] ?? code)
    if (text !== undefined) open.at(-1)!.childNodes.push(new Piece('#text', 3, plain(text)))
    else if (end) open.pop()
    else {
      const attributes = [...(rest ?? '').matchAll(/([\w-]+)="([^"]*)"/g)].map(([, key, value]) => [
        key,
        plain(value),
      ])
      const piece = new Piece(name!.toUpperCase(), 1, '', Object.fromEntries(attributes))
      open.at(-1)!.childNodes.push(piece)
      if (!VOID.has(piece.nodeName)) open.push(piece)
    }
  }
  return open[0] as unknown as Node
}

test.each([
  ['Plain, **bold**, *italic*, ~~struck~~, `a*b` and [a link](https://a.example/x?y=1)'],
  ['# How to use it\n\nOne button a view.\n\n- first **one**\n- second\n1. a\n2. b'],
  ['```\nconst a = "<b>"\n- no item\n```\nafter'],
  ['2 * 3 = 6, a snake_case and a [ alone'],
  ['**a *b* c**'],
])('%s survives both ways', (markdown) => {
  expect(htmlToMarkdown(parse(markdownToHtml(markdown)))).toBe(markdown)
})

test('different spellings of the same Markdown are normalised', () => {
  const back = (markdown: string) => htmlToMarkdown(parse(markdownToHtml(markdown)))
  // Items are renumbered from 1, so 3 and 7 become 1 and 2. Indentation is dropped, and so are the
  // blank lines at the end.
  expect(back('3. a\r\n7. b\n  * c\n_d_\n#   e\n\n\n')).toBe('1. a\n2. b\n- c\n*d*\n# e')
})

test.each([
  ['<div>*not* this, _nor_ that, ~~nor~~ [this](https://a.example) \\*</div>'],
  ['<div>2019. A good year</div><div># of items</div><div>- 3 degrees</div><div>``` three</div>'],
])('text that looks like Markdown stays plain text: %s', (html) => {
  const markdown = htmlToMarkdown(parse(html))
  // Comparing the text after a round trip shows that the added backslashes are consumed again and
  // no character is lost.
  expect(parse(markdownToHtml(markdown)).textContent).toBe(parse(html).textContent)
  expect(markdownToHtml(markdown)).not.toMatch(/<(i|s|a|b|h1|ol|ul|pre|code)\b/)
})

test('scripts, unsafe links and unknown markup are removed', () => {
  const html = markdownToHtml(
    '[run](javascript:alert(1)) [data](data:text/html,x) <img src=x onerror=alert(1)> [ok](https://a.example/?a&b)',
  )
  // The `<img` stays in the output as escaped text, so it doesn't match as a tag. Both rejected
  // links stay text as well.
  expect(html.match(/<\w+[^>]*>/g)).toEqual(['<div>', '<a href="https://a.example/?a&amp;b">'])
  const pasted =
    '<section><p><span style="font-weight: 700; text-decoration: line-through">old</span></p><script>x</script></section><div><ul><li>a<ul><li>b</li></ul></li></ul></div><a href="https://a.example/(x) y">z</a>'
  // The bold mark is applied before the strikethrough, which therefore ends up outside. The nested
  // list is flattened, and brackets and spaces in the address are percent-encoded because they
  // would end the link target early.
  expect(htmlToMarkdown(parse(pasted))).toBe('~~**old**~~\n- a\n- b\n[z](https://a.example/%28x%29%20y)')
})
