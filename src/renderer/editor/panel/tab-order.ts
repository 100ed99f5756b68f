import { type RefObject, useEffect, useRef } from 'react'
import { focusables } from '../../design/index.ts'

/** Sections whose numbers belong together: who types them goes from one to the next, over the edge of a section too. */
export const NUMBERS = { 'data-numbers': '' }

interface Stop {
  /** Its section, the block of sections that it is in, or itself. */
  group: unknown
  isField: boolean
}

/** In each group first the fields, then the buttons between them. */
export function tabOrder<S extends Stop>(stops: readonly S[]): S[] {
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

const stopOf = (element: HTMLElement) => ({
  element,
  group: element.closest('[data-numbers]')
    ? 'numbers'
    : (element.closest('[data-ds=PanelSection]') ?? element),
  isField: element.matches(FIELD),
})

/**
 * For the panel's element: Tab goes from field to field. On a button, the next number would become the layer's opacity,
 * as digits do wherever nobody types.
 */
export function useTabToFields(): RefObject<HTMLDivElement | null> {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const { current } = panel
    // fields keep their keys from whoever listens by way of React
    const onKeyDown = (event: KeyboardEvent) => current && tabToFields(event, current)
    current?.addEventListener('keydown', onKeyDown)
    return () => current?.removeEventListener('keydown', onKeyDown)
  }, [])
  return panel
}

function tabToFields(event: KeyboardEvent, panel: HTMLElement): void {
  const { key, shiftKey, altKey, ctrlKey, metaKey, isComposing, defaultPrevented, target } = event
  if (key !== 'Tab' || altKey || ctrlKey || metaKey || isComposing || defaultPrevented) return
  // a date has places of its own to go to
  if (target instanceof HTMLInputElement && target.type === 'datetime-local') return
  const inPanel = focusables(panel)
  const order = tabOrder(inPanel.map(stopOf))
  const at = order.findIndex(({ element }) => element === target)
  if (at < 0) return
  let next = order[at + (shiftKey ? -1 : 1)]?.element
  if (!next) {
    // out of the panel, past what stands behind this one in the page
    const all = focusables(panel.ownerDocument.body)
    next = all[shiftKey ? all.indexOf(inPanel[0]!) - 1 : all.indexOf(inPanel.at(-1)!) + 1]
  }
  if (!next) return
  event.preventDefault()
  event.stopPropagation()
  next.focus()
}
