/*
 * Turns a rendered element and its descendants into capture boxes, ordered from back to front.
 * walk decides how an element is treated, captureUprightElement measures it and builds its box,
 * and captureChildren leads back to walk for what it contains. Two shared objects carry state:
 * reading holds counters and results of the whole run, while inside holds the limits that
 * ancestors put on their descendants. Since inside is changed in place, it has to be restored
 * before the next sibling is read.
 */
import { type CaptureBox, isVisibleItself } from '../../../../../shared/agents/capture/box.ts'
import { fieldTexts } from './fields.ts'
import { BARE, isBehindLetters, isDrawn, isPainted, linesOfCell, look, PICTURES } from './looks.ts'
import { isHidden, isOff, place, px } from './measures.ts'
import { isOnTop, shadeBehind } from './on-top.ts'
import { isInLine, paragraph } from './paragraphs.ts'
import { inside, NOWHERE, reading } from './reading.ts'
import { fitsInto, isPlacedOutside, isShut } from './shut.ts'
import { lettersOver, signBox, textBoxes, textStyle } from './texts.ts'
import { turnOf, uprightBoxes } from './turned.ts'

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

/**
 * Further rotated elements aren't straightened: they get the upright rectangle around their
 * rotated shape, without a turn.
 */
const MAX_ROTATED = 300

/** Returns an element's place in the stacking order. Higher values are in front. */
const stackingOrder = (style: CSSStyleDeclaration, parent: CSSStyleDeclaration): number => {
  const isFlex = /flex|grid/.test(parent.display)
  const isStatic = style.position === 'static'
  // Static elements have a z-index only in a flex layout or grid. "auto" becomes NaN, which the
  // next check treats like 0.
  const z = isStatic && !isFlex ? 0 : Number(style.zIndex)
  // In a block layout, a static box gets 0, a positioned one without a z-index 0.5, and one with
  // z-index 1 gets 1, so each is drawn over the one before.
  if (z) return z
  // boxes in a flex layout or grid don't overlap, and keep the order of their layout
  return isStatic || (isFlex && /relative|sticky/.test(style.position)) ? 0 : 0.5
}

function captureChildren(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
  const isClosed = element instanceof HTMLDetailsElement && !element.open
  const shown = isClosed ? element.querySelectorAll(':scope > summary') : element.childNodes
  // Nodes of a shadow root replace the element's own children. A slot gives way to the nodes
  // assigned to it, or to its fallback content if there are none.
  const nodes = [...(element.shadowRoot?.childNodes ?? shown)].flatMap((node) =>
    node instanceof HTMLSlotElement
      ? node.assignedNodes().length
        ? node.assignedNodes()
        : [...node.childNodes]
      : [node],
  )
  const found: { box: CaptureBox; z: number }[] = []
  const read = (node: Node) => {
    if (node instanceof Text) found.push(...textBoxes(node, style).map((box) => ({ box, z: 0 })))
    if (!(node instanceof Element)) return
    const own = getComputedStyle(node)
    found.push(...walk(node, own).map((box) => ({ box, z: stackingOrder(own, style) })))
  }
  // Splits the children into runs of inline nodes and the nodes between them. With text, b, div,
  // text, the first run ends at 2, the div is read by itself, and the next run starts at 3.
  for (let at = 0; at < nodes.length; at++) {
    const from = at
    while (at < nodes.length && isInLine(nodes[at]!)) at++
    const inLine = nodes.slice(from, at)
    const text = paragraph(inLine, element, style)
    if (text) found.push(...text.boxes.map((box) => ({ box, z: 0 })))
    // Without a paragraph, the nodes of the run are read one by one; otherwise only those that the
    // paragraph left apart.
    for (const node of text ? text.apart : inLine) read(node)
    if (at < nodes.length) read(nodes[at]!)
  }
  // The sort is stable, so boxes with equal values keep their document order.
  return found.sort((a, b) => a.z - b.z).map(({ box }) => box)
}

const numberImage = (element: Element): number => {
  element.setAttribute('data-mirelo-picture', `${++reading.pictures}`)
  return reading.pictures
}

