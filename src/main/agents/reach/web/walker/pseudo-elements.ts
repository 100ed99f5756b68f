import { capture } from './capture-state.ts'

const MAX_REPLACED = 300

const MAX_CHECKED_ELEMENTS = 20_000

/**
 * Replaces a `::before` or `::after` element, which scripts can't measure, by a real element with the same style. That
 * is harmless, because the page is only opened to be captured.
 */
function materializePseudoElement(element: Element, which: 'before' | 'after'): void {
  const style = getComputedStyle(element, `::${which}`)
  const { content, display, position } = style
  if (display === 'none' || !/^(?:"|url\()/.test(content)) return
  if (capture.made >= MAX_REPLACED) return void capture.unmade++
  const real = document.createElement('span')
  const isMoving = (name: string) => /^(?:animation|transition|content$)/.test(name)
  for (const name of style) if (!isMoving(name)) real.style.setProperty(name, style.getPropertyValue(name))
  if (content.startsWith('url(')) real.style.content = content
  else real.textContent = content.replace(/^"|"(?: \/.*)?$/g, '').replace(/\\(.)/g, '$1')
  const places = () =>
    // not `element.children`: in a form, a field named "children" would hide that property
    [element, ...element.querySelectorAll(':scope > *')]
      .filter((one) => one !== real)
      .map((one) => {
        const { x, y, width, height } = one.getBoundingClientRect()
        return [x, y, width, height].map(Math.round).join()
      })
      .join(' ')
  const before = places()
  const ways = which === 'before' ? (['prepend', 'append'] as const) : (['append'] as const)
  element.setAttribute(`data-mirelo-${which}`, '')
  // keep the new element only if nothing moves, because it may change which style rules apply to the others
  for (const way of position === 'absolute' ? ways : ways.slice(0, 1)) {
    element[way](real)
    if (places() === before) return void capture.made++
  }
  real.remove()
  element.removeAttribute(`data-mirelo-${which}`)
}

export function materializePseudoElements(within: Document | ShadowRoot): void {
  const sheet = new CSSStyleSheet()
  const rules = ['before', 'after'].map((which) => `[data-mirelo-${which}]::${which}`)
  sheet.replaceSync(`${rules.join()} { content: none !important }`)
  within.adoptedStyleSheets.push(sheet)
  for (const element of [...within.querySelectorAll(within === document ? 'body, body *' : '*')].slice(
    0,
    MAX_CHECKED_ELEMENTS,
  )) {
    if (!element.matches('input, textarea, select, svg, svg *, img, br')) {
      materializePseudoElement(element, 'before')
      materializePseudoElement(element, 'after')
    }
    if (element.shadowRoot) materializePseudoElements(element.shadowRoot)
  }
}
