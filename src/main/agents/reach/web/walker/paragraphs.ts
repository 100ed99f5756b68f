import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'
import { captureAppearance, IMAGE_ELEMENTS, isClippedToText, isDrawnByBrowser } from './appearance.ts'
import { ancestorEffects } from './capture-state.ts'
import { isHidden, isOutsidePage, parsePixels, roundToHundredths, toPageRect } from './geometry.ts'
import { createTextBox, textAlignOf, textColors, toTextStyle } from './texts.ts'

/** A piece of text with one style. */
interface TextPiece {
  node: Text
  style: CSSStyleDeclaration
  /**
   * Underline or strikethrough. Browsers also draw it under nested elements, although these don't inherit the CSS
   * property.
   */
  td: string
  /** Whether the text is superscript or subscript. */
  shift: '' | 'super' | 'sub'
}
/** A part of a paragraph: text, a line break, or a horizontal gap. A gap is its width in px. */
type ParagraphPart = TextPiece | 'break' | number

interface ParagraphParts {
  steps: ParagraphPart[]
  /** Backgrounds of highlighted words, which are behind the text. */
  marks: CaptureBox[]
  /** Elements inside the paragraph that are positioned elsewhere on the page. */
  apart: Element[]
}

/**
 * How much padding and border a highlighted word may have above and below together, in px. With more it counts as a
 * button.
 */
const MAX_HIGHLIGHT_PADDING = 10

/** How far a line may start from the edge of its box, in px. A highlighted first word moves it a little. */
const MAX_INDENT = 8

const SMALL_CHARACTERS = {
  super: new Map([...'0123456789+-=()n'].map((sign, i) => [sign, [...'⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿ'][i]!])),
  sub: new Map([...'0123456789+-=()n'].map((sign, i) => [sign, [...'₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₙ'][i]!])),
}

const isPiece = (step: ParagraphPart): step is TextPiece => typeof step === 'object'

/** Whether a node continues the line of the previous node. */
export function isInlineContent(node: Node): boolean {
  if (!(node instanceof Element)) return true
  const { display, position, float } = getComputedStyle(node)
  return (
    /^(?:inline|none)/.test(display) ||
    /absolute|fixed/.test(position) ||
    (node.localName === 'br' && float === 'none')
  )
}

/** Whether an element has only one line of text. */
const hasSingleLine = (element: Element, { fontSize }: CSSStyleDeclaration): boolean =>
  element.getBoundingClientRect().height < parsePixels(fontSize) * 2 + MAX_HIGHLIGHT_PADDING

/** Returns the space before and after the text in an element that isn't `display: inline`, in px. */
function measureSpaceAroundText(box: Element): [before: number, behind: number] {
  const range = document.createRange()
  range.selectNodeContents(box)
  const [around, words] = [box.getBoundingClientRect(), range.getBoundingClientRect()]
  return words.width > 0 ? [words.left - around.left, around.right - words.right] : [around.width, 0]
}

/** Adds a node's text to a paragraph. Returns false if the node can't be part of a text layer. */
function tryAddToParagraph(
  node: Node,
  { style, td, shift }: Omit<TextPiece, 'node'>,
  paragraphParts: ParagraphParts,
): boolean {
  if (node instanceof Text) {
    paragraphParts.steps.push({ node, style, td, shift })
    return true
  }
  if (!(node instanceof Element)) return true
  if (node.localName === 'br') return paragraphParts.steps.push('break') > 0
  const own = getComputedStyle(node)
  if (own.display === 'none') return true
  if (/absolute|fixed/.test(own.position)) return paragraphParts.apart.push(node) > 0
  const isWords =
    (own.display === 'inline' || (own.display === 'inline-block' && hasSingleLine(node, own))) &&
    !(node.localName in IMAGE_ELEMENTS) &&
    !node.matches('button, input, select, textarea') &&
    !isDrawnByBrowser(node, own) &&
    !own.content.startsWith('url(') &&
    !node.shadowRoot &&
    !(node instanceof HTMLSlotElement) &&
    !isHidden(own) &&
    Number(own.opacity) === 1 &&
    !isClippedToText(own)
  if (!isWords) return false
  const sides = (side: 'Left' | 'Right' | 'Top' | 'Bottom') =>
    parsePixels(own[`padding${side}`]) + parsePixels(own[`border${side}Width`])
  const looks = captureAppearance(own, node.getBoundingClientRect())
  const { bg, bt, br, bb, bl } = looks.c!
  if (bg ?? bt ?? br ?? bb ?? bl ?? looks.bgi) {
    if (sides('Top') + sides('Bottom') > MAX_HIGHLIGHT_PADDING || looks.bgi) return false
    for (const part of node.getClientRects())
      if (part.width >= 1)
        paragraphParts.marks.push({
          kind: 'box',
          tag: node.localName,
          ...toPageRect(part),
          ...looks,
          clip: false,
          children: [],
        })
  }
  const inner = {
    style: own,
    td: own.textDecorationLine === 'none' ? td : own.textDecorationLine,
    shift: own.verticalAlign === 'super' || own.verticalAlign === 'sub' ? own.verticalAlign : shift,
  } as const
  const [before, behind] =
    own.display === 'inline' ? [sides('Left'), sides('Right')] : measureSpaceAroundText(node)
  // a text layer can't start with a gap
  if (before > MAX_INDENT && !paragraphParts.steps.some(isPiece)) return false
  paragraphParts.steps.push(parsePixels(own.marginLeft) + before)
  const isWhole = [...node.childNodes].every((child) => tryAddToParagraph(child, inner, paragraphParts))
  paragraphParts.steps.push(parsePixels(own.marginRight) + behind)
  return isWhole
}

