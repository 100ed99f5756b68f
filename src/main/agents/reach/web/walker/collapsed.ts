export const isCollapsed = (element: Element, rect: DOMRect, style: CSSStyleDeclaration): boolean =>
  ((rect.width <= 1 && style.overflowX !== 'visible') ||
    (rect.height <= 1 && style.overflowY !== 'visible')) &&
  style.display !== 'inline' &&
  // the body and the root element may have no height although the page is visible, for example while a cookie notice
  // blocks scrolling
  element !== document.body &&
  element !== document.documentElement

const containsAcrossShadowRoots = (outer: Element, inner: Element | null | undefined): boolean =>
  !!inner &&
  (outer.contains(inner) || containsAcrossShadowRoots(outer, (inner.getRootNode() as ShadowRoot).host))

/**
 * Whether an element is positioned relative to a box outside of `ancestor`, as a fixed header is. Then `ancestor`
 * doesn't cut it off.
 */
export const escapesClippingOf = (
  element: Element,
  { position }: CSSStyleDeclaration,
  ancestor: Element,
): boolean =>
  /absolute|fixed/.test(position) &&
  element instanceof HTMLElement &&
  !containsAcrossShadowRoots(ancestor, element.offsetParent)

export const isInsideBoundsOf = (element: Element, outer: Element): boolean => {
  const [a, b] = [element.getBoundingClientRect(), outer.getBoundingClientRect()]
  const [across, down] = [a.left >= b.left && a.right <= b.right, a.top >= b.top && a.bottom <= b.bottom]
  return across && down
}
