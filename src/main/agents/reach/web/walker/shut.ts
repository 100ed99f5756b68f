export const isShut = (element: Element, rect: DOMRect, style: CSSStyleDeclaration): boolean =>
  ((rect.width <= 1 && style.overflowX !== 'visible') ||
    (rect.height <= 1 && style.overflowY !== 'visible')) &&
  style.display !== 'inline' &&
  // where a notice keeps the page from scrolling, these have no height themselves
  element !== document.body &&
  element !== document.documentElement

const holds = (outer: Element, inner: Element | null | undefined): boolean =>
  !!inner && (outer.contains(inner) || holds(outer, (inner.getRootNode() as ShadowRoot).host))

/** What a box further out places isn't cut off with those around it, such as a fixed header. */
export const isPlacedOutside = (element: Element, { position }: CSSStyleDeclaration, of: Element): boolean =>
  /absolute|fixed/.test(position) && element instanceof HTMLElement && !holds(of, element.offsetParent)

export const fitsInto = (element: Element, outer: Element): boolean => {
  const [a, b] = [element.getBoundingClientRect(), outer.getBoundingClientRect()]
  const [across, down] = [a.left >= b.left && a.right <= b.right, a.top >= b.top && a.bottom <= b.bottom]
  return across && down
}
