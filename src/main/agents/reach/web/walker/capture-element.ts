/*
 * Walks the DOM from an element and turns it into a tree of capture boxes. captureElement decides
 * whether an element is skipped, set aside for the top layer, freed from its ancestors' clipping
 * or rotated; captureUnrotatedElement then builds the box and recurses through captureChildren.
 * Results are lists, because one element can give no box or several. The walk shares two mutable
 * objects: capture holds counters, limits and top-layer boxes, and ancestorEffects holds what the
 * current ancestors impose, so changes to it must be undone after each subtree.
 */
import { type CaptureBox, hasVisibleStyle } from '../../../../../shared/agents/capture/box.ts'
import {
  captureAppearance,
  collapseCellBorders,
  IMAGE_ELEMENTS,
  isClippedToText,
  isDrawnByBrowser,
  needsRasterizedBackground,
  WITHOUT_BACKGROUND,
} from './appearance.ts'
import { ancestorEffects, capture, NO_ANCESTOR_EFFECTS } from './capture-state.ts'
import { escapesClippingOf, isCollapsed, isInsideBoundsOf } from './collapsed.ts'
import { captureFieldText } from './fields.ts'
import { isHidden, isOutsidePage, parsePixels, toPageRect } from './geometry.ts'
import { captureParagraph, isInlineContent } from './paragraphs.ts'
import { captureRotated, rotationOf } from './rotated.ts'
import { captureListMarker, captureText, captureTextBackground, toTextStyle } from './texts.ts'
import { captureBackdrop, isInTopLayer } from './top-layer.ts'

const SKIPPED_ELEMENTS = new Set([
  'script',
  'style',
  'noscript',
  'template',
  'head',
  'link',
  'meta',
  'br',
  'wbr',
  'source',
])

const MAX_ROTATED = 300

/** Returns an element's position in the stacking order. Higher values are in front. */
const stackingOrder = (style: CSSStyleDeclaration, parent: CSSStyleDeclaration): number => {
  const isFlex = /flex|grid/.test(parent.display)
  const isStatic = style.position === 'static'
  // z-index has no effect on a static element unless it is a flex or grid item. The value auto
  // becomes NaN, which is falsy like 0, so both continue to the fallback: 0.5 lies in front of
  // siblings at 0 but behind z-index 1.
  const z = isStatic && !isFlex ? 0 : Number(style.zIndex)
  if (z) return z
  // boxes in a flex layout or grid don't overlap, and keep the order of their layout
  return isStatic || (isFlex && /relative|sticky/.test(style.position)) ? 0 : 0.5
}

function captureChildren(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
  const isClosed = element instanceof HTMLDetailsElement && !element.open
  const shown = isClosed ? element.querySelectorAll(':scope > summary') : element.childNodes
  // An open shadow root replaces the element's own children, and a slot stands for its assigned
  // nodes or, without any, its fallback content.
  const nodes = [...(element.shadowRoot?.childNodes ?? shown)].flatMap((node) =>
    node instanceof HTMLSlotElement
      ? node.assignedNodes().length
        ? node.assignedNodes()
        : [...node.childNodes]
      : [node],
  )
  const found: { box: CaptureBox; z: number }[] = []
  const read = (node: Node) => {
    if (node instanceof Text) found.push(...captureText(node, style).map((box) => ({ box, z: 0 })))
    if (!(node instanceof Element)) return
    const own = getComputedStyle(node)
    found.push(...captureElement(node, own).map((box) => ({ box, z: stackingOrder(own, style) })))
  }
  // Each pass takes a run of inline nodes as one paragraph, then the node that ended it. For text,
  // b, div, text, the first pass groups 0 and 1 and reads 2; the second groups 3.
  for (let at = 0; at < nodes.length; at++) {
    const from = at
    while (at < nodes.length && isInlineContent(nodes[at]!)) at++
    const inLine = nodes.slice(from, at)
    const text = captureParagraph(inLine, element, style)
    if (text) found.push(...text.boxes.map((box) => ({ box, z: 0 })))
    // Without a paragraph, the inline nodes are read one by one; otherwise only those it left
    // apart, so nothing is captured twice.
    for (const node of text ? text.apart : inLine) read(node)
    if (at < nodes.length) read(nodes[at]!)
  }
  // The sort is stable, so boxes with equal z keep document order.
  return found.sort((a, b) => a.z - b.z).map(({ box }) => box)
}

const numberImage = (element: Element): number => {
  element.setAttribute('data-mirelo-picture', `${++capture.pictures}`)
  return capture.pictures
}

