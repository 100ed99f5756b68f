/** Lets a developer pick an element of the page with the pointer. The page itself doesn't receive the events. */

const BLOCKED_EVENTS = [
  'mousedown',
  'mouseup',
  'pointerdown',
  'pointerup',
  'dblclick',
  'contextmenu',
] as const
const TOP_Z_INDEX = '2147482999'

/** Returns a name for an element, to show in its highlight and in the report. */
export const labelOf = (element: Element): string =>
  element.getAttribute('data-ds') ?? element.getAttribute('aria-label') ?? element.tagName.toLowerCase()

/**
 * Returns a selector for an element from its data attributes, its id or its first class, or null if it has none of
 * these.
 */
function createSimpleSelector(element: Element): string | null {
  for (const name of ['data-testid', 'data-ds', 'data-id'])
    if (element.hasAttribute(name)) return `[${name}="${CSS.escape(element.getAttribute(name) ?? '')}"]`
  // React's `useId` generates ids that start with `_r_`. They depend on how the page was rendered,
  // so a selector built on one could miss the element later.
  if (element.id && !element.id.startsWith('_r_')) return `#${CSS.escape(element.id)}`
  const [first] = element.classList
  return first ? `.${CSS.escape(first)}` : null
}

/** Returns a short selector that matches the element and as few others as possible. */
export function selectorFor(element: Element): string {
  const found = (selector: string) => document.querySelectorAll(selector).length
  let selector = createSimpleSelector(element) ?? element.tagName.toLowerCase()
  let parts = 0
  // Walks towards the body and puts ancestors in front until at most 24 elements match or three
  // ancestors have been tried. Ancestors without a simple selector don't count, and the space in
  // the selector allows for such gaps.
  for (let at = element.parentElement; at && at !== document.body; at = at.parentElement) {
    if (found(selector) <= 24 || parts === 3) break
    const part = createSimpleSelector(at)
    if (!part) continue
    parts++
    const longer = `${part} ${selector}`
    // The nearest usable ancestor is added even if it excludes nothing; later ones only if they
    // reduce the matches. With 100 matches, a first part that leaves 60 stays, a second that still
    // leaves 60 is dropped, yet it uses up one of the three tries.
    if (parts === 1 || found(longer) < found(selector)) selector = longer
  }
  return selector
}

/**
 * The box starts hidden until `placeOutline` gives it a position. It ignores the pointer, so
 * `elementFromPoint` finds the element beneath it.
 */
function createOutline(isFilled: boolean): HTMLElement {
  const box = document.createElement('div')
  box.setAttribute('data-dev-inspect', '')
  Object.assign(box.style, {
    position: 'fixed',
    zIndex: TOP_Z_INDEX,
    pointerEvents: 'none',
    outline: '2px solid #ff24bd',
    background: isFilled ? '#ff24bd1f' : 'none',
    display: 'none',
  })
  document.body.append(box)
  return box
}

function placeOutline(outline: HTMLElement, element: Element): DOMRect {
  // This rectangle is relative to the viewport, as is a box with `position: fixed`, so no scroll
  // offset is added. The box doesn't follow later scrolling.
  const at = element.getBoundingClientRect()
  Object.assign(outline.style, {
    display: 'block',
    left: `${at.left}px`,
    top: `${at.top}px`,
    width: `${at.width}px`,
    height: `${at.height}px`,
  })
  return at
}

/** Outlines all elements that a selector matches. Returns a function that removes the outlines. */
export function outlineMatches(selector: string): () => void {
  let elements: Element[] = []
  try {
    elements = [...document.querySelectorAll(selector)]
  } catch {
    // an invalid selector matches nothing
  }
  // Elements that aren't rendered have no client rectangles. They are dropped before the limit, so
  // the 60 boxes all go to rendered elements.
  const boxes = elements
    .filter((element) => element.getClientRects().length > 0)
    .slice(0, 60)
    .map((element) => {
      const box = createOutline(false)
      placeOutline(box, element)
      return box
    })
  return () => {
    for (const box of boxes) box.remove()
  }
}

/**
 * Picking goes on after `onPick`, until Escape is pressed or the caller runs the returned `stop`.
 */
export function startPicking(
  ignoredElement: Element | null,
  onPick: (element: Element) => void,
  onStop: () => void,
): { stop: () => void } {
  const box = createOutline(true)
  const label = document.createElement('span')
  Object.assign(label.style, {
    position: 'absolute',
    left: '0',
    padding: '2px 6px',
    background: '#ff24bd',
    color: '#fff',
    font: '11px/16px var(--ds-font-family)',
    whiteSpace: 'nowrap',
  })
  // As a child of the box, the label is hidden, moved and removed together with it.
  box.append(label)
  const sheet = document.createElement('style')
  sheet.textContent = '* { cursor: crosshair !important; }'
  document.head.append(sheet)

  let target: Element | null = null
  const show = (element: Element | null) => {
    target = element
    if (!element) return box.style.setProperty('display', 'none')
    const at = placeOutline(box, element)
    label.textContent = `${labelOf(element)}  ${Math.round(at.width)}×${Math.round(at.height)}`
    // The label is 20px high: a 16px line and 2px of padding on both sides. For an element at 10px
    // from the top it would start at -10px, outside the window, so it goes below the element
    // instead.
    label.style.top = at.top < 24 ? '100%' : '-20px'
  }
  const under = (event: MouseEvent) => {
    const element = document.elementFromPoint(event.clientX, event.clientY)
    return element && !ignoredElement?.contains(element) && !box.contains(element) ? element : null
  }
  const outward = () => {
    const parent = target?.parentElement
    if (parent && parent !== document.body) show(parent)
  }
  const swallow = (event: Event) => {
    // The listeners capture events on the window, before they reach an element, so stopping them
    // here keeps them from the page's elements.
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const inPanel = (event: Event) => ignoredElement?.contains(event.target as Node) ?? false

  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const stop = () => {
    // Aborting the signal removes all listeners at once. It also marks picking as stopped, so
    // `onStop` runs only once even if Escape and the caller both stop it.
    if (listening.signal.aborted) return
    listening.abort()
    box.remove()
    sheet.remove()
    onStop()
  }
  window.addEventListener('pointermove', (event) => show(under(event)), options)
  for (const type of BLOCKED_EVENTS)
    window.addEventListener(type, (event) => !inPanel(event) && swallow(event), options)
  window.addEventListener(
    'click',
    (event) => {
      if (inPanel(event)) return
      swallow(event)
      const picked = under(event) ?? target
      if (picked) onPick(picked)
    },
    options,
  )
  window.addEventListener(
    'wheel',
    (event) => {
      // Without Alt the wheel scrolls as usual. Browsers may treat wheel listeners on the window
      // as passive, which would make `preventDefault` useless, hence `passive: false` below.
      if (!event.altKey) return
      swallow(event)
      if (event.deltaY < 0) outward()
      else show(target?.firstElementChild ?? target)
    },
    { ...options, passive: false },
  )
  window.addEventListener(
    'keydown',
    (event) => {
      // Other keys, and Enter while nothing is highlighted, return before `swallow` and so still
      // reach the page.
      if (event.key === 'Escape') stop()
      else if (event.key === 'ArrowUp') outward()
      else if (event.key === 'Enter' && target) onPick(target)
      else return
      swallow(event)
    },
    options,
  )
  return { stop }
}
