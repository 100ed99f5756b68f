import { escapeHtml } from '../../../../shared/html.ts'
import { normalizeTypedUrl } from '../../../../shared/links.ts'

/**
 * Converts component descriptions between Markdown and HTML. The supported subset is: one level of headings, flat
 * lists, code, bold, italic, strikethrough and links. A backslash escapes a special character.
 *
 * Descriptions from other files and pasted text are converted here too, so no other markup gets into a page.
 */

/**
 * Returns the URL for a link to a web page or an email address. Returns null for any other scheme, because a link such
 * as "javascript:…" in a shared component's description could run code.
 */
export function toSafeUrl(target: string): string | null {
  const link = normalizeTypedUrl(target)
  return link && /^(https?|mailto):/.test(link) ? link : null
}

type Rule = readonly [pattern: RegExp, html: (...parts: string[]) => string | null]

/** Inline syntax and the HTML for it. At each position of a text, the first rule that matches is applied. */
const INLINE_RULES: readonly Rule[] = [
  [/^\\([\\`*_~[\]#.-])/, (_, sign = '') => escapeHtml(sign)],
  [/^`([^`]+)`/, (_, code = '') => `<code>${escapeHtml(code)}</code>`],
  [
    /^\*\*((?:\\.|[^*\\])(?:\\.|(?!\*\*)[^\\])*)\*\*/,
    (_, inner = '') => `<b>${inlineMarkdownToHtml(inner)}</b>`,
  ],
  [/^~~((?:\\.|[^\\])+?)~~/, (_, inner = '') => `<s>${inlineMarkdownToHtml(inner)}</s>`],
  [/^\*((?:\\.|[^*\\])+)\*/, (_, inner = '') => `<i>${inlineMarkdownToHtml(inner)}</i>`],
  [/^_((?:\\.|[^_\\])+)_/, (_, inner = '') => `<i>${inlineMarkdownToHtml(inner)}</i>`],
  [
    /^\[((?:\\.|[^\]\\])+)\]\(([^)\s]+)\)/,
    (_, label = '', target = '') =>
      toSafeUrl(target) && `<a href="${escapeHtml(target)}">${inlineMarkdownToHtml(label)}</a>`,
  ],
]

/** Converts the inline formatting of one line to HTML. */
export function inlineMarkdownToHtml(line: string): string {
  let html = ''
  for (let rest = line; rest; ) {
    let taken = 0
    for (const [pattern, write] of INLINE_RULES) {
      const found = pattern.exec(rest)
      const written = found && write(...found)
      if (!found || written === null) continue
      html += written
      taken = found[0].length
      break
    }
    if (!taken) {
      const next = rest.slice(1).search(/[`*~_[\\]/)
      taken = next < 0 ? rest.length : next + 1
      html += escapeHtml(rest.slice(0, taken))
    }
    rest = rest.slice(taken)
  }
  return html
}

const LIST_ITEM = /^\s*([-*]|\d+\.)\s+(.*)$/

export function markdownToHtml(markdown: string): string {
  if (!markdown) return ''
  const lines = markdown.replace(/\r\n?/g, '\n').split('\n')
  let html = ''
  let list = ''
  const close = () => {
    if (list) html += `</${list}>`
    list = ''
  }
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at] ?? ''
    const [, marker, text = ''] = LIST_ITEM.exec(line) ?? []
    if (marker) {
      const kind = /\d/.test(marker) ? 'ol' : 'ul'
      if (kind !== list) {
        close()
        html += `<${kind}>`
        list = kind
      }
      html += `<li>${inlineMarkdownToHtml(text)}</li>`
      continue
    }
    close()
    const heading = /^#\s+(.*)$/.exec(line)
    if (line.startsWith('```')) {
      const end = lines.findIndex((each, i) => i > at && each.startsWith('```'))
      const last = end < 0 ? lines.length : end
      html += `<pre>${escapeHtml(lines.slice(at + 1, last).join('\n'))}</pre>`
      at = last
    } else if (heading) html += `<h1>${inlineMarkdownToHtml(heading[1] ?? '')}</h1>`
    else html += `<div>${line ? inlineMarkdownToHtml(line) : '<br>'}</div>`
  }
  close()
  return html
}

// ---------------------------------------------------------------- HTML to Markdown

const BLOCKS = new Set(
  'DIV P UL OL PRE H1 H2 H3 H4 H5 H6 SECTION ARTICLE HEADER FOOTER MAIN BLOCKQUOTE TABLE TBODY THEAD TR'.split(
    ' ',
  ),
)
const MARK_BY_TAG: Readonly<Record<string, string>> = {
  B: '**',
  STRONG: '**',
  I: '*',
  EM: '*',
  S: '~~',
  STRIKE: '~~',
  DEL: '~~',
}
const IGNORED_TAGS = new Set(['STYLE', 'SCRIPT', 'TITLE', 'HEAD', 'TEMPLATE'])

const isBlock = (node: Node) => BLOCKS.has(node.nodeName)
const wrapInMark = (mark: string, inner: string) => (inner.trim() ? mark + inner + mark : inner)

function marksOfSpan({ style }: HTMLElement): string[] {
  const { fontWeight = '', fontStyle = '', textDecoration = '', textDecorationLine = '' } = style ?? {}
  return [
    ...(fontWeight === 'bold' || Number(fontWeight) >= 600 ? ['**'] : []),
    ...(fontStyle === 'italic' ? ['*'] : []),
    ...(`${textDecoration} ${textDecorationLine}`.includes('line-through') ? ['~~'] : []),
  ]
}

/** Converts an inline DOM node to Markdown. If `shouldEscape`, special characters in its text are escaped. */
function inlineNodeToMarkdown(node: Node, shouldEscape: boolean): string {
  if (node.nodeType === 3) {
    const text = (node.textContent ?? '').replaceAll('\u00a0', ' ')
    return shouldEscape ? text.replace(/[\\`*_~[\]]/g, '\\$&') : text
  }
  if (node.nodeType !== 1 || IGNORED_TAGS.has(node.nodeName)) return ''
  const element = node as HTMLElement
  const inner = [...element.childNodes].map((child) => inlineNodeToMarkdown(child, shouldEscape)).join('')
  const mark = MARK_BY_TAG[element.nodeName]
  if (mark) return wrapInMark(mark, inner)
  switch (element.nodeName) {
    case 'BR':
      return '\n'
    case 'CODE':
      return `\`${element.textContent}\``
    case 'A': {
      const href = element.getAttribute('href')
      const target = href?.replace(
        /[\s()]/g,
        (sign) => `%${sign.charCodeAt(0).toString(16).padStart(2, '0')}`,
      )
      return target ? `[${inner}](${target})` : inner
    }
    case 'SPAN':
      return marksOfSpan(element).reduce((text, each) => wrapInMark(each, text), inner)
    default:
      return inner
  }
}

/** Escapes the start of a plain line that Markdown would read as a list item or a heading. */
const escapeLineStart = (line: string) =>
  line
    .replace(/^(\s*)(-)(?=\s)/, '$1\\$2')
    .replace(/^(\s*\d+)\.(?=\s)/, '$1\\.')
    .replace(/^#(?=\s)/, '\\#')

/**
 * Converts inline DOM nodes to lines of Markdown. Special characters are escaped only in lines that would otherwise be
 * read as formatting.
 */
function inlineNodesToLines(
  nodes: readonly Node[],
  toHtml: (line: string) => string,
  escapeStart = (line: string) => line,
): string[] {
  const lines = (literal: boolean) =>
    nodes
      .map((node) => inlineNodeToMarkdown(node, literal))
      .join('')
      .replace(/\n$/, '')
      .split('\n')
  const marked = lines(true).map(escapeStart)
  return lines(false).map((line, i) =>
    toHtml(line) === toHtml(marked[i] ?? line) ? line : (marked[i] ?? line),
  )
}

const paragraphLines = (nodes: readonly Node[]) => inlineNodesToLines(nodes, markdownToHtml, escapeLineStart)

function listToLines(list: Node, isNumbered: boolean): string[] {
  const lines: string[] = []
  let count = 0
  for (const item of list.childNodes) {
    if (item.nodeType !== 1) continue
    const inner = [...item.childNodes]
    const [first = '', ...more] = inlineNodesToLines(
      inner.filter((node) => !/^[UO]L$/.test(node.nodeName)),
      inlineMarkdownToHtml,
    )
    lines.push(`${isNumbered ? `${++count}.` : '-'} ${first}`, ...more)
    for (const node of inner)
      if (/^[UO]L$/.test(node.nodeName)) lines.push(...listToLines(node, node.nodeName === 'OL'))
  }
  return lines
}

function blockToLines(block: Node): string[] {
  const inner = [...block.childNodes]
  switch (block.nodeName) {
    case 'UL':
    case 'OL':
      return listToLines(block, block.nodeName === 'OL')
    case 'PRE':
      return ['```', ...(block.textContent ?? '').replace(/\n$/, '').split('\n'), '```']
    case 'H1':
    case 'H2':
    case 'H3':
    case 'H4':
    case 'H5':
    case 'H6':
      return [`# ${inlineNodesToLines(inner, inlineMarkdownToHtml).join(' ').trim()}`]
    default:
      // pasted pages and the browser's own editing put blocks inside other blocks
      return inner.some(isBlock) ? childrenToLines(block) : paragraphLines(inner)
  }
}

const hasVisibleContent = (node: Node) =>
  node.nodeType === 3 ? !!node.textContent?.trim() : node.nodeType === 1 && !IGNORED_TAGS.has(node.nodeName)

function childrenToLines(root: Node): string[] {
  const lines: string[] = []
  let run: Node[] = []
  const flush = () => {
    // whitespace between two blocks of a page isn't a line of text
    if (run.some(hasVisibleContent)) lines.push(...paragraphLines(run))
    run = []
  }
  for (const node of root.childNodes) {
    if (isBlock(node)) {
      flush()
      lines.push(...blockToLines(node))
    } else run.push(node)
  }
  flush()
  return lines
}

export function htmlToMarkdown(root: Node): string {
  const lines = childrenToLines(root)
  while (lines.length && !lines.at(-1)?.trim()) lines.pop()
  return lines.join('\n')
}
