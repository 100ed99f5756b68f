import { isToggleModifier } from '../../../../shared/design/interaction.ts'
import { keys } from '../../../../shared/design/keys.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { upFrom } from '../../controller/geometry.ts'
import { buttonEntry, buttonOf } from '../../links/buttons.ts'
import { followLink } from '../../links/follow.ts'
import './ui.ts'

/** px that a hand may slip between press and release. */
const SLIP = 4

/**
 * The button that is seen at a point: the front layer there, or what it lies in. One that is selected, or something in
 * it, is there to be worked on.
 */
export function buttonAmong(ed: EditorController, hits: readonly string[]): string | null {
  for (const node of upFrom(ed, hits[0])) {
    if (!buttonOf(node)) continue
    const { refs } = ed.store.selection
    const worked = refs.some((ref) => [...upFrom(ed, ref)].some(({ guid }) => guid === node.guid))
    return worked ? null : node.guid
  }
  return null
}

/** Links that lead somewhere, by their place among all of the button's. */
export function usableLinks(ed: EditorController, button: string) {
  return (buttonOf(ed.store.readNode(button))?.links ?? []).flatMap((link, index) => {
    const { target, label } = buttonEntry(ed, link)
    return target ? [{ index, target, label }] : []
  })
}

function runButton(ed: EditorController, button: string, x: number, y: number): void {
  const [first, ...others] = usableLinks(ed, button)
  if (others.length > 0) return ed.ui.set({ buttonMenu: { x, y, button } })
  if (first) return followLink(ed, first.target)
  showToast({
    message: t('This button has no links yet: {key}-click it, then add them in the Design panel', {
      key: keys(['mod']),
    }),
  })
}

/**
 * Presses on a button follow its links; with the key that picks layers they select it, and a selected one is a layer
 * like all others. `under` answers the button at a point of the page, while buttons work at all.
 */
export function attachButtons(ed: EditorController, under: (event: PointerEvent) => string | null) {
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  // before the canvas, but after the document, where menus and popovers learn that they should close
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
      const button = under(event)
      if (!button) return
      take(event)
      // what was typed into a field belongs to the present selection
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
      if (Math.hypot(event.clientX - x, event.clientY - y) <= SLIP)
        runButton(ed, button, event.clientX, event.clientY)
    },
    options,
  )
  return () => end.abort()
}