export function captureElement(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
  const tag = element.localName
  // Descendants can't undo zero opacity, so the whole subtree is dropped. They can undo hidden
  // visibility, which is therefore checked after the children.
  if (SKIPPED_ELEMENTS.has(tag) || style.display === 'none' || Number(style.opacity) === 0) return []
  if (capture.boxes >= capture.mostBoxes) {
    capture.isCut = true
    return []
  }
  if (style.display === 'contents') return captureChildren(element, style)
  // The root is excepted because its boxes must be returned to the caller, not moved to
  // capture.above.
  if (element !== capture.root && isInTopLayer(element)) {
    capture.above.push(
      ...captureBackdrop(element),
      ...captureWithoutAncestorEffects(() => captureUnrotatedElement(element, style)),
    )
    return []
  }
  if (ancestorEffects.shut && escapesClippingOf(element, style, ancestorEffects.shut))
    return captureWithoutAncestorEffects(() => captureElement(element, style))
  // The element's own box is dropped, but its children may still lie inside the collapsed
  // ancestor.
  if (ancestorEffects.shut && !isInsideBoundsOf(element, ancestorEffects.shut))
    return tag in IMAGE_ELEMENTS ? [] : captureChildren(element, style)
  // CSS transforms don't apply to inline elements, except replaced ones such as images.
  const canTurn = 'style' in element && (style.display !== 'inline' || element.localName in IMAGE_ELEMENTS)
  const turn = canTurn && rotationOf(style)
  return turn && capture.turned < MAX_ROTATED
    ? captureRotated(element, style, turn, () => captureUnrotatedElement(element, style))
    : captureUnrotatedElement(element, style)
}

/** Captures elements as if their ancestors had no effect on them, for example by clipping them. */
function captureWithoutAncestorEffects(captureBoxes: () => CaptureBox[]): CaptureBox[] {
  const outside = { ...ancestorEffects }
  // Object.assign only overwrites keys that its source has, so NO_ANCESTOR_EFFECTS must list each
  // effect that has to be cleared.
  Object.assign(ancestorEffects, NO_ANCESTOR_EFFECTS)
  const found = captureBoxes()
  Object.assign(ancestorEffects, outside)
  return found
}

function captureUnrotatedElement(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
  const tag = element.localName
  const rect = element.getBoundingClientRect()
  const drawn = isDrawnByBrowser(element, style)
  if (drawn) element.setAttribute('data-mirelo-drawn', '')
  // A select is drawn by the browser too, but stays a box so that its text is still captured.
  const isPicture = drawn && tag !== 'select'
  const kind =
    IMAGE_ELEMENTS[tag] ?? (isPicture ? 'raster' : style.content.startsWith('url(') ? 'img' : 'box')
  if (kind !== 'box') {
    if (isHidden(style) || rect.width < 1 || rect.height < 1 || isOutsidePage(rect)) return []
    capture.boxes++
    return [
      {
        kind,
        tag,
        ...toPageRect(rect),
        ...captureAppearance(style, rect),
        ...(drawn && WITHOUT_BACKGROUND),
        pic: numberImage(element),
      },
    ]
  }
  const outside = { ...ancestorEffects }
  const isClosed = isCollapsed(element, rect, style)
  if (isClosed) ancestorEffects.shut = element
  if (isClippedToText(style)) ancestorEffects.behind = captureTextBackground(style, rect)
  // With a bottom of 200, a border of 1 and padding of 8, the limit is 190. A tighter limit from
  // an ancestor stays in force.
  if (style.webkitLineClamp !== 'none' && style.overflowY !== 'visible')
    ancestorEffects.lastLine = Math.min(
      ancestorEffects.lastLine,
      rect.bottom - parsePixels(style.borderBottomWidth) - parsePixels(style.paddingBottom) - 1,
    )
  const children = [...captureListMarker(element, style, rect), ...captureChildren(element, style)]
  // Restored before the field text is read, so this element's own effects reach only its marker
  // and children.
  Object.assign(ancestorEffects, outside)
  children.push(...captureFieldText(element, style, rect))
  // an element that isn't visible itself can still have visible children
  if (rect.width < 1 || rect.height < 1 || isHidden(style) || isOutsidePage(rect)) return children
  const looks = captureAppearance(style, rect)
  const { bg, bt, br, bb, bl } = looks.c!
  // a collapsed box is only captured if it is visible as a dividing line; its children are then in front of it
  const isLine = !element.textContent?.trim() && (bg ?? bt ?? br ?? bb ?? bl ?? looks.bgi) !== undefined
  if (isClosed && !isLine) return children
  // Counted after the children, so open ancestors still get their boxes once the limit is reached,
  // and the total can slightly exceed it.
  capture.boxes++
  const parts = [...element.getClientRects()]
  if (element instanceof HTMLTableCellElement && style.borderCollapse === 'collapse')
    looks.bw = collapseCellBorders(element, looks.bw!)
  if (style.display === 'inline' && parts.length > 1)
    // an inline element that wraps has one box in each line, with its content in front of them
    return [
      ...parts
        .filter(({ width }) => width >= 1)
        .map(
          (part): CaptureBox => ({
            kind,
            tag,
            ...toPageRect(part),
            ...captureAppearance(style, part),
            children: [],
          }),
        )
        .filter(hasVisibleStyle),
      ...children,
    ]
  // Later spreads win: the clip and background overrides must follow looks. Children of a
  // collapsed box become siblings after it, so they aren't nested in its tiny bounds.
  return [
    {
      kind,
      tag,
      ...toPageRect(rect),
      ...looks,
      ts: toTextStyle(style),
      cls: [...element.classList].slice(0, 3),
      // don't clip the body, because the browser's window scrolls its content
      ...((isClosed || element === document.body) && { clip: false }),
      ...(drawn && WITHOUT_BACKGROUND),
      ...((drawn || needsRasterizedBackground(style)) && { pic: numberImage(element) }),
      children: isClosed ? [] : children,
    },
    ...(isClosed ? children : []),
  ]
}
