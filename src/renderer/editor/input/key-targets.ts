import { CANVAS_TEXT_BOX, IN_FRONT_OF_EDITOR } from '../../design/overlay/focus-selectors.ts'
import type { Store } from '../controller/store.ts'
import type { EditorUiState } from '../controller/ui-state.ts'
import { isCanvasCovered } from '../screen-slots.ts'

/** Checks which element receives a key press, to decide which part of the editor the key is meant for. */

interface Screen {
  ui: Pick<Store<EditorUiState>, 'get'>
}

const asElement = (target: EventTarget | null): Element | null => (target instanceof Element ? target : null)

const TEXT_INPUTS = 'input:not([type=checkbox], [type=radio], [type=range], [type=button], [type=color])'

export function isEditable(target: EventTarget | null): boolean {
  const at = asElement(target)
  return at !== null && ((at as HTMLElement).isContentEditable || at.matches(`${TEXT_INPUTS}, textarea`))
}

/**
 * Whether an element is in a dialog, popover or menu. Windows next to which the user continues to work on the canvas
 * don't count.
 */
export const isInOverlay = (target: EventTarget | null): boolean =>
  asElement(target)?.closest(IN_FRONT_OF_EDITOR) != null

/**
 * Whether an element is in a popover. Unlike dialogs and menus, popovers let the user continue to work next to them.
 */
export const isInPopover = (target: EventTarget | null): boolean =>
  asElement(target)?.closest('.ds-popover, [role=dialog], [role=menu]')?.matches('.ds-popover') === true

/** Whether an element is in a chat with an agent. The canvas stays in use next to a chat. */
export const isInChat = (target: EventTarget | null): boolean =>
  asElement(target)?.closest('.agents-panel') != null

/** Whether keys are for a running prototype. It may fill the editor, or be shown next to the canvas. */
export const isForPrototype = ({ ui }: Screen, target: EventTarget | null): boolean =>
  ui.get().presenting !== null || asElement(target)?.closest('[data-presentation]') != null

/**
 * Whether the user can't be working on the canvas, because something covers it or another element receives the keys.
 */
export const isCanvasOutOfUse = ({ ui }: Screen, target: EventTarget | null): boolean =>
  isCanvasCovered(ui.get()) || isForPrototype({ ui }, target) || isInOverlay(target)

const CONTROLS = [
  'button, a[href], select, summary, input',
  ...['button', 'radio', 'checkbox', 'switch', 'tab', 'slider', 'menuitem', 'option', 'treeitem'].map(
    (role) => `[role=${role}]`,
  ),
].join(', ')

/**
 * Whether an element is a button or another control that handles Enter and Space itself. Rows in the list of layers
 * don't count, because their keys work as on the canvas.
 */
export const isKeyboardControl = (target: EventTarget | null): boolean =>
  asElement(target)?.matches(`:is(${CONTROLS}):not([data-ds=LayerRow])`) === true

/** Whether an element is the hidden field with which a text layer on the canvas is edited. */
export const isCanvasTextField = (target: EventTarget | null): boolean =>
  asElement(target)?.closest(CANVAS_TEXT_BOX) != null
