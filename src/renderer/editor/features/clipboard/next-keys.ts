import { handEvent } from '../../../hands.ts'
import { commandForKey } from '../../commands/dispatch.ts'
import type { EditorController } from '../../controller/controller.ts'
import { doAgain, eventOf } from '../../input/early.ts'
import { isEditable, isOffCanvas } from '../../input/targets.ts'

/** Whoever waited that long saw that nothing came yet, and means what is selected. */
const AT_ONCE_MS = 1000
/** A network drive may take minutes, or never answer: then the keyboard is free again. */
const MOST_WAIT_MS = 10_000

const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta']

/** Keys without a command: they move layers, go into them, or set their opacity. */
const LAYER_KEYS = /^(?:Arrow\w+|Enter|Tab|Digit\d|Numpad\d)$/

/** Undo waits for what is on its way by itself. */
const isForLayers = (event: KeyboardEvent): boolean => {
  const { id, native } = commandForKey(event) ?? {}
  if (!id) return LAYER_KEYS.test(event.code)
  return !native && !/^edit\.(undo|redo)$/.test(id) && /^(edit|object|arrange|vector|text)\./.test(id)
}

let listening = new AbortController()

/**
 * What is pasted takes a moment to be read, a longer one on a busy computer. Keys that follow at once are meant for it:
 * a Delete would take the layers that were selected before. They come after it, unless somebody clicks meanwhile.
 */
export function keepNextKeys(ed: EditorController, paste: Promise<unknown>): void {
  const { engine } = ed
  const before = engine.undoAt()
  const until = performance.now() + AT_ONCE_MS
  let kept: KeyboardEvent[] = []
  // those after the next paste are meant for that one
  listening.abort()
  const listens = new AbortController()
  listening = listens
  const isMeant = (event: KeyboardEvent): boolean => {
    if (!event.isTrusted || isEditable(event.target) || isOffCanvas(ed, event.target)) return false
    // a key that was held since before the paste is let go at once
    if (event.type === 'keyup')
      return kept.some(({ type, code }) => type === 'keydown' && code === event.code)
    if (kept.length > 0) return !commandForKey(event)?.native && !MODIFIERS.includes(event.key)
    return event.timeStamp < until && isForLayers(event)
  }
  const keep = (event: KeyboardEvent) => {
    if (!isMeant(event)) return
    kept.push(eventOf(handEvent(event)) as KeyboardEvent)
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const forget = () => {
    kept = []
  }
  window.addEventListener('keydown', keep, { capture: true, signal: listens.signal })
  window.addEventListener('keyup', keep, { capture: true, signal: listens.signal })
  window.addEventListener('pointerdown', forget, { capture: true })
  const late = setTimeout(forget, MOST_WAIT_MS)
  const play = async () => {
    // where nothing came, the layers that were selected before aren't meant either
    if (engine.destroyed || engine.undoAt() === before) forget()
    for (let next = kept.shift(); next && !engine.destroyed; next = kept.shift()) await doAgain(ed, next)
    listens.abort()
    clearTimeout(late)
    window.removeEventListener('pointerdown', forget, { capture: true })
  }
  void paste.then(play, play)
}
