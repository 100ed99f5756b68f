import type { EarlyInput, UserInputEvent } from '../../../shared/early-input.ts'
import { toLatinKey } from '../../../shared/shortcuts/latin-key.ts'
import { CANVAS_TEXT_BOX } from '../../design/overlay/focus-selectors.ts'
import { isPasteKey } from '../../input-events.ts'
import { clipboardOf } from '../clipboard/clipboard-state.ts'
import { findCommandForKey } from '../commands/keyboard.ts'
import { runEditorCommand } from '../commands/registry.ts'
import type { EditorController } from '../controller/controller.ts'
import { nextTask } from '../session/scheduling.ts'
import { isEditable } from './key-targets.ts'

const PANEL_SELECTOR = '.editor-rail, .editor-panel'

/** Converts a recorded input event back to a DOM event with its original timestamp. */
export function createDomEvent({ type, at, init, between = [], data }: UserInputEvent): Event {
  const Kind = type === 'wheel' ? WheelEvent : type.startsWith('key') ? KeyboardEvent : PointerEvent
  const event =
    type === 'paste'
      ? new ClipboardEvent(type, { ...init, clipboardData: data ?? new DataTransfer() })
      : new Kind(type, init)
  return Object.defineProperties(event, {
    timeStamp: { value: at - performance.timeOrigin },
    getCoalescedEvents: { value: () => between.map(createDomEvent) },
  })
}

/**
 * Returns the element that receives key presses. While the user edits a text on the canvas, this is the text's hidden
 * field, even if the page is in the background and the field can't have the focus.
 */
function keyTarget({ engine }: EditorController): Element | null {
  const { activeElement } = document
  if (!engine.textEdit || isEditable(activeElement)) return activeElement
  return document.querySelector(CANVAS_TEXT_BOX) ?? activeElement
}

/** The editing command of each key that deletes. */
const DELETE_COMMANDS: Readonly<Record<string, string>> = { Backspace: 'delete', Delete: 'forwardDelete' }

/** The direction and step by which each key moves the caret. */
const CARET_MOVES: Readonly<Record<string, readonly [string, string]>> = {
  ArrowLeft: ['left', 'character'],
  ArrowRight: ['right', 'character'],
  ArrowUp: ['backward', 'line'],
  ArrowDown: ['forward', 'line'],
  Home: ['backward', 'lineboundary'],
  End: ['forward', 'lineboundary'],
}

/**
 * Applies a key to the focused field: deletes text, selects everything or moves the caret. Returns false for all other
 * keys.
 */
function applyKeyToFocusedField(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event
  if (ctrlKey || metaKey) return toLatinKey(event) === 'a' && document.execCommand('selectAll')
  const [remove, move] = [DELETE_COMMANDS[key], CARET_MOVES[key]]
  if (altKey || !(remove || move)) return false
  if (remove) document.execCommand(remove)
  else getSelection()?.modify(shiftKey ? 'extend' : 'move', ...move!)
  return true
}

/**
 * Changes the text of a field as if the user had pressed a key there. Browsers don't do that for events that are sent
 * by a script. Returns whether the key edits text.
 */
function emulateTextEditing(event: KeyboardEvent, field: Element | null): boolean {
  const { key, ctrlKey, metaKey } = event
  if (!field || !isEditable(field)) return false
  if (field === document.activeElement && applyKeyToFocusedField(event)) return true
  if (key.length !== 1 || ctrlKey || metaKey) return false
  const input = { inputType: 'insertText', data: key, bubbles: true, cancelable: true }
  if (field.dispatchEvent(new InputEvent('beforeinput', input)))
    document.execCommand('insertText', false, key)
  return true
}

const isCopyOrCut = (event: KeyboardEvent) => /^edit\.(copy|cut)$/.test(findCommandForKey(event)?.id ?? '')

/**
 * Copies or cuts if the user pressed the shortcut for it. Browsers don't do that for events that are sent by a script.
 */
function handleCopyOrCutKey(ed: EditorController, event: KeyboardEvent) {
  if (!isCopyOrCut(event)) return
  const { id } = findCommandForKey(event)!
  const field = keyTarget(ed)
  if (!isEditable(field)) runEditorCommand(ed, id)
  // If the hidden field of a text couldn't be focused, do nothing. The browser's command would cut the whole layer
  // instead of the selected text.
  else if (field === document.activeElement) document.execCommand(id === 'edit.cut' ? 'cut' : 'copy')
}