interface Line {
  left: number
  right: number
  top: number
  bottom: number
  /** Width of the line's first word, in px. */
  first: number
  /** Whether the line starts after a line break in the page's text, and not where the browser has wrapped it. */
  isOwn: boolean
  /** Number of empty lines before this one. */
  after: number
}

function measureLines(paragraphParts: readonly ParagraphPart[]): Line[] {
  const lines: Line[] = []
  const range = document.createRange()
  /** Number of line breaks since the last word. */
  let ends = 1
  for (const step of paragraphParts) {
    if (step === 'break') ends++
    if (!isPiece(step)) continue
    const { data } = step.node
    const endsIn = (from: number, to?: number) =>
      step.style.whiteSpace.startsWith('pre') ? data.slice(from, to).split('\n').length - 1 : 0
    let end = 0
    for (const { index, 0: word } of data.matchAll(/\S+/g)) {
      ends += endsIn(end, index)
      end = index + word.length
      range.setStart(step.node, index)
      range.setEnd(step.node, end)
      for (const { left, right, top, bottom } of range.getClientRects()) {
        const line = lines.at(-1)
        const isOwn = ends > 0
        const middle = (top + bottom) / 2
        // superscript and subscript are slightly higher or lower in the same line
        const isSame = line && !isOwn && middle > line.top && middle < line.bottom && left > line.left
        if (isSame) {
          line.right = Math.max(line.right, right)
          line.top = Math.min(line.top, top)
          line.bottom = Math.max(line.bottom, bottom)
        } else {
          const after = line ? Math.max(0, ends - 1) : 0
          lines.push({ left, right, top, bottom, first: right - left, isOwn, after })
        }
        ends = 0
      }
    }
    ends += endsIn(end)
  }
  return lines
}

/** Returns the left and right edge between which the lines of an element are laid out. */
function findBlockContentEdges(element: Element): { left: number; right: number } {
  let block = element
  while (/^(?:inline|contents)$/.test(getComputedStyle(block).display) && block.parentElement)
    block = block.parentElement
  const style = getComputedStyle(block)
  const { left, right } = block.getBoundingClientRect()
  return {
    left: left + parsePixels(style.borderLeftWidth) + parsePixels(style.paddingLeft),
    right: right - parsePixels(style.borderRightWidth) - parsePixels(style.paddingRight),
  }
}

/** Minimum width of the space between two words, relative to the font size. */
const MIN_WORD_SPACE = 0.35

interface Edges {
  left: number
  right: number
  isNarrow?: boolean
}

/**
 * Returns the left and right edge of a text layer that wraps its lines as the page does. They are those of the
 * element's box, or narrower for text next to an image. Null if no edges give the same lines.
 */
function findTextEdges(lines: readonly Line[], element: Element, style: CSSStyleDeclaration): Edges | null {
  if (lines.length === 1) return lines[0]!
  const room = findBlockContentEdges(element)
  const isFromLeft = /^(?:start|left|justify)$/.test(textAlignOf(style))
  // the spaces at the start of a line of code are part of the text
  const isCode = style.whiteSpace.startsWith('pre')
  let most = Number.POSITIVE_INFINITY
  for (const [i, line] of lines.entries()) {
    const next = lines[i + 1]
    if (isFromLeft && !isCode && Math.abs(line.left - room.left) > MAX_INDENT) return null
    if (!next) break
    // the next line is in another column, so a single text layer can't contain both
    if (next.top <= line.top) return null
    if (!next.isOwn)
      most = Math.min(most, line.right + parsePixels(style.fontSize) * MIN_WORD_SPACE + next.first)
  }
  const least = Math.max(...lines.map((line) => line.right))
  // lines of code may be wider than their box
  if (room.right <= most + 1 || textWrapOf(style)) return { ...room, right: Math.max(room.right, least + 1) }
  return isFromLeft && least + 1 < most ? { ...room, right: least + 1, isNarrow: true } : null
}

const textWrapOf = (style: CSSStyleDeclaration) =>
  /\b(?:balance|pretty)\b/.exec(
    style.getPropertyValue('text-wrap-style') || style.getPropertyValue('text-wrap'),
  )?.[0] as 'balance' | 'pretty' | undefined

