import { serialiseInputEvent } from '../../../input-events.ts'
import { findCommandForKey } from '../../commands/keyboard.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createDomEvent, replayEvent } from '../../input/early-input.ts'
import { isCanvasOutOfUse, isEditable } from '../../input/key-targets.ts'

/**
 * Keys that are pressed within this time after pasting, in ms, are meant for the pasted layers. Later, users have
 * noticed that nothing was pasted yet, and mean the layers that are still selected.
 */
const HOLD_KEYS_MS = 1000
/**
 * After this time, in ms, held keys are discarded and the keyboard works normally again. Reading from a network drive
 * can take minutes or never end.
 */
const MAX_HOLD_MS = 10_000

const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta']

/**
 * Keys that affect the selected layers without being a command's shortcut: they move layers, enter them or set their
 * opacity.
 */
const LAYER_KEYS = /^(?:Arrow\w+|Enter|Tab|Digit\d|Numpad\d)$/

/**
 * Whether a key would change the selected layers. Undo and redo don't count, because they wait for a running paste by
 * themselves.
 */
const changesLayers = (event: KeyboardEvent): boolean => {
  const { id, native } = findCommandForKey(event) ?? {}
  if (!id) return LAYER_KEYS.test(event.code)
  return !native && !/^edit\.(undo|redo)$/.test(id) && /^(edit|object|arrange|vector|text)\./.test(id)
}

let heldKeyListeners = new AbortController()

/**
 * Holds back keys that the user presses right after pasting, until the pasted layers are there. Otherwise "Delete", for
 * example, would remove the layers that were selected before. A click in the meantime discards the held keys.
 */
export function holdKeysUntilPasted(ed: EditorController, paste: Promise<unknown>): void {
  const { engine } = ed
  const before = engine.undoAt()
  const until = performance.now() + HOLD_KEYS_MS
  let kept: KeyboardEvent[] = []
  // From now on, keys are held for this paste, not for the previous one.
  heldKeyListeners.abort()
  const listens = new AbortController()
  heldKeyListeners = listens
  const isMeant = (event: KeyboardEvent): boolean => {
    if (!event.isTrusted || isEditable(event.target) || isCanvasOutOfUse(ed, event.target)) return false
    // If a key was already down before the paste, its release is handled immediately.
    if (event.type === 'keyup')
      return kept.some(({ type, code }) => type === 'keydown' && code === event.code)
    if (kept.length > 0) return !findCommandForKey(event)?.native && !MODIFIERS.includes(event.key)
    return event.timeStamp < until && changesLayers(event)
  }
  const keep = (event: KeyboardEvent) => {
    if (!isMeant(event)) return
    kept.push(createDomEvent(serialiseInputEvent(event)) as KeyboardEvent)
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const forget = () => {
    kept = []
  }
  window.addEventListener('keydown', keep, { capture: true, signal: listens.signal })
  window.addEventListener('keyup', keep, { capture: true, signal: listens.signal })
  window.addEventListener('pointerdown', forget, { capture: true })
  const late = setTimeout(forget, MAX_HOLD_MS)
  const play = async () => {
    // If nothing was pasted, discard the keys: they weren't meant for the layers that are still selected.
    if (engine.destroyed || engine.undoAt() === before) forget()
    for (let next = kept.shift(); next && !engine.destroyed; next = kept.shift()) await replayEvent(ed, next)
    listens.abort()
    clearTimeout(late)
    window.removeEventListener('pointerdown', forget, { capture: true })
  }
  void paste.then(play, play)
}
