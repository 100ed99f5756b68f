import type { EarlyInput, HandEvent } from '../../../shared/hands.ts'
import { latinKey } from '../../../shared/shortcuts/latin-key.ts'
import { CANVAS_TEXT } from '../../design/overlay/keyboard.ts'
import { isPasteKey } from '../../hands.ts'
import { clipboardOf } from '../clipboard/clipboard.ts'
import { commandForKey } from '../commands/dispatch.ts'
import { runEditorCommand } from '../commands/registry.ts'
import type { EditorController } from '../controller/controller.ts'
import { nextTask } from '../session/idle.ts'
import { isEditable } from './targets.ts'

const PANELS = '.editor-rail, .editor-panel'

/** The same once more, as of when it was done. */
export function eventOf({ type, at, init, between = [], data }: HandEvent): Event {
  const Kind = type === 'wheel' ? WheelEvent : type.startsWith('key') ? KeyboardEvent : PointerEvent
  const event =
    type === 'paste'
      ? new ClipboardEvent(type, { ...init, clipboardData: data ?? new DataTransfer() })
      : new Kind(type, init)
  return Object.defineProperties(event, {
    timeStamp: { value: at - performance.timeOrigin },
    getCoalescedEvents: { value: () => between.map(eventOf) },
  })
}

/** Who has the keyboard. In a page that was left meanwhile a text can't be given it, and has it all the same. */
function keyTarget({ engine }: EditorController): Element | null {
  const { activeElement } = document
  if (!engine.textEdit || isEditable(activeElement)) return activeElement
  return document.querySelector(CANVAS_TEXT) ?? activeElement
}

/** The editing command of each key that deletes. */
const DELETES: Readonly<Record<string, string>> = { Backspace: 'delete', Delete: 'forwardDelete' }

/** The direction and step by which each key moves the caret. */
const MOVES: Readonly<Record<string, readonly [string, string]>> = {
  ArrowLeft: ['left', 'character'],
  ArrowRight: ['right', 'character'],
  ArrowUp: ['backward', 'line'],
  ArrowDown: ['forward', 'line'],
  Home: ['backward', 'lineboundary'],
  End: ['forward', 'lineboundary'],
}

/** Deletes, selects or moves the caret in the focused field. Returns false for keys that do none of these. */
function editFocused(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event
  if (ctrlKey || metaKey) return latinKey(event) === 'a' && document.execCommand('selectAll')
  const [remove, move] = [DELETES[key], MOVES[key]]
  if (altKey || !(remove || move)) return false
  if (remove) document.execCommand(remove)
  else getSelection()?.modify(shiftKey ? 'extend' : 'move', ...move!)
  return true
}

/** Edits a field as the browser does for a pressed key, but not for a script's event. Returns whether the key edits text. */
function edit(event: KeyboardEvent, field: Element | null): boolean {
  const { key, ctrlKey, metaKey } = event
  if (!field || !isEditable(field)) return false
  if (field === document.activeElement && editFocused(event)) return true
  if (key.length !== 1 || ctrlKey || metaKey) return false
  const input = { inputType: 'insertText', data: key, bubbles: true, cancelable: true }
  if (field.dispatchEvent(new InputEvent('beforeinput', input)))
    document.execCommand('insertText', false, key)
  return true
}

const isCopy = (event: KeyboardEvent) => /^edit\.(copy|cut)$/.test(commandForKey(event)?.id ?? '')

/** Nor does it copy or cut for that. What is pasted comes as an event of its own. */
function copy(ed: EditorController, event: KeyboardEvent) {
  if (!isCopy(event)) return
  const { id } = commandForKey(event)!
  const field = keyTarget(ed)
  if (!isEditable(field)) runEditorCommand(ed, id)
  // the browser would cut the layer of a text that can't be given the keyboard
  else if (field === document.activeElement) document.execCommand(id === 'edit.cut' ? 'cut' : 'copy')
}

/** What a hand did, once more; what it opens is there when this ends. */
export async function doAgain(ed: EditorController, event: Event): Promise<void> {
  const { type } = event
  const target = /^(pointer|wheel)/.test(type) ? ed.canvas : keyTarget(ed)
  const isLeft = target?.dispatchEvent(event)
  const isPressed = isLeft && event instanceof KeyboardEvent && type === 'keydown'
  if (isPressed && edit(event, keyTarget(ed))) return
  if (isPressed) copy(ed, event)
  // whoever leaves the page meanwhile would break a stroke off between its press and its end
  if (!/^(pointerdown|pointermove|keyup)$/.test(type)) await nextTask()
}

/** Meant for a file also by whoever doesn't see yet what is in it, and harmless there. */
const BLIND = /^tool\.|^edit\.(?:select-all|copy)$/

/**
 * Does on the canvas what hands did there before the file could take it; what they do meanwhile comes after it. Until
 * `pictureAt` they saw an empty canvas: where there are layers, nothing is meant that could change them.
 */
export async function playEarlyInput(
  early: EarlyInput,
  ed: EditorController,
  pictureAt: number,
): Promise<void> {
  const { engine, store } = ed
  const isEmpty = !engine.readNode(store.page, { fields: [], childIds: true })?.childIds?.length
  /** Then the next keys are meant for what was. */
  let isPasted = false
  const isMeant = (event: Event): boolean => {
    const isPress = event instanceof PointerEvent && event.type === 'pointerdown'
    // what was pressed in another page may lie where this one has its panels
    if (isPress && document.elementFromPoint(event.clientX, event.clientY)?.closest(PANELS)) return false
    if (isEmpty || event.timeStamp >= pictureAt || event.type === 'paste') return true
    return event instanceof KeyboardEvent && (isPasted || BLIND.test(commandForKey(event)?.id ?? ''))
  }
  /** A press is meant as a whole. One that goes on may have begun in what was done before. */
  let isLeftOut = false
  /** What came with a paste is older than that. */
  let hasCopied = false
  /** What is pasted comes after the stroke that is under way. */
  let isDrawing = false
  /** Whether a command took the last paste key, such as the one that pastes over the selection. */
  let isPasteTaken = false
  for (let next = early.next(); next && !engine.destroyed; next = early.next()) {
    if (hasCopied && !isEditable(keyTarget(ed))) delete next.data
    const event = eventOf(next)
    const { type } = event
    const isRelease = type === 'pointerup' || type === 'pointercancel'
    const isNext: boolean = isRelease ? !isLeftOut : isMeant(event)
    if (type === 'pointerdown') isLeftOut = !isNext
    if (type === 'pointerdown' || isRelease) isDrawing = !isRelease
    if (!isNext) continue
    const copies = event instanceof KeyboardEvent && isCopy(event)
    hasCopied ||= copies
    // a command that took the paste key has pasted already
    if (type !== 'paste' || !isPasteTaken) await doAgain(ed, event)
    if (type === 'keydown' && isPasteKey(event)) {
      isPasteTaken = event.defaultPrevented
      await early.paste()
    }
    // the next keys are meant for what was pasted, or for what a cut leaves
    if ((copies || type === 'paste') && !isDrawing) await clipboardOf(ed).lastPaste
    isPasted ||= type === 'paste'
  }
  early.drop()
}
