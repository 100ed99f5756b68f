import { useEffect, useRef } from 'react'
import type { Engine, PresentField } from '../../../engine/index.ts'
import { modifierFlagsOf } from '../editor/input/keys.ts'

interface Props {
  engine: Engine
  field: PresentField
  read: () => void
  /**
   * Moves the keyboard focus to the prototype when the text field disappears. Otherwise the next key press would go to
   * the page.
   */
  leave: () => void
}

/**
 * An invisible text field on top of the text field that the prototype draws. The user types into the invisible one, so
 * that the browser handles input methods, the clipboard and undo.
 */
export function HiddenTextInput({ engine, field, read: refreshState, leave: focusPrototype }: Props) {
  const input = useRef<HTMLTextAreaElement>(null)
  const composing = useRef(false)
  const { id, text, from, to } = field
  useEffect(() => {
    const own = input.current!.ownerDocument
    return () => {
      if (own.activeElement === own.body) focusPrototype()
    }
  }, [focusPrototype])
  useEffect(() => input.current?.focus({ preventScroll: true }), [id])
  useEffect(() => {
    const element = input.current
    if (!element || composing.current) return
    if (element.value !== text) element.value = text
    if (element.selectionStart !== from || element.selectionEnd !== to) element.setSelectionRange(from, to)
  }, [text, from, to])
  const passTextToPrototype = () => {
    const element = input.current
    // ignore the event if a key has just moved the focus to another text field of the prototype: this element still
    // contains the text of the previous one
    if (!element || engine.destroyed || engine.presentState({ peek: true })?.field?.id !== id) return
    const { value, selectionStart, selectionEnd } = element
    const taken = engine.presentText(value, selectionStart, selectionEnd, composing.current)
    if (taken !== value && !composing.current) {
      // the prototype hasn't accepted some of the characters in front of the caret: remove them, and move the caret
      // back
      const at = Math.max(0, selectionEnd - (value.length - taken.length))
      element.value = taken
      element.setSelectionRange(at, at)
    }
    refreshState()
  }
  const [x, y, width, height] = field.box
  return (
    <textarea
      ref={input}
      className="present-entry"
      style={{ left: x, top: y, width, height }}
      spellCheck={false}
      onInput={passTextToPrototype}
      onSelect={passTextToPrototype}
      onCompositionStart={() => {
        composing.current = true
      }}
      onCompositionEnd={() => {
        composing.current = false
        passTextToPrototype()
      }}
      onKeyDown={(event) => {
        const ends = event.key === 'Enter' && field.type !== 'MULTI_LINE' && !event.nativeEvent.isComposing
        if (event.key !== 'Tab' && event.key !== 'Escape' && !ends) return
        const used = engine.presentKey('down', event.keyCode, modifierFlagsOf(event))
        engine.presentKey('up', event.keyCode, modifierFlagsOf(event))
        if (used || event.key !== 'Escape') event.preventDefault()
        refreshState()
      }}
    />
  )
}