/**
 * Sends a recorded input event to the canvas or to the focused element. Resolves when anything that the event opens,
 * such as a text field, has appeared.
 */
export async function replayEvent(ed: EditorController, event: Event): Promise<void> {
  const { type } = event
  const target = /^(pointer|wheel)/.test(type) ? ed.canvas : keyTarget(ed)
  const isLeft = target?.dispatchEvent(event)
  const isPressed = isLeft && event instanceof KeyboardEvent && type === 'keydown'
  if (isPressed && emulateTextEditing(event, keyTarget(ed))) return
  if (isPressed) handleCopyOrCutKey(ed, event)
  // Don't wait between the press and the release of a pointer. The drag would be interrupted if the user left the page
  // at that moment.
  if (!/^(pointerdown|pointermove|keyup)$/.test(type)) await nextTask()
}

/**
 * Commands that a user may run before seeing the file's content, because they don't change it: choosing a tool, "Select
 * all" and "Copy".
 */
const HARMLESS_COMMANDS = /^tool\.|^edit\.(?:select-all|copy)$/

/**
 * Repeats the input that the user made on the canvas while the file was loading. Input that arrives during this is
 * handled afterwards. Before the time `visibleSince`, the user saw an empty canvas. If the page actually has layers,
 * input from before that time is skipped if it could change them.
 */
export async function replayEarlyInput(
  early: EarlyInput,
  ed: EditorController,
  visibleSince: number,
): Promise<void> {
  const { engine, store } = ed
  const isEmpty = !engine.readNode(store.page, { fields: [], childIds: true })?.childIds?.length
  /** Whether something has been pasted. If so, the next keys are meant for the pasted layers. */
  let isPasted = false
  const isMeant = (event: Event): boolean => {
    const isPress = event instanceof PointerEvent && event.type === 'pointerdown'
    // Skip presses that are now on a panel. The user made them before this panel was shown.
    if (isPress && document.elementFromPoint(event.clientX, event.clientY)?.closest(PANEL_SELECTOR))
      return false
    if (isEmpty || event.timeStamp >= visibleSince || event.type === 'paste') return true
    return (
      event instanceof KeyboardEvent &&
      (isPasted || HARMLESS_COMMANDS.test(findCommandForKey(event)?.id ?? ''))
    )
  }
  /** Whether the last press of a pointer was skipped. Its release must then be skipped too. */
  let isLeftOut = false
  /**
   * Whether the repeated input has copied something. If so, the clipboard content that was recorded with a later paste
   * is outdated.
   */
  let hasCopied = false
  /** Whether a pointer is held down. Pasting then waits for its release. */
  let isDrawing = false
  /** Whether a command has handled the last paste key. "Paste over selection" does so, for example. */
  let isPasteTaken = false
  for (let next = early.next(); next && !engine.destroyed; next = early.next()) {
    if (hasCopied && !isEditable(keyTarget(ed))) delete next.data
    const event = createDomEvent(next)
    const { type } = event
    const isRelease = type === 'pointerup' || type === 'pointercancel'
    const isNext: boolean = isRelease ? !isLeftOut : isMeant(event)
    if (type === 'pointerdown') isLeftOut = !isNext
    if (type === 'pointerdown' || isRelease) isDrawing = !isRelease
    if (!isNext) continue
    const copies = event instanceof KeyboardEvent && isCopyOrCut(event)
    hasCopied ||= copies
    // If a command has handled the paste key, the content is already pasted, so skip the paste event.
    if (type !== 'paste' || !isPasteTaken) await replayEvent(ed, event)
    if (type === 'keydown' && isPasteKey(event)) {
      isPasteTaken = event.defaultPrevented
      await early.paste()
    }
    // The next keys apply to the pasted layers, or to the layers that remain after cutting, so wait until the clipboard
    // action has finished.
    if ((copies || type === 'paste') && !isDrawing) await clipboardOf(ed).lastPaste
    isPasted ||= type === 'paste'
  }
  early.drop()
}