export function walk(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
  const tag = element.localName
  // Descendants can't undo these two styles, so the whole subtree is dropped. What isHidden
  // reports is checked later, because children are still captured then.
  if (SKIPPED_ELEMENTS.has(tag) || style.display === 'none' || Number(style.opacity) === 0) return []
  if (reading.boxes >= reading.mostBoxes) {
    reading.isCut = true
    return []
  }
  if (style.display === 'contents') return captureChildren(element, style)
  // These boxes go to a list of their own instead of the parent's children, so no ancestor cuts
  // them off. The root is exempt, as its boxes have to be returned.
  if (element !== reading.root && isOnTop(element)) {
    reading.above.push(
      ...shadeBehind(element),
      ...captureUnrestricted(() => captureUprightElement(element, style)),
    )
    return []
  }
  if (inside.shut && isPlacedOutside(element, style, inside.shut))
    return captureUnrestricted(() => walk(element, style))
  // An element that sticks out of the shut ancestor loses its own box, but smaller children may
  // still fit and are tested one by one.
  if (inside.shut && !fitsInto(element, inside.shut))
    return tag in PICTURES ? [] : captureChildren(element, style)
  const canTurn = 'style' in element && (style.display !== 'inline' || element.localName in PICTURES)
  const turn = canTurn && turnOf(style)
  return turn && reading.turned < MAX_ROTATED
    ? uprightBoxes(element, style, turn, () => captureUprightElement(element, style))
    : captureUprightElement(element, style)
}

/** Captures an element as if its ancestors didn't restrict it, for example by cutting it off. */
function captureUnrestricted(read: () => CaptureBox[]): CaptureBox[] {
  // A copy is needed, because the shared object itself is overwritten.
  const outside = { ...inside }
  Object.assign(inside, NOWHERE)
  const found = read()
  Object.assign(inside, outside)
  return found
}

function captureUprightElement(element: Element, style: CSSStyleDeclaration): CaptureBox[] {
  const tag = element.localName
  const rect = element.getBoundingClientRect()
  const drawn = isDrawn(element, style)
  if (drawn) element.setAttribute('data-mirelo-drawn', '')
  const isPicture = drawn && tag !== 'select'
  // A drawn select stays a box, so that its texts are still read; it gets a picture number further
  // down.
  const kind = PICTURES[tag] ?? (isPicture ? 'raster' : style.content.startsWith('url(') ? 'img' : 'box')
  if (kind !== 'box') {
    if (isHidden(style) || rect.width < 1 || rect.height < 1 || isOff(rect)) return []
    reading.boxes++
    return [
      { kind, tag, ...place(rect), ...look(style, rect), ...(drawn && BARE), pic: numberImage(element) },
    ]
  }
  const outside = { ...inside }
  const isClosed = isShut(element, rect, style)
  if (isClosed) inside.shut = element
  if (isBehindLetters(style)) inside.behind = lettersOver(style, rect)
  // With a bottom edge at 100, a border of 1 and a padding of 8, the limit is 90. The minimum
  // keeps a stricter limit of an outer element.
  if (style.webkitLineClamp !== 'none' && style.overflowY !== 'visible')
    inside.lastLine = Math.min(
      inside.lastLine,
      rect.bottom - px(style.borderBottomWidth) - px(style.paddingBottom) - 1,
    )
  const children = [...signBox(element, style, rect), ...captureChildren(element, style)]
  // Restored before the field texts are read, so these are subject only to the limits of the
  // ancestors.
  Object.assign(inside, outside)
  children.push(...fieldTexts(element, style, rect))
  // a box without a size can have children that stick out of it
  if (rect.width < 1 || rect.height < 1 || isHidden(style) || isOff(rect)) return children
  const looks = look(style, rect)
  const { bg, bt, br, bb, bl } = looks.c!
  // a thin box without text is a dividing line; children that stick out of it are in front of it
  const isLine = !element.textContent?.trim() && (bg ?? bt ?? br ?? bb ?? bl ?? looks.bgi) !== undefined
  if (isClosed && !isLine) return children
  reading.boxes++
  const parts = [...element.getClientRects()]
  if (element instanceof HTMLTableCellElement && style.borderCollapse === 'collapse')
    looks.bw = linesOfCell(element, looks.bw!)
  if (style.display === 'inline' && parts.length > 1)
    // an inline element that continues on the next line has a box in each line, with its content in front
    return [
      ...parts
        .filter(({ width }) => width >= 1)
        .map((part): CaptureBox => ({ kind, tag, ...place(part), ...look(style, part), children: [] }))
        .filter(isVisibleItself),
      ...children,
    ]
  // A shut dividing line gets no children: what was captured in it follows as siblings, which puts
  // it in front.
  return [
    {
      kind,
      tag,
      ...place(rect),
      ...looks,
      ts: textStyle(style),
      cls: [...element.classList].slice(0, 3),
      // the browser's window scrolls the body, which doesn't cut off its content
      ...((isClosed || element === document.body) && { clip: false }),
      ...(drawn && BARE),
      ...((drawn || isPainted(style)) && { pic: numberImage(element) }),
      children: isClosed ? [] : children,
    },
    ...(isClosed ? children : []),
  ]
}
