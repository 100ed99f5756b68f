import { CANVAS_TEXT, OVER_CANVAS } from '../../design/overlay/keyboard.ts'
import type { Store } from '../controller/store.ts'
import type { EditorUiState } from '../controller/ui-state.ts'
import { isCanvasCovered } from '../places.ts'

/** What has the keyboard decides who gets a key. */

interface Screen {
  ui: Pick<Store<EditorUiState>, 'get'>
}

const element = (target: EventTarget | null): Element | null => (target instanceof Element ? target : null)

const TEXT_INPUTS = 'input:not([type=checkbox], [type=radio], [type=range], [type=button], [type=color])'

export function isEditable(target: EventTarget | null): boolean {
  const at = element(target)
  return at !== null && ((at as HTMLElement).isContentEditable || at.matches(`${TEXT_INPUTS}, textarea`))
}

/** Dialogs, popovers and menus. Windows that leave the keyboard to the canvas stand beside it, as panels do. */
export const inOverlay = (target: EventTarget | null): boolean =>
  element(target)?.closest(OVER_CANVAS) != null

/** Popovers leave the editor beside them in use; dialogs and menus don't. */
export const inPopover = (target: EventTarget | null): boolean =>
  element(target)?.closest('.ds-popover, [role=dialog], [role=menu]')?.matches('.ds-popover') === true

/** A chat is worked in like a window, beside the canvas in use. */
export const inChat = (target: EventTarget | null): boolean =>
  element(target)?.closest('.agents-panel') != null

/** A prototype that plays has the keyboard to itself, over the editor and beside the canvas. */
export const inPrototype = ({ ui }: Screen, target: EventTarget | null): boolean =>
  ui.get().presenting !== null || element(target)?.closest('[data-presentation]') != null

/** Whether whoever works here can mean what the canvas shows. */
export const isOffCanvas = ({ ui }: Screen, target: EventTarget | null): boolean =>
  isCanvasCovered(ui.get()) || inPrototype({ ui }, target) || inOverlay(target)

const CONTROLS = [
  'button, a[href], select, summary, input',
  ...['button', 'radio', 'checkbox', 'switch', 'tab', 'slider', 'menuitem', 'option', 'treeitem'].map(
    (role) => `[role=${role}]`,
  ),
].join(', ')

/** A layer's row stands for its layer: Enter goes into it and Space pans, as on the canvas. */
export const isControl = (target: EventTarget | null): boolean =>
  element(target)?.matches(`:is(${CONTROLS}):not([data-ds=LayerRow])`) === true

/** Whether the text that has the keyboard is a text layer on the canvas. */
export const isCanvasText = (target: EventTarget | null): boolean =>
  element(target)?.closest(CANVAS_TEXT) != null
