import type { VectorTool } from '../../../../engine/index.ts'
import { OK } from '../../../../engine/index.ts'
import { IS_MAC } from '../../../shared/design/keys.ts'
import { comboOfKeyPress, isSameCombo, type KeyCombo } from '../../../shared/shortcuts/combos.ts'
import { isUneditedField } from '../../boot/text-field-keys.ts'
import type { EditorController } from '../controller/controller.ts'
import { preferenceValue } from '../controller/preferences.ts'
import {
  isCanvasOutOfUse,
  isEditable,
  isForPrototype,
  isInChat,
  isInOverlay,
  isInPopover,
  isKeyboardControl,
} from '../input/key-targets.ts'
import { modifierFlagsOf } from '../input/keys.ts'
import { isCanvasCovered } from '../screen-slots.ts'
import { toBindingCode } from './key-labels.ts'
import { type DigitPress, opacityFromDigits } from './opacity-keys.ts'
import { activeNonLayerSelection, protectSelectedLayers, trackDeleteTarget } from './other-selections.ts'
import { COMMANDS, isEnabled } from './registry.ts'
import { shortcutPrefs, syncShortcutContext } from './shortcut-prefs.ts'
import type { EditorCommand } from './types.ts'

/** Keys that choose a tool while the user edits a path. */
const VECTOR_KEYS: ReadonlyMap<string, VectorTool> = new Map([
  ['KeyV', 'MOVE'],
  ['KeyQ', 'LASSO'],
  ['KeyP', 'PEN'],
  ['KeyB', 'PAINT_BUCKET'],
  ['KeyC', 'CUT'],
  ['KeyE', 'ERASE'],
  ['KeyM', 'SHAPE_BUILDER'],
])
/** Keys that choose a tool together with Shift while the user edits a path. */
const VECTOR_SHIFT_KEYS: ReadonlyMap<string, VectorTool> = new Map([
  ['KeyB', 'BEND'],
  ['KeyW', 'VARIABLE_WIDTH'],
])

/** If the pointer moves less than this time after a key press, in ms, the user may still be typing. */
const TYPING_MS = 5000
/**
 * Keys that edit text even while Control or Option is held, for example to select everything or delete the previous
 * word.
 */
const TEXT_EDITING_KEYS = /^(?:Key[AX]|Backspace|Delete|Arrow\w+|Home|End)$/
const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta']

/**
 * Whether a key press with AltGr types a character, such as @ on a German keyboard, and therefore isn't a shortcut.
 * Macs are excluded: some browsers report Option as AltGr there, but Option is used in shortcuts.
 */
const typesCharacter = (event: KeyboardEvent): boolean =>
  !IS_MAC && event.getModifierState?.('AltGraph') === true

/** Parts of the page in which Tab moves to the next control. Elsewhere, it selects the next layer. */
const TAB_NAVIGATION_AREAS = '[data-panel=right], .agents-panel'

/**
 * Returns the command whose shortcut was pressed. `canvasEditMode` is the current edit mode of the canvas, such as
 * `VECTOR`. Some shortcuts don't apply in such a mode.
 */
export function findCommandForKey(event: KeyboardEvent, canvasEditMode?: string): EditorCommand | null {
  const code = toBindingCode(event.code)
  const press = code && comboOfKeyPress(event, code)
  // On other systems than a Mac, the Meta key belongs to the system.
  if (!press || (!IS_MAC && event.metaKey) || typesCharacter(event)) return null
  const meant = (combo: KeyCombo) =>
    isSameCombo(combo, press) && !(canvasEditMode && combo.except?.includes(canvasEditMode))
  return COMMANDS.find((command) => command.keys?.some(meant)) ?? null
}

/**
 * Areas with fields that can disappear while the user is typing, because another user deletes the effect, fill or other
 * item that the field edits.
 */
const PANELS = '[data-panel=right], .ds-popover'

/**
 * Ignores keys after another user has deleted the text or panel field in which this user is typing. The user may not
 * notice at once, and the next letters would run shortcuts. Keys work again when the user moves or presses the pointer,
 * presses Escape or uses a shortcut. The same applies if the user loses the right to edit.
 */
