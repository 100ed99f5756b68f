import type { VectorTool } from '../../../../engine/index.ts'
import { OK } from '../../../../engine/index.ts'
import { IS_MAC } from '../../../shared/design/keys.ts'
import { comboOfPress, type KeyCombo, sameCombo } from '../../../shared/shortcuts/combos.ts'
import { isResting } from '../../boot/text-field-keys.ts'
import type { EditorController } from '../controller/controller.ts'
import { pref } from '../controller/preferences.ts'
import { modifiersOf } from '../input/keys.ts'
import {
  inChat,
  inOverlay,
  inPopover,
  inPrototype,
  isControl,
  isEditable,
  isOffCanvas,
} from '../input/targets.ts'
import { isCanvasCovered } from '../places.ts'
import { chosenBeside, followChoices, leaveLayers } from './choices.ts'
import { bindingCode } from './keys.ts'
import { type DigitPress, opacityForDigit } from './opacity-keys.ts'
import { COMMANDS, isEnabled } from './registry.ts'
import { followEditor, shortcutPrefs } from './shortcut-prefs.ts'
import type { EditorCommand } from './types.ts'

/** Keys that pick a tool while a path is edited. */
const VECTOR_KEYS: ReadonlyMap<string, VectorTool> = new Map([
  ['KeyV', 'MOVE'],
  ['KeyQ', 'LASSO'],
  ['KeyP', 'PEN'],
  ['KeyB', 'PAINT_BUCKET'],
  ['KeyC', 'CUT'],
  ['KeyE', 'ERASE'],
  ['KeyM', 'SHAPE_BUILDER'],
])
const VECTOR_SHIFT_KEYS: ReadonlyMap<string, VectorTool> = new Map([
  ['KeyB', 'BEND'],
  ['KeyW', 'VARIABLE_WIDTH'],
])

/** A hand that brushes the mouse so soon after a letter still writes. */
const TYPING_MS = 5000
/** Keys that mean words also with Control or Option: all of them, the marked ones, the one before. */
const KEYS_OF_WORDS = /^(?:Key[AX]|Backspace|Delete|Arrow\w+|Home|End)$/
const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta']

/**
 * AltGr writes the third sign of a key, such as a German @ on Q: that is no press of Q. On a Mac some browsers say the same
 * of Option, which shortcuts have.
 */
const writesSign = (event: KeyboardEvent): boolean => !IS_MAC && event.getModifierState?.('AltGraph') === true

/** Where Tab goes on to the next control. Elsewhere it selects the next layer. */
const TABBED = '[data-panel=right], .agents-panel'

/** The command that a key press asks for. `mode` is the edit mode on the canvas, if any. */
export function commandForKey(event: KeyboardEvent, mode?: string): EditorCommand | null {
  const code = bindingCode(event.code)
  const press = code && comboOfPress(event, code)
  // the system's own key is nobody's modifier off a Mac
  if (!press || (!IS_MAC && event.metaKey) || writesSign(event)) return null
  const meant = (combo: KeyCombo) => sameCombo(combo, press) && !(mode && combo.except?.includes(mode))
  return COMMANDS.find((command) => command.keys?.some(meant)) ?? null
}

/** Where fields stand for what others may delete: an effect's blur, a fill's colour. */
const IN_PANEL = '[data-panel=right], .ds-popover'

/**
 * Keeps letters from the shortcuts when somebody else deletes what they are typed into, the canvas's text or a panel's
 * field, or takes the right to edit it. Whoever writes also stops to think, and goes on without having looked up: until
 * the person takes the mouse, presses Escape or asks for a command, their keys go nowhere.
 */
