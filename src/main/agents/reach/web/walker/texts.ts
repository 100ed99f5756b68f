import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'
import { ancestorEffects } from './capture-state.ts'
import { canvasContext, parseShadows, toHexColor, visibleColor } from './colors.ts'
import { isHidden, isOutsidePage, parsePixels, roundToHundredths, toPageRect } from './geometry.ts'

/** Returns an element's text alignment. If it was set by an old HTML attribute, browsers return it with a prefix. */
export const textAlignOf = ({ textAlign }: CSSStyleDeclaration): string => textAlign.replace('-webkit-', '')

export const toTextStyle = (style: CSSStyleDeclaration): CaptureBox['ts'] => ({
  size: parsePixels(style.fontSize),
  weight: parsePixels(style.fontWeight),
  font: style.fontFamily,
  ...(style.fontStyle !== 'normal' && { italic: true }),
  ...(style.lineHeight !== 'normal' && { lh: parsePixels(style.lineHeight) }),
  ls: parsePixels(style.letterSpacing),
  // "start" and "end" depend on the text's direction
  align: textAlignOf(style).replace(/^(?:start|end)$/, (side) =>
    (side === 'end') === (style.direction === 'rtl') ? 'left' : 'right',
  ),
  tt: style.textTransform,
  td: style.textDecorationLine,
  ell: style.textOverflow === 'ellipsis',
})

export function captureTextBackground(
  style: CSSStyleDeclaration,
  bounds: DOMRect,
): NonNullable<typeof ancestorEffects.behind> {
  const [some] = /(?:[a-z]+\([^()]*\d[^()]*\))/.exec(style.backgroundImage) ?? []
  return {
    bgi: style.backgroundImage,
    ...toPageRect(bounds),
    // the text's colour if layers can't show the background through the text
    color: toHexColor(some ?? style.backgroundColor),
  }
}

export function textColors(style: CSSStyleDeclaration): Pick<CaptureBox, 'c' | 'through'> {
  const own = style.getPropertyValue('-webkit-text-fill-color')
  if (!ancestorEffects.behind || visibleColor(own)) return { c: { fg: toHexColor(own) } }
  const { color, ...through } = ancestorEffects.behind
  return { c: { fg: color }, through }
}

/**
 * Converts a text node to text boxes. If its element contains nothing else, it becomes one box with several lines;
 * otherwise each line becomes a box.
 */
export function captureText(node: Text, style: CSSStyleDeclaration): CaptureBox[] {
  const isKept = style.whiteSpace.startsWith('pre')
  const chars = isKept ? node.data.replace(/\n$/, '') : node.data.replace(/\s+/g, ' ').trim()
  if (!chars.trim() || ancestorEffects.shut || isHidden(style)) return []
  const range = document.createRange()
  range.selectNodeContents(node)
  // leave out the spaces around the words
  if (!isKept) {
    range.setStart(node, node.data.search(/\S/))
    range.setEnd(node, node.data.trimEnd().length)
  }
  const rect = range.getBoundingClientRect()
  if (rect.width < 1 || rect.height < 1 || isOutsidePage(rect)) return []
  const all = [...new Set([...range.getClientRects()].map(({ top }) => Math.round(top)))]
  const lines = all.filter((top) => top < ancestorEffects.lastLine).length
  if (lines === 0) return []
  if (all.length === 1) return [createTextBox(chars, rect, 1, style)]
  const element = node.parentElement
  const isAlone = element?.textContent?.trim() === node.data.trim() && !style.display.startsWith('inline')
  if (!element || !isAlone) return captureLines(node, range, style)
  // use the full width that the lines can have, so that they wrap at the same places
  const room = element.getBoundingClientRect()
  const left = room.left + parsePixels(style.borderLeftWidth) + parsePixels(style.paddingLeft)
  const right = room.right - parsePixels(style.borderRightWidth) - parsePixels(style.paddingRight)
  const height = (rect.height / all.length) * lines
  const box = createTextBox(chars, new DOMRect(left, rect.y, Math.max(1, right - left), height), lines, style)
  return [lines < all.length ? { ...box, multi: true, ts: { ...box.ts!, most: lines } } : box]
}

