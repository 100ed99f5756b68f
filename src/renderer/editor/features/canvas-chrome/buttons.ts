import { isToggleModifier } from '../../../../shared/design/interaction.ts'
import { formatShortcut } from '../../../../shared/design/keys.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerAndAncestors } from '../../controller/geometry.ts'
import { followLink } from '../../links/follow-link.ts'
import { describeButtonLink, readButton } from '../../links/navigation-buttons.ts'
import './ui.ts'

/** How far the pointer may move between press and release to count as a click, in px. */
const MAX_CLICK_MOVE = 4

/**
 * Returns the button that is or contains the frontmost layer at a point (`hitLayerIds[0]`). Returns null if there is
 * none, or if the user is editing the button, which means that it or a layer inside it is selected.
 */
export function findPressableButton(ed: EditorController, hitLayerIds: readonly string[]): string | null {
  for (const node of layerAndAncestors(ed, hitLayerIds[0])) {
    if (!readButton(node)) continue
    const { refs } = ed.store.selection
    const worked = refs.some((ref) => [...layerAndAncestors(ed, ref)].some(({ guid }) => guid === node.guid))
    return worked ? null : node.guid
  }
  return null
}

/** Returns the button's links that have a valid target. `index` is the position among all of its links. */
export function usableLinksOf(ed: EditorController, buttonId: string) {
  return (readButton(ed.store.readNode(buttonId))?.links ?? []).flatMap((link, index) => {
    const { target, label } = describeButtonLink(ed, link)
    return target ? [{ index, target, label }] : []
  })
}

function followOrChooseButtonLink(ed: EditorController, buttonId: string, x: number, y: number): void {
  const [first, ...others] = usableLinksOf(ed, buttonId)
  if (others.length > 0) return ed.ui.set({ buttonMenu: { x, y, button: buttonId } })
  if (first) return followLink(ed, first.target)
  showToast({
    message: t('This button has no links yet: {key}-click it, then add them in the Design panel', {
      key: formatShortcut(['mod']),
    }),
  })
}

/**
 * Makes buttons on the canvas work: a click opens the button's link. A click with Control (Command on a Mac) selects
 * the button instead, and a selected button behaves like any other layer. `buttonAt` returns the button at the pointer,
 * or null while buttons don't react.
 */
export function attachButtonClickHandlers(
  ed: EditorController,
  buttonAt: (event: PointerEvent) => string | null,
) {
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  // Handle a press before the canvas does, but after the listeners on `document`, which close open menus and popovers.
  const { body } = document
  let pressed: { id: number; x: number; y: number; button: string } | null = null
  const take = (event: PointerEvent) => {
    event.stopImmediatePropagation()
    event.preventDefault()
  }
  body.addEventListener(
    'pointerdown',
    (event) => {
      pressed = null
      if (event.target !== ed.canvas || event.button !== 0 || event.shiftKey || event.altKey) return
      const selects = isToggleModifier(event)
      if (!selects && (event.ctrlKey || event.metaKey)) return
      const button = buttonAt(event)
      if (!button) return
      take(event)
      // Leave the focused field before the selection changes, so that its value goes to the layers selected until now.
      ed.focusCanvas()
      if (selects) ed.engine.setSelection([button])
      else pressed = { id: event.pointerId, x: event.clientX, y: event.clientY, button }
    },
    options,
  )
  body.addEventListener(
    'pointerup',
    (event) => {
      if (event.pointerId !== pressed?.id) return
      const { x, y, button } = pressed
      pressed = null
      take(event)
      if (Math.hypot(event.clientX - x, event.clientY - y) <= MAX_CLICK_MOVE)
        followOrChooseButtonLink(ed, button, event.clientX, event.clientY)
    },
    options,
  )
  return () => end.abort()
}
