import { type RefObject, useEffect, useRef } from 'react'
import { focusableElements } from '../../design/index.ts'

/**
 * Attribute for sections whose number fields belong together. Tab goes from one of these fields to the next, even into
 * the next section.
 */
export const NUMBERS_ATTRIBUTE = { 'data-numbers': '' }

interface TabStop {
  /**
   * Equal for elements that Tab reaches together. This is the element's section, the block of sections with
   * `NUMBERS_ATTRIBUTE`, or the element itself.
   */
  group: unknown
  isField: boolean
}

/** Returns the elements in the order in which Tab reaches them. In each group, the fields come before the buttons. */
export function sortFieldsFirst<S extends TabStop>(stops: readonly S[]): S[] {
  const groups = new Map<unknown, S[]>()
  for (const stop of stops) {
    const group = groups.get(stop.group)
    if (group) group.push(stop)
    else groups.set(stop.group, [stop])
  }
  return [...groups.values()].flatMap((group) => [
    ...group.filter(({ isField }) => isField),
    ...group.filter(({ isField }) => !isField),
  ])
}

const FIELD = 'input:not([type=checkbox], [type=radio], [type=range]), textarea'

const describeStop = (element: HTMLElement) => ({
  element,
  group: element.closest('[data-numbers]')
    ? 'numbers'
    : (element.closest('[data-ds=PanelSection]') ?? element),
  isField: element.matches(FIELD),
})

/**
 * Makes Tab go from field to field in the panel, and returns the ref for the panel's element. If Tab went to a button
 * in between, the next typed number would change the layer's opacity, as digits do outside of fields.
 */
export function useFieldsFirstTabOrder(): RefObject<HTMLDivElement | null> {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const { current } = panel
    // Listen on the element itself, because fields stop their key events before React's listeners receive them.
    const onKeyDown = (event: KeyboardEvent) => current && moveFocusOnTab(event, current)
    current?.addEventListener('keydown', onKeyDown)
    return () => current?.removeEventListener('keydown', onKeyDown)
  }, [])
  return panel
}

function moveFocusOnTab(event: KeyboardEvent, panel: HTMLElement): void {
  const { key, shiftKey, altKey, ctrlKey, metaKey, isComposing, defaultPrevented, target } = event
  if (key !== 'Tab' || altKey || ctrlKey || metaKey || isComposing || defaultPrevented) return
  // In a date field, Tab moves between its parts.
  if (target instanceof HTMLInputElement && target.type === 'datetime-local') return
  const inPanel = focusableElements(panel)
  const order = sortFieldsFirst(inPanel.map(describeStop))
  const at = order.findIndex(({ element }) => element === target)
  if (at < 0) return
  let next = order[at + (shiftKey ? -1 : 1)]?.element
  if (!next) {
    // Leave the panel for the next element of the page, or for the previous one if Shift is held.
    const all = focusableElements(panel.ownerDocument.body)
    next = all[shiftKey ? all.indexOf(inPanel[0]!) - 1 : all.indexOf(inPanel.at(-1)!) + 1]
  }
  if (!next) return
  event.preventDefault()
  event.stopPropagation()
  next.focus()
}
