/*
 * Takes a typed message and sends it two ways: the engine gets text, position and opacity for the
 * local bubble, while the presence service gets only the text. The field exists as long as the UI
 * state's cursorChat holds a position. Each edit restarts the fade, and the chat closes once the
 * opacity reaches zero, the field loses focus or Escape is pressed.
 */
import { useEffect, useRef, useState } from 'react'
import { useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import {
  type CursorChatLines,
  chatText,
  NEW_CHAT,
  sendTypedLine,
  setTypedLine,
} from '../../presence/cursor-chat.ts'
import { chatOpacity } from '../../presence/peer-cursors.ts'
import { presenceOf } from '../../presence/service.ts'

/** Interval in ms at which the opacity of the fading chat bubble is updated. */
const FADE_INTERVAL_MS = 50

export function CursorChat() {
  const at = useUi((ui) => ui.cursorChat)
  return at ? <CursorChatField at={at} /> : null
}

/**
 * An invisible text field for typing the chat message. The engine draws the visible chat bubble next to the pointer.
 */
function CursorChatField({ at }: { at: { x: number; y: number } }) {
  const t = useT()
  const ed = useEditor()
  const presence = presenceOf(ed)
  const field = useRef<HTMLInputElement>(null)
  const pointer = useRef(at)
  const saidAt = useRef(Date.now())
  const [chat, setChat] = useState<CursorChatLines>(NEW_CHAT)
  const text = chatText(chat)
  const close = () => ed.ui.set({ cursorChat: null })

  useEffect(() => {
    let shown = ''
    const draw = () => {
      if (ed.engine.destroyed) return
      // Pointer events are relative to the window, so the canvas corner is subtracted first:
      // clientX 300 with the canvas starting at 240 becomes 60.
      const { left = 0, top = 0 } = ed.canvas?.getBoundingClientRect() ?? {}
      const point = ed.engine.screenToWorld(pointer.current.x - left, pointer.current.y - top)
      const opacity = chatOpacity(Date.now() - saidAt.current)
      if (opacity === 0) return close()
      // The timer also fires while nothing moves or fades, so the engine is called only if
      // something differs from the last drawing.
      const next = JSON.stringify([text, point, opacity])
      if (next !== shown) ed.engine.setLocalChat(text, point, opacity)
      shown = next
    }
    const follow = ({ clientX: x, clientY: y }: PointerEvent) => {
      pointer.current = { x, y }
      draw()
    }
    draw()
    presence?.setChatText(text)
    window.addEventListener('pointermove', follow)
    const timer = setInterval(draw, FADE_INTERVAL_MS)
    return () => {
      window.removeEventListener('pointermove', follow)
      clearInterval(timer)
    }
  }, [text])
  // Kept apart from the effect above, whose cleanup runs on each change of text: the bubble is
  // cleared when the chat goes away, not between keystrokes.
  useEffect(() => {
    field.current?.focus({ preventScroll: true })
    return () => {
      presence?.setChatText(null)
      if (!ed.engine.destroyed) ed.engine.setLocalChat(null)
    }
  }, [ed, presence])
  const change = (next: CursorChatLines) => {
    saidAt.current = Date.now()
    setChat(next)
  }
  return (
    <input
      ref={field}
      className="people-chat"
      aria-label={t('Cursor chat')}
      placeholder={t('Say something')}
      value={chat.typed}
      onChange={(event) => change(setTypedLine(chat, event.target.value))}
      onBlur={close}
      onKeyUp={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        event.stopPropagation()
        // During input method composition, Enter and Escape belong to the composition and must not
        // send or close.
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        event.preventDefault()
        const next = event.key === 'Enter' ? sendTypedLine(chat) : null
        if (next) return change(next)
        close()
        ed.focusCanvas()
      }}
    />
  )
}