function captureLines(node: Text, range: Range, style: CSSStyleDeclaration): CaptureBox[] {
  const found: { top: number; from: number; to: number }[] = []
  const add = (from: number, to: number) => {
    range.setStart(node, from)
    range.setEnd(node, to)
    const [first, ...others] = range.getClientRects()
    // a long word may be split between two lines: add its characters one by one
    if (others.length > 0 && to - from > 1) for (let at = from; at < to; at++) add(at, at + 1)
    else {
      const top = first?.top ?? 0
      const line = found.at(-1)
      if (line && Math.abs(line.top - top) < 2) line.to = to
      else found.push({ top, from, to })
    }
  }
  for (const { index, 0: word } of node.data.matchAll(/\S+/g)) add(index, index + word.length)
  const shown = found.filter(({ top }) => top < ancestorEffects.lastLine)
  return shown.map(({ from, to }) => {
    range.setStart(node, from)
    range.setEnd(node, to)
    const isLast = to === shown.at(-1)!.to && shown.length < found.length
    const words = node.data.slice(from, to).replace(isLast ? /\s+\S+$/ : /$^/, '…')
    const chars = style.whiteSpace.startsWith('pre') ? words : words.replace(/\s+/g, ' ')
    return createTextBox(chars, range.getBoundingClientRect(), 1, style)
  })
}

export function createTextBox(
  chars: string,
  rect: DOMRect,
  lineCount: number,
  style: CSSStyleDeclaration,
): CaptureBox {
  const lh = parsePixels(style.lineHeight) || rect.height / lineCount
  const at = toPageRect(rect)
  // a line is higher than its characters, and a text layer centres them in it
  const height = roundToHundredths(lh * lineCount)
  return {
    kind: 'text',
    tag: '#text',
    ...at,
    y: roundToHundredths(at.y + (at.h - height) / 2),
    h: height,
    chars,
    lines: lineCount,
    multi: lineCount > 1,
    ...textColors(style),
    sh: parseShadows(style.textShadow),
    ts: { ...toTextStyle(style)!, lh: roundToHundredths(lh) },
  }
}

/** Returns a text box with the marker of a list item, next to the first line of the item's text. */
export function captureListMarker(item: Element, style: CSSStyleDeclaration, rect: DOMRect): CaptureBox[] {
  const sign = item.getAttribute('data-mirelo-sign')
  if (!sign || ancestorEffects.shut || isHidden(style)) return []
  const marker = getComputedStyle(item, '::marker')
  const size = parsePixels(marker.fontSize)
  const letters = canvasContext()
  letters.font = `${marker.fontStyle} ${marker.fontWeight} ${size}px ${marker.fontFamily}`
  const { width } = letters.measureText(sign)
  const isPoint = /^[•◦▪]$/.test(sign)
  // use the same distance between marker and text as browsers do
  const gap = isPoint ? size / 2 + 8 - width / 2 : letters.measureText(' ').width
  const isInside = style.listStylePosition === 'inside' || item.localName === 'summary'
  const before = isInside ? 0 : width + gap
  const x =
    style.direction === 'rtl'
      ? rect.right - parsePixels(style.borderRightWidth) - parsePixels(style.paddingRight) + before - width
      : rect.left + parsePixels(style.borderLeftWidth) + parsePixels(style.paddingLeft) - before
  const { y, height } =
    firstLineRect(item) ?? new DOMRect(x, rect.y, width, parsePixels(style.lineHeight) || size)
  const at = new DOMRect(x, y, width, height)
  return isOutsidePage(at) ? [] : [createTextBox(sign, at, 1, marker)]
}

function firstLineRect(within: Element): DOMRect | undefined {
  const range = document.createRange()
  const texts = document.createTreeWalker(within, NodeFilter.SHOW_TEXT)
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    if (!node.nodeValue?.trim()) continue
    range.selectNodeContents(node)
    const [line] = range.getClientRects()
    if (line) return line
  }
  return undefined
}