function ignoreInterruptedTyping(ed: EditorController): () => void {
  const { engine, ui } = ed
  /** Whether the user is typing in a text on the canvas. Escape, a shortcut or a pointer press ends this. */
  let typing = false
  /** The panel field that the user is typing into, if any. */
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
    const types = isPlain || (isWaiting && TEXT_EDITING_KEYS.test(toBindingCode(event.code) ?? ''))
    if (!types || key === 'Escape') return press()
    if (isEditable(target)) {
      const isOver = key === 'Enter' || key === 'Tab' || !(target as Element).closest(PANELS)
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
    // The field may be losing the focus because it is being removed. Check that after the removal.
    queueMicrotask(() => {
      if (!(field instanceof Element) || field.isConnected) return
      field = null
      take()
      // The user wanted to correct a value in the panel. Even after a pause, "Delete" must not remove the selected
      // layer.
      protectSelectedLayers(ed)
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
 * Handles the editor's keyboard input, after the focused element has received it. Each key press is tried in this
 * order: the engine, the path that is being edited, the digits for opacity, and finally the commands.
 */
export function attachKeyboardHandlers(ed: EditorController): () => void {
  shortcutPrefs.start()
  const unfollow = syncShortcutContext(ed)
  const typedOn = ignoreInterruptedTyping(ed)
  const unchoose = trackDeleteTarget(ed)
  let digits: DigitPress | null = null
  /** The element that was last pressed with the pointer, and its ancestors. Empty after Tab was pressed. */
  let pressed: readonly EventTarget[] = []

  const setOpacity = (digit: number, time: number) => {
    const next = opacityFromDigits(digits, digit, time)
    digits = next.buffer
    // Two digits of the same number become one undo step.
    if (ed.engine.txnBeginRun('Opacity', next.buffer === null) !== OK) return
    const status = ed.engine.setProps(ed.selection, { opacity: next.opacity })
    if (status === OK) ed.engine.txnCommit()
    else ed.engine.txnCancel()
  }

  /**
   * Lets the canvas handle a key: the engine, the path that is being edited, or the digits for opacity. Returns true if
   * one of them has used it.
   */
  const takeOnCanvas = (event: KeyboardEvent, vector: boolean): boolean => {
    const plainKey = !event.metaKey && !event.ctrlKey && !event.altKey && !typesCharacter(event)
    if (event.target !== ed.canvas && ed.sendKeyToEngine('down', event, modifierFlagsOf(event))) return true
    if (vector && plainKey) {
      const tool = (event.shiftKey ? VECTOR_SHIFT_KEYS : VECTOR_KEYS).get(toBindingCode(event.code) ?? '')
      if (tool) {
        ed.vector.setTool(tool)
        return true
      }
    }
    const digit = /^(?:Digit|Numpad)(\d)$/.exec(event.code)?.[1]
    const opacity = digit && plainKey && event.shiftKey !== preferenceValue(ed.ui.get(), 'numberKeysOpacity')
    if (opacity && !vector && ed.selection.length > 0) {
      setOpacity(Number(digit), event.timeStamp || performance.now())
      return true
    }
    return false
  }

  /**
   * Returns the element in which the user is working. If the user has pressed text or empty space, the browser reports
   * the whole page as the target of keys, so return the pressed element instead.
   */
  const placeOf = ({ target }: KeyboardEvent): EventTarget | null => {
    const last = pressed[0]
    return target === document.body && last instanceof Element && last.isConnected ? last : target
  }

  /** Whether the focused control, such as a button, handles a key itself. */
  const isForControl = (event: KeyboardEvent): boolean => {
    const { target, code } = event
    // If the user has clicked a button, Space still pans the canvas. It activates the button only if the user has
    // reached it by keyboard.
    const clicked = pressed.includes(target!)
    // When the user navigates in a chat by keyboard, or presses Delete there, the key must not affect the selected
    // layers.
    if (isInChat(placeOf(event)) && !event.ctrlKey && !event.metaKey)
      if (!clicked || findCommandForKey(event)?.id === 'edit.delete') return true
    if (target === ed.canvas || !isKeyboardControl(target)) return false
    if (code === 'Space') return !clicked
    // The buttons in a layer's row are different: after a click on one, Enter applies to the layer.
    const inRow = (target as Element).closest('[data-ds=LayerRow]') !== null
    if (code === 'Enter' || code === 'NumpadEnter') return !(clicked && inRow)
    return code === 'Tab' && (target as Element).closest(TAB_NAVIGATION_AREAS) !== null
  }

  /** Handles a key, and returns true if its default action must be prevented. */
  const take = (event: KeyboardEvent): boolean => {
    if (isForControl(event)) return false
    const vector = ed.vector.state.get().active
    if (!isCanvasCovered(ed.ui.get()) && takeOnCanvas(event, vector)) return true
    const command = findCommandForKey(event, vector ? 'VECTOR' : undefined)
    if (!command) return false
    // The text in a chat is read-only, so there is nothing to cut. Do nothing, because the command would cut the
    // selected layers.
    if (command.id === 'edit.cut' && isInChat(placeOf(event))) return true
    if (command.native) {
      command.prepare?.(ed)
      return false
    }
    // While a key is held, run these commands only once. Otherwise, a setting would be switched back and forth, and
    // "Delete" would remove first an item in a panel and then the selected layers.
    if (event.repeat && (command.checked || command.id === 'edit.delete')) return true
    if (isEnabled(ed, command)) {
      command.run(ed)
      if (!event.repeat) shortcutPrefs.markUsed(command.id)
    } else command.whenDisabled?.(ed)
    return true
  }

  /**
   * Runs undo or redo if their shortcut was pressed. This also works in a field or popover, so that the user needn't
   * leave it first. Returns false for other keys.
   */
  const travel = (event: KeyboardEvent): boolean => {
    const command = findCommandForKey(event)
    if (command?.id !== 'edit.undo' && command?.id !== 'edit.redo') return false
    if (isEnabled(ed, command)) command.run(ed)
    return true
  }

  /**
   * Deletes a selected item that isn't a layer, such as a keyframe. This runs before the canvas receives the key,
   * because the canvas has the focus after the user has entered a value in a field.
   */
  const deleteChoice = (event: KeyboardEvent) => {
    if (ed.engine.destroyed || event.isComposing || isEditable(event.target)) return
    if (isCanvasOutOfUse(ed, event.target) || isInChat(placeOf(event)) || !activeNonLayerSelection(ed)) return
    const command = findCommandForKey(event)
    if (command?.id !== 'edit.delete') return
    if (isEnabled(ed, command)) command.run(ed)
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  /**
   * Whether a key press belongs to the text that the user is typing on the canvas, although another element has the
   * focus. This is the case after the user has pressed a label or button in a panel. If the focus is in a popover, only
   * keys that type a character belong to the text.
   */
  const goesOnWriting = (event: KeyboardEvent): boolean => {
    const { target, code, key, ctrlKey, metaKey } = event
    if (!ed.engine.textEdit || isEditable(target) || code === 'Tab') return false
    const isHeld = ctrlKey || metaKey
    const isPressed = pressed.includes(target!)
    if (isInPopover(target)) {
      const isButton = isKeyboardControl(target) && !(target as Element).matches('[role=slider]')
      const presses = code === 'Space' && isButton && !isPressed
      return key.length === 1 && !isHeld && !presses
    }
    // Let the user copy text that is selected in a chat.
    if (isCanvasOutOfUse(ed, target) || (isHeld && isInChat(placeOf(event)))) return false
    return target === document.body || (target !== ed.canvas && isPressed)
  }

  const down = (event: KeyboardEvent) => {
    if (event.code === 'Tab') pressed = []
    if (ed.engine.destroyed || isForPrototype(ed, event.target)) return
    if (event.isComposing || event.defaultPrevented) return
    const { target } = event
    if (goesOnWriting(event)) {
      // Move the focus to the canvas now, so that the text also receives the character of this key press.
      ed.focusCanvas()
      if (ed.sendKeyToEngine('down', event, modifierFlagsOf(event)) || runCommandWhileTyping(ed, event))
        event.preventDefault()
    } else if (isEditable(target) ? isUneditedField(target) : isInPopover(target)) {
      if (travel(event)) event.preventDefault()
    } else if (!isEditable(target) && !isInOverlay(target) && take(event)) event.preventDefault()
  }
  const up = (event: KeyboardEvent) => {
    if (ed.engine.destroyed || event.target === ed.canvas || isForPrototype(ed, event.target)) return
    if (!isEditable(event.target) && !isInOverlay(event.target))
      ed.sendKeyToEngine('up', event, modifierFlagsOf(event))
  }
  const press = (event: PointerEvent) => {
    pressed = event.composedPath()
  }
  window.addEventListener('pointerdown', press, { capture: true })
  // Listen on the document instead of the window, so that listeners on the window are called first, such as the
  // listener that records a new shortcut.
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

/**
 * Runs the command for a key that wasn't used by the text in which the user is typing. Only shortcuts with Command or
 * Control work while typing. Returns whether a command was run.
 */
export function runCommandWhileTyping(ed: EditorController, event: KeyboardEvent): boolean {
  if (preferenceValue(ed.ui.get(), 'textInputShortcutBlocking')) return false
  const command = findCommandForKey(event)
  const held = IS_MAC ? event.metaKey || event.ctrlKey : event.ctrlKey
  // While the user is typing, this shortcut pastes without formatting instead.
  const isTextKey = command?.native || command?.id === 'edit.paste-over'
  if (!command || isTextKey || !held || !isEnabled(ed, command)) return false
  command.run(ed)
  return true
}
