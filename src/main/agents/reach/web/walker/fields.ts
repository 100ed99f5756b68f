/*
 * Creates a text box for the words that a form field shows, which aren't text nodes of the page.
 * The words are chosen by the kind of field, then placed using its rectangle, padding and line
 * height. Hidden fields, list boxes and fields without words give an empty list.
 */
import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'
import { isDrawnByBrowser } from './appearance.ts'
import { toHexColor } from './colors.ts'
import { isHidden, parsePixels, roundToHundredths, toPageRect } from './geometry.ts'
import { toTextStyle } from './texts.ts'

/** Returns the text that is visible in an input field or a closed select menu. */
export function captureFieldText(element: Element, style: CSSStyleDeclaration, rect: DOMRect): CaptureBox[] {
  if (isHidden(style)) return []
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    const words = element.value || element.placeholder
    return words && !/^(?:hidden|image)$/.test(element.type)
      ? [createFieldText(element, words, style, rect)]
      : []
  }
  if (!(element instanceof HTMLSelectElement) || element.multiple || element.size > 1) return []
  const [chosen] = element.selectedOptions
  return chosen ? [createFieldText(element, chosen.label, style, rect)] : []
}

function createFieldText(
  field: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement,
  shownText: string,
  style: CSSStyleDeclaration,
  rect: DOMRect,
): CaptureBox {
  // The line height "normal" parses to 0, so 1.2 times the font size is used: 19.2 for 16px.
  const lh = parsePixels(style.lineHeight) || parsePixels(style.fontSize) * 1.2
  // a select menu drawn by the browser has additional space before its text
  const ownSide = isDrawnByBrowser(field, style) ? 4 : 0
  const [left, right] = [
    parsePixels(style.paddingLeft) + parsePixels(style.borderLeftWidth) + ownSide,
    parsePixels(style.paddingRight),
  ]
  const isTall = field.localName === 'textarea'
  // Outside a textarea, the line is centred: at y 100 with height 40 and line height 20, it starts
  // at 110.
  const y = isTall ? rect.y + parsePixels(style.paddingTop) : rect.y + (rect.height - lh) / 2
  // Only an entered password becomes dots, one per UTF-16 unit. Its placeholder stays readable.
  const isSecret = field.type === 'password' && field.value !== ''
  // A select menu is excluded because an option with an empty value still shows its own label.
  const useph = !field.value && field.localName !== 'select'
  return {
    kind: 'text',
    tag: '#text',
    fixed: true,
    lines: 1,
    useph,
    ...toPageRect(new DOMRect(rect.x + left, y, Math.max(1, rect.width - left - right), lh)),
    chars: isSecret ? '•'.repeat(shownText.length) : shownText,
    c: {
      fg: toHexColor(style.getPropertyValue('-webkit-text-fill-color')),
      ph: toHexColor(getComputedStyle(field, '::placeholder').color),
    },
    ts: { ...toTextStyle(style)!, lh: roundToHundredths(lh) },
  }
}
