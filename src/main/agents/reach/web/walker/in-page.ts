import type { CaptureBox } from '../../../../../shared/agents/capture/index.ts'
import { captureElement } from './capture-element.ts'
import { capture } from './capture-state.ts'
import { visibleColor } from './colors.ts'
import { createBoxAround } from './geometry.ts'
import { materializePseudoElements } from './pseudo-elements.ts'

export interface CapturedPage {
  /** The captured boxes. Null if nothing in the selected part is visible. */
  tree: CaptureBox | null
  title: string
  /** The page's background colour, as "#RRGGBB" or "#RRGGBBAA". */
  bg: string
  /** Height of the whole page, in px. */
  height: number
  /** Whether a part of the page is missing, because it has more boxes than may be read. */
  isCut: boolean
  /** Number of `::before` and `::after` elements that are missing. */
  unmade: number
}

/**
 * Runs in the page. Reads the position and style of all boxes and texts in the element that the selector matches.
 * Returns null if it matches nothing.
 */
export function walkPage(selector: string, maxBoxes: number): CapturedPage | null {
  const root = findElement(selector)
  if (!root) return null
  Object.assign(capture, { root, mostBoxes: maxBoxes })
  // Remove field names that would break the capture. A field named "matches", for example, hides the method `matches`
  // of its form.
  for (const field of document.querySelectorAll('[name]')) {
    const name = field.getAttribute('name')!
    if (name in HTMLFormElement.prototype || name in Document.prototype) field.removeAttribute('name')
  }
  materializePseudoElements(document)
  const found = captureElement(root, getComputedStyle(root))
  const { above, isCut, unmade } = capture
  const [own, ...others] = found
  const hasBox = own?.tag === root.localName && others.length === 0
  const all = hasBox ? [...(own.children ?? []), ...above] : [...found, ...above]
  const back = [document.body, document.documentElement].map(
    (one) => one && visibleColor(getComputedStyle(one).backgroundColor),
  )
  return {
    tree: hasBox ? { ...own, children: all } : all.length > 0 ? createBoxAround(root.localName, all) : null,
    title: (document.querySelector('title')?.textContent ?? '').trim().slice(0, 300),
    bg: back.find(Boolean) ?? '#FFFFFF',
    height: (document.scrollingElement ?? document.documentElement).scrollHeight,
    isCut,
    unmade,
  }
}

function findElement(selector: string): Element | null {
  try {
    return document.querySelector(selector)
  } catch {
    // an invalid selector matches nothing
    return null
  }
}