interface Run {
  chars: string
  piece: TextPiece
  /** Additional letter spacing in px. */
  room: number
  /** Whether superscript or subscript was replaced by characters such as "²", which keep the normal font size. */
  isSmall: boolean
}

/**
 * Converts the parts of a paragraph to text with styles. A text layer can't contain a gap, so the character before it
 * gets additional letter spacing.
 */
function toStyledRuns(paragraphParts: readonly ParagraphPart[]): Run[] {
  const runs: Run[] = []
  const end = () => runs.at(-1)?.chars.at(-1) ?? '\n'
  for (const step of paragraphParts) {
    const last = runs.at(-1)
    if (step === 'break') {
      if (last) last.chars = `${last.chars.replace(/ $/, '')}\n`
    } else if (isPiece(step)) {
      const { node, style, shift } = step
      const isKept = style.whiteSpace.startsWith('pre')
      const plain = isKept ? node.data : node.data.replace(/[ \t\r\n\f]+/g, ' ')
      // drop the space at the start of the text and after another space
      const begin = !isKept ? /^ / : runs.length === 0 ? /^\s*\n/ : /$^/
      const given = isKept || /[ \n]/.test(end()) ? plain.replace(begin, '') : plain
      const small = shift && [...given].map((letter) => SMALL_CHARACTERS[shift].get(letter))
      const isSmall = small !== '' && small.every((letter) => letter !== undefined)
      if (given) runs.push({ chars: isSmall ? small.join('') : given, piece: step, room: 0, isSmall })
    } else if (step !== 0 && last && end() !== '\n') {
      const letter = [...last.chars].at(-1)!
      last.chars = last.chars.slice(0, -letter.length)
      runs.push({ ...last, chars: letter, room: last.room + step })
    }
  }
  const last = runs.at(-1)
  if (last) last.chars = last.chars.replace(/\s+$/, '')
  return runs.filter(({ chars }) => chars !== '')
}

/** Whether the words form a continuous text, and aren't separate items such as the links of a menu. */
function isContinuousText(pieces: readonly TextPiece[]): boolean {
  const isProse = ({ node }: TextPiece) =>
    node.parentElement?.closest('p, h1, h2, h3, h4, h5, h6, pre, figcaption') &&
    !node.parentElement.closest('a')
  return pieces.some(
    (piece) =>
      isProse(piece) ||
      (/[\p{L}\p{N}]/u.test(piece.node.data) &&
        pieces.every(({ node }) => piece.node.parentNode?.contains(node) === true)),
  )
}

/**
 * Converts a paragraph with several styles to a single text layer. As separate layers, its parts would overlap if
 * another font replaces the page's. Returns null if the nodes aren't such a paragraph.
 */
export function captureParagraph(
  nodes: readonly Node[],
  element: Element,
  style: CSSStyleDeclaration,
): { boxes: CaptureBox[]; apart: Element[] } | null {
  if (style.direction === 'rtl' || /flex|grid/.test(style.display)) return null
  const flow: ParagraphParts = { steps: [], marks: [], apart: [] }
  const whole = { style, td: style.textDecorationLine, shift: '' } as const
  if (ancestorEffects.shut || isHidden(style) || !nodes.every((node) => tryAddToParagraph(node, whole, flow)))
    return null
  const pieces = flow.steps.filter(isPiece).filter(({ node }) => node.data.trim())
  if (!isContinuousText(pieces)) return null
  const lines = measureLines(flow.steps)
  const [first] = lines
  // text with a single style is captured by `captureText`
  if (pieces.length === 1 && (lines.length === 1 || pieces[0]!.style !== style)) return null
  const edges = first && findTextEdges(lines, element, style)
  if (!edges) return null
  const shown = lines.filter(({ top }) => top < ancestorEffects.lastLine)
  const last = shown.at(-1)
  const rect = new DOMRect(
    edges.left,
    first.top,
    edges.right - edges.left,
    (last ?? first).bottom - first.top,
  )
  if (!last || isOutsidePage(rect)) return { boxes: [], apart: flow.apart }
  const runs = toStyledRuns(flow.steps)
  const count = shown.reduce((sum, { after }) => sum + 1 + after, 0)
  const text = createTextBox(runs.map(({ chars }) => chars).join(''), rect, count, style)
  const wrap = textWrapOf(style)
  let from = 0
  const parts = runs.map(({ chars, piece, room, isSmall }) => {
    const own = toTextStyle(isSmall ? style : piece.style)!
    const to = from + chars.length
    const part = {
      from,
      to,
      ts: { ...own, td: piece.td, ls: roundToHundredths((own.ls ?? 0) + room) },
      ...textColors(piece.style),
    }
    from = to
    return part
  })
  const isCut = shown.length < lines.length
  const ts = { ...text.ts!, ...(wrap && { wrap }), ...(isCut && { most: count }) }
  return {
    boxes: [...flow.marks, { ...text, ts, parts, multi: lines.length > 1, isNarrow: edges.isNarrow }],
    apart: flow.apart,
  }
}
