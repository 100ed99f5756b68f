/*
 * Records a new shortcut for a command. Setting the slot starts an effect that listens to keys and
 * pointer presses on the window, and clearing it removes the listeners again. A complete
 * combination is checked against the current bindings, then either stored through shortcutPrefs or
 * kept as a pending conflict for the panel to resolve. A module-level flag tells code outside
 * React that a recording is running.
 */
import { useEffect, useRef, useState } from 'react'
import { comboOfKeyPress, type KeyCombo } from '../../../../shared/shortcuts/combos.ts'
import { type Conflict, changeShortcut, findShortcutConflicts } from '../../commands/bindings.ts'
import { toBindingCode } from '../../commands/key-labels.ts'
import { shortcutPrefs } from '../../commands/shortcut-prefs.ts'
import { type KeyCapText, modifierCaps } from './key-caps.ts'

/**
 * Identifies the button with which the user records a shortcut. `command` is the command that gets the shortcut, and
 * `key` is the button's id in the panel.
 */
interface RecorderButton {
  command: string
  key: string
}

export interface PendingConflict {
  command: string
  combo: KeyCombo
  conflicts: Conflict[]
  anchor: Element
}

const MODIFIER = /^(Meta|Control|Alt|Shift)(Left|Right)$/

export function bindShortcut(commandId: string, combo: KeyCombo | null, replaceConflicts = false): void {
  shortcutPrefs.update({
    bindings: changeShortcut(shortcutPrefs.get().bindings, commandId, combo, replaceConflicts),
  })
}

let isListening = false
/** Whether a shortcut is being recorded, so that key presses must not count as commands. */
export const isRecordingShortcut = (): boolean => isListening

/** Records the next shortcut that the user presses. Until then, no other part of the editor receives key presses. */
export function useShortcutRecorder() {
  const [slot, setSlot] = useState<RecorderButton | null>(null)
  const [held, setHeld] = useState<KeyCapText[]>([])
  const [conflict, setConflict] = useState<PendingConflict | null>(null)
  const anchors = useRef(new Map<string, Element>())

  useEffect(() => {
    if (!slot) return
    isListening = true
    const stop = () => setSlot(null)
    const swallow = (event: KeyboardEvent) => {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    const showHeld = (event: KeyboardEvent) => {
      // Modifiers alone make no combination, so a fixed code is added. It never shows, because
      // modifierCaps reads just the modifiers.
      const press = comboOfKeyPress({ ...modifiersOf(event), code: 'KeyA' })
      setHeld(press ? modifierCaps(press) : [])
    }
    const down = (event: KeyboardEvent) => {
      swallow(event)
      // Escape, Backspace and Delete have their special meaning only without modifiers. With one,
      // they go on to be handled like other keys.
      const free = !event.metaKey && !event.ctrlKey && !event.altKey && !event.shiftKey
      if (free && event.code === 'Escape') return stop()
      if (free && (event.code === 'Backspace' || event.code === 'Delete')) {
        bindShortcut(slot.command, null)
        return stop()
      }
      const code = toBindingCode(event.code)
      // A modifier key on its own doesn't end the recording; it only updates the caps shown as
      // held.
      const combo = code && !MODIFIER.test(event.code) ? comboOfKeyPress(event, code) : undefined
      if (!combo) return showHeld(event)
      const conflicts = findShortcutConflicts(combo, slot.command, shortcutPrefs.get().bindings)
      const anchor = anchors.current.get(slot.key)
      if (conflicts.length > 0 && anchor) setConflict({ command: slot.command, combo, conflicts, anchor })
      else bindShortcut(slot.command, combo)
      // Ends the recording in both cases. A conflict is separate state and stays until
      // closeConflict.
      stop()
    }
    const up = (event: KeyboardEvent) => {
      swallow(event)
      showHeld(event)
    }
    const press = (event: PointerEvent) => {
      if (!(event.target as Element).closest('[data-recording]')) stop()
    }
    window.addEventListener('keydown', down, true)
    window.addEventListener('keyup', up, true)
    window.addEventListener('pointerdown', press, true)
    // Also runs if the panel closes during a recording, so the flag can't stay set.
    return () => {
      isListening = false
      window.removeEventListener('keydown', down, true)
      window.removeEventListener('keyup', up, true)
      window.removeEventListener('pointerdown', press, true)
      setHeld([])
    }
  }, [slot])

  return {
    recording: slot?.key ?? null,
    held,
    conflict,
    closeConflict: () => setConflict(null),
    record: (command: string, key: string) => setSlot({ command, key }),
    // Each render passes a new callback, so React calls the old one with null and the new one with
    // the element; the map ends up with the current button.
    anchor: (key: string) => (element: Element | null) => {
      if (element) anchors.current.set(key, element)
      else anchors.current.delete(key)
    },
  }
}
export type Recorder = ReturnType<typeof useShortcutRecorder>

const modifiersOf = ({ metaKey, ctrlKey, altKey, shiftKey }: KeyboardEvent) => ({
  metaKey,
  ctrlKey,
  altKey,
  shiftKey,
})