function attachTypingOn(ed: EditorController): () => void {
  const { engine, ui } = ed
  /** A text is edited, and the person did nothing since that could end it. */
  let typing = false
  /** The same of a panel's field. */
  let field: EventTarget | null = null
  let isWaiting = false
  let writesUntil = 0
  const take = () => {
    isWaiting = true
    writesUntil = performance.now() + TYPING_MS
  }
  const off = engine.on('TEXT_EDIT', ({ active, ref }) => {
    const isTaken = !active && (ui.get().viewOnly || !engine.readNode(ref))
    if (active) isWaiting = false
    else if (isTaken && typing) take()
    typing = active
  })
  const press = () => {
    typing = false
    field = null
    isWaiting = false
  }
  const move = ({ timeStamp }: PointerEvent) => {
    if (timeStamp > writesUntil) isWaiting = false
  }
  const down = (event: KeyboardEvent) => {
    const { target, key } = event
    if (isWaiting && MODIFIERS.includes(key)) return
    const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey
    const types = isPlain || (isWaiting && KEYS_OF_WORDS.test(bindingCode(event.code) ?? ''))
    if (!types || key === 'Escape') return press()
    if (isEditable(target)) {
      const isOver = key === 'Enter' || key === 'Tab' || !(target as Element).closest(IN_PANEL)
      field = isOver ? null : target
      return
    }
    if (!isWaiting) return
    writesUntil = event.timeStamp + TYPING_MS
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const leave = ({ target }: FocusEvent) => {
    if (target !== field) return
    // it may be on its way out
    queueMicrotask(() => {
      if (!(field instanceof Element) || field.isConnected) return
      field = null
      take()
      // after a pause, too, who corrects a value doesn't mean the layer
      leaveLayers(ed)
    })
  }
  window.addEventListener('pointerdown', press, { capture: true })
  window.addEventListener('pointermove', move, { capture: true })
  window.addEventListener('keydown', down, { capture: true })
  window.addEventListener('focusout', leave, { capture: true })
  return () => {
    off()
    window.removeEventListener('pointerdown', press, { capture: true })
    window.removeEventListener('pointermove', move, { capture: true })
    window.removeEventListener('keydown', down, { capture: true })
    window.removeEventListener('focusout', leave, { capture: true })
  }
}

/**
 * Gives each key press to one of the engine, the path being edited, the opacity digits and the commands. It comes
 * last: whatever has the focus, the canvas included, saw the key before.
 */
export function attachKeyboard(ed: EditorController): () => void {
  shortcutPrefs.start()
  const unfollow = followEditor(ed)
  const typedOn = attachTypingOn(ed)
  const unchoose = followChoices(ed)
  let digits: DigitPress | null = null
  /** What the mouse pressed last, with all around it, until Tab goes on from there. */
  let pressed: readonly EventTarget[] = []

  const setOpacity = (digit: number, time: number) => {
    const next = opacityForDigit(digits, digit, time)
    digits = next.buffer
    // the digits of one number are one step
    if (ed.engine.txnBeginRun('Opacity', next.buffer === null) !== OK) return
    const status = ed.engine.setProps(ed.selection, { opacity: next.opacity })
    if (status === OK) ed.engine.txnCommit()
    else ed.engine.txnCancel()
  }

  /** Whether the canvas took the key: its engine, the path that is edited there, or the opacity digits. */
  const takeOnCanvas = (event: KeyboardEvent, vector: boolean): boolean => {
    const plainKey = !event.metaKey && !event.ctrlKey && !event.altKey && !writesSign(event)
    if (event.target !== ed.canvas && ed.engineKey('down', event, modifiersOf(event))) return true
    if (vector && plainKey) {
      const tool = (event.shiftKey ? VECTOR_SHIFT_KEYS : VECTOR_KEYS).get(bindingCode(event.code) ?? '')
      if (tool) {
        ed.vector.setTool(tool)
        return true
      }
    }
    const digit = /^(?:Digit|Numpad)(\d)$/.exec(event.code)?.[1]
    const opacity = digit && plainKey && event.shiftKey !== pref(ed.ui.get(), 'numberKeysOpacity')
    if (opacity && !vector && ed.selection.length > 0) {
      setOpacity(Number(digit), event.timeStamp || performance.now())
      return true
    }
    return false
  }

  /** Where somebody works: a press on words or empty space leaves the keyboard to the page as a whole. */
  const placeOf = ({ target }: KeyboardEvent): EventTarget | null => {
    const last = pressed[0]
    return target === document.body && last instanceof Element && last.isConnected ? last : target
  }

  /** A control that has the focus answers to some keys itself. */
  const isForControl = (event: KeyboardEvent): boolean => {
    const { target, code } = event
    // whoever clicked a button goes back to the canvas by mouse, and pans there
    const clicked = pressed.includes(target!)
    // whoever goes through a chat by keys, or deletes there, doesn't mean the layer behind it
    if (inChat(placeOf(event)) && !event.ctrlKey && !event.metaKey)
      if (!clicked || commandForKey(event)?.id === 'edit.delete') return true
    if (target === ed.canvas || !isControl(target)) return false
    if (code === 'Space') return !clicked
    // a layer's own buttons lie in its row, where Enter goes into the layer
    const inRow = (target as Element).closest('[data-ds=LayerRow]') !== null
    if (code === 'Enter' || code === 'NumpadEnter') return !(clicked && inRow)
    return code === 'Tab' && (target as Element).closest(TABBED) !== null
  }

  /** True when somebody took the key; its default is then off. */
  const take = (event: KeyboardEvent): boolean => {
    if (isForControl(event)) return false
    const vector = ed.vector.state.get().active
    if (!isCanvasCovered(ed.ui.get()) && takeOnCanvas(event, vector)) return true
    const command = commandForKey(event, vector ? 'VECTOR' : undefined)
    if (!command) return false
    // a cut takes the layer away, too; words that are marked in the chat can only be copied
    if (command.id === 'edit.cut' && inChat(placeOf(event))) return true
    if (command.native) {
      command.prepare?.(ed)
      return false
    }
    // a held key switches once, and what it deleted in a panel isn't followed by the layers
    if (event.repeat && (command.checked || command.id === 'edit.delete')) return true
    if (isEnabled(ed, command)) {
      command.run(ed)
      if (!event.repeat) shortcutPrefs.markUsed(command.id)
    } else command.whenDisabled?.(ed)
    return true
  }

  /** A value tried in a field or a popover goes back from there: nobody should have to leave it first. */
  const travel = (event: KeyboardEvent): boolean => {
    const command = commandForKey(event)
    if (command?.id !== 'edit.undo' && command?.id !== 'edit.redo') return false
    if (isEnabled(ed, command)) command.run(ed)
    return true
  }

  /** What is chosen beside layers is meant wherever the keyboard is: a time typed into a field leaves it to the canvas. */
  const deleteChoice = (event: KeyboardEvent) => {
    if (ed.engine.destroyed || event.isComposing || isEditable(event.target)) return
    if (isOffCanvas(ed, event.target) || inChat(placeOf(event)) || !chosenBeside(ed)) return
    const command = commandForKey(event)
    if (command?.id !== 'edit.delete') return
    if (isEnabled(ed, command)) command.run(ed)
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  /**
   * While a text is written, a press on a panel's words or buttons is no farewell: the next keys go on with it. A popover
   * that was opened meanwhile has the keyboard, but no use for letters.
   */
  const goesOnWriting = (event: KeyboardEvent): boolean => {
    const { target, code, key, ctrlKey, metaKey } = event
    if (!ed.engine.textEdit || isEditable(target) || code === 'Tab') return false
    const isHeld = ctrlKey || metaKey
    const isPressed = pressed.includes(target!)
    if (inPopover(target)) {
      const isButton = isControl(target) && !(target as Element).matches('[role=slider]')
      const presses = code === 'Space' && isButton && !isPressed
      return key.length === 1 && !isHeld && !presses
    }
    // words that are marked in a chat can be copied
    if (isOffCanvas(ed, target) || (isHeld && inChat(placeOf(event)))) return false
    return target === document.body || (target !== ed.canvas && isPressed)
  }

  const down = (event: KeyboardEvent) => {
    if (event.code === 'Tab') pressed = []
    if (ed.engine.destroyed || inPrototype(ed, event.target)) return
    if (event.isComposing || event.defaultPrevented) return
    const { target } = event
    if (goesOnWriting(event)) {
      // in time for the letter of this very press
      ed.focusCanvas()
      if (ed.engineKey('down', event, modifiersOf(event)) || runFromText(ed, event)) event.preventDefault()
    } else if (isEditable(target) ? isResting(target) : inPopover(target)) {
      if (travel(event)) event.preventDefault()
    } else if (!isEditable(target) && !inOverlay(target) && take(event)) event.preventDefault()
  }
  const up = (event: KeyboardEvent) => {
    if (ed.engine.destroyed || event.target === ed.canvas || inPrototype(ed, event.target)) return
    if (!isEditable(event.target) && !inOverlay(event.target)) ed.engineKey('up', event, modifiersOf(event))
  }
  const press = (event: PointerEvent) => {
    pressed = event.composedPath()
  }
  window.addEventListener('pointerdown', press, { capture: true })
  // after what takes keys on the window for a while, such as a shortcut that is being recorded
  document.addEventListener('keydown', deleteChoice, { capture: true })
  window.addEventListener('keydown', down)
  window.addEventListener('keyup', up)
  return () => {
    window.removeEventListener('pointerdown', press, { capture: true })
    document.removeEventListener('keydown', deleteChoice, { capture: true })
    window.removeEventListener('keydown', down)
    window.removeEventListener('keyup', up)
    unchoose()
    typedOn()
    unfollow()
  }
}

/** A key of the canvas's text that the text itself left: commands with Command or Control still run. */
export function runFromText(ed: EditorController, event: KeyboardEvent): boolean {
  if (pref(ed.ui.get(), 'textInputShortcutBlocking')) return false
  const command = commandForKey(event)
  const held = IS_MAC ? event.metaKey || event.ctrlKey : event.ctrlKey
  // in any text this key pastes the words without their looks
  const isTextKey = command?.native || command?.id === 'edit.paste-over'
  if (!command || isTextKey || !held || !isEnabled(ed, command)) return false
  command.run(ed)
  return true
}
