import type { KeyboardEvent } from 'react'
import { runEditorCommand } from '../../commands/index.ts'
import { toBindingCode } from '../../commands/key-labels.ts'
import { isEditable } from '../../input/key-targets.ts'
import type { WindowModel } from './window-model.ts'

/**
 * Handles keys that are pressed in the variables window. Shortcuts use the same physical keys as in the rest of the
 * editor.
 */
export function handleWindowKey(
  event: KeyboardEvent<HTMLElement>,
  model: WindowModel,
  close: () => void,
): void {
  const { key, shiftKey, altKey } = event
  const code = toBindingCode(event.code)
  // Ignore keys pressed in menus and popovers over the window, which handle their own keys.
  if (!event.currentTarget.contains(event.target as Node) || event.nativeEvent.isComposing) return
  if (isEditable(event.target)) return
  const held = event.metaKey || event.ctrlKey
  const run = keyAction()
  if (!run) return
  event.preventDefault()
  event.stopPropagation()
  run()

  function keyAction(): (() => void) | null {
    const { ed, menu, selection, locked, table } = model
    const { selected } = selection
    if (altKey) return null
    if (held && code === 'KeyZ') return () => runEditorCommand(ed, shiftKey ? 'edit.redo' : 'edit.undo')
    if (menu) return null
    if (held) {
      if (code === 'KeyC') return selected.length ? () => model.copy(selected) : null
      if (code === 'KeyV') return () => void model.paste()
      return code === 'KeyA' ? selection.selectAll : null
    }
    if (key === 'Escape') return selected.length ? selection.clear : close
    const isButton = (event.target as Element).matches('button')
    if (key === 'Enter' && shiftKey && selected.length && !locked && !isButton)
      return () => model.duplicate(selected)
    if (key === 'Backspace' || key === 'Delete')
      // This key must never reach the canvas, where it would delete the selected layers.
      return () => {
        if (selected.length && !locked) model.remove(selected)
      }
    if (key === 'ArrowUp' || key === 'ArrowDown') {
      const from = model.focused ? table.order.indexOf(model.focused) : -1
      const step = key === 'ArrowDown' ? 1 : -1
      const next = table.order[from < 0 ? 0 : Math.max(0, Math.min(table.order.length - 1, from + step))]
      return next === undefined ? null : () => model.step(next, shiftKey)
    }
    return null
  }
}
