/*
 * Watches keyboard and pointer events on the window, turns them into shortcut ids and passes these
 * to shortcutPrefs.markUsed. The functions at the top choose an id from a snapshot of the input,
 * while attachUsageTracking keeps what must last between events: the previous digit, whether Space
 * is down, the current cursor and the running press. A press starts on pointerdown, is updated by
 * moves and document changes, and is judged just after pointerup. The returned function ends the
 * tracking and has to be called to remove the listeners.
 */
import { IS_MAC } from '../../../../shared/design/keys.ts'
import { toBindingCode } from '../../commands/key-labels.ts'
import { type DigitPress, OPACITY_KEY_WINDOW_MS } from '../../commands/opacity-keys.ts'
import { shortcutPrefs } from '../../commands/shortcut-prefs.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isEditable, isInOverlay } from '../../input/key-targets.ts'
import { isRecordingShortcut } from './recorder.ts'

/** How far the pointer must move during a press, in px, so that it counts as a drag. */
const DRAG_PX = 3

interface Modifiers {
  metaKey: boolean
  ctrlKey: boolean
  altKey: boolean
  shiftKey: boolean
}
const hasMainModifier = (event: Modifiers) => (IS_MAC ? event.metaKey : event.ctrlKey)

/**
 * Returns the id of the shortcut that a key press triggers on the canvas. This is only for keys that aren't assigned to
 * a command.
 */
export function shortcutIdOfCanvasKey(
  event: Modifiers & { code: string },
  { selection: selectedCount, vector: isEditingVector }: { selection: number; vector: boolean },
): string | undefined {
  if (event.metaKey || event.ctrlKey || event.altKey) return undefined
  // This comes before the check for an empty selection, so B counts in vector editing even if
  // nothing is selected.
  if (isEditingVector && !event.shiftKey && toBindingCode(event.code) === 'KeyB') return 'paint'
  if (selectedCount === 0) return undefined
  if (event.code === 'Escape' && !event.shiftKey) return 'select-none'
  if (event.code === 'Tab') return event.shiftKey ? 'select-previous-sibling' : 'select-next-sibling'
  return event.code === 'Backslash' && !event.shiftKey ? 'select-parent' : undefined
}

/**
 * A lone digit has an id only if it is 0, 1 or 5. Within the time window after another digit, only
 * 0 after 0 counts: 5 and then a quick 0 gives "opacity-50" for the first press and undefined for
 * the second.
 */
export function shortcutIdOfOpacityDigit(
  digit: number,
  previousPress: DigitPress | null,
  nowMs: number,
): string | undefined {
  if (previousPress && nowMs - previousPress.time <= OPACITY_KEY_WINDOW_MS)
    return digit === 0 && previousPress.digit === 0 ? 'opacity-0' : undefined
  return { 0: 'opacity-100', 1: 'opacity-10', 5: 'opacity-50' }[digit]
}

/**
 * The state of one press of the main button. The cursor, space and mod fields are fixed when the
 * press starts, while changed, drag and held can still change until it is judged.
 */
interface PointerPress {
  x: number
  y: number
  cursor: string
  space: boolean
  mod: boolean
  changed: boolean
  drag: boolean
  held: Set<'alt' | 'shift' | 'mod'>
}

/**
 * The order of the checks decides between gestures that overlap: panning wins over resizing, and
 * resizing over the rest. One resize can return several ids, for example "resize-center" and
 * "resize-proportional" if both Alt and Shift were held.
 */
function shortcutIdsOfPointerPress(press: PointerPress, isEditingVector: boolean): string[] {
  const { held } = press
  if (!press.drag) return press.mod && !isEditingVector ? ['deep-select'] : []
  if (press.space) return ['pan']
  if (press.cursor === 'RESIZE') {
    const by = { alt: 'resize-center', shift: 'resize-proportional', mod: 'resize-crop' } as const
    return [...held].map((key) => by[key])
  }
  if (isEditingVector && held.has('mod')) return ['bend']
  // Whether the document changed separates a selection rectangle from a drag that edits something.
  if (press.mod && !press.changed) return ['deep-select-rect']
  return held.has('alt') && press.changed ? ['duplicate-drag'] : []
}

/**
 * Records which gestures and keys the user has used on the canvas, so that the shortcuts panel can highlight them.
 * Commands record their own use.
 */
export function attachUsageTracking(ed: EditorController): () => void {
  const { engine } = ed
  const mark = (id: string | undefined) => id && shortcutPrefs.markUsed(id)
  let digits: DigitPress | null = null
  let space = false
  let cursor = 'DEFAULT'
  let press: PointerPress | null = null

  const down = (event: KeyboardEvent) => {
    if (
      isRecordingShortcut() ||
      event.isComposing ||
      engine.destroyed ||
      isEditable(event.target) ||
      isInOverlay(event.target)
    )
      return
    // Set only after the checks above, so a space typed into a text field doesn't turn the next
    // press into panning.
    if (event.code === 'Space') space = true
    const vector = ed.vector.state.get().active
    const selection = ed.selection.length
    mark(shortcutIdOfCanvasKey(event, { selection, vector }))
    const free = !event.metaKey && !event.ctrlKey && !event.altKey && !event.shiftKey
    if (/^(Numpad)?Enter$/.test(event.code) && selection > 0) {
      if (event.shiftKey) mark('select-parent')
      else if (free && !vector) {
        const before = ed.store.selection.refs
        // This listener runs in the capture phase, before the canvas has handled Enter. The
        // timeout lets that happen first, and then the result shows what Enter did: vector editing
        // began, or the selection became another object.
        setTimeout(() => {
          if (ed.vector.state.get().active) mark('edit-shape')
          else if (ed.store.selection.refs !== before) mark('select-children')
        })
      }
    }
    if (event.key === 'Alt' && selection > 0 && !press?.drag && ed.canvas?.matches(':hover')) mark('measure')
    const digit = /^Digit(\d)$/.exec(toBindingCode(event.code) ?? '')?.[1]
    if (!digit || !free || selection === 0 || vector) return
    const now = event.timeStamp || performance.now()
    // Must run before digits is replaced, because it needs the previous press.
    mark(shortcutIdOfOpacityDigit(Number(digit), digits, now))
    digits = { digit: Number(digit), time: now }
  }
  const up = (event: KeyboardEvent) => {
    if (event.code === 'Space') space = false
  }
  const pointerDown = (event: PointerEvent) => {
    if (event.button !== 0 || event.target !== ed.canvas) return
    const pan = space || ed.store.tool === 'HAND'
    const { clientX: x, clientY: y } = event
    press = {
      x,
      y,
      cursor,
      space: pan,
      mod: hasMainModifier(event),
      changed: false,
      drag: false,
      held: new Set(),
    }
  }
  const pointerMove = (event: PointerEvent) => {
    if (!press) return
    // Once a press is a drag it stays one, even if the pointer returns to its start. A move of 3
    // px isn't enough, but one by 3 and 1 px is (about 3.16).
    press.drag ||= Math.hypot(event.clientX - press.x, event.clientY - press.y) > DRAG_PX
    if (!press.drag) return
    // Keys are added but not removed, so a modifier that is released before the drag ends still
    // counts.
    if (event.altKey) press.held.add('alt')
    if (event.shiftKey) press.held.add('shift')
    if (hasMainModifier(event)) press.held.add('mod')
  }
  const pointerUp = () => {
    const ended = press
    if (!ended) return
    // wait for the changes that the canvas makes when the press ends
    setTimeout(() => {
      // A new press may have started before this timeout runs, and it must not be cleared.
      if (press === ended) press = null
      shortcutIdsOfPointerPress(ended, ed.vector.state.get().active).forEach(mark)
    })
  }
  const offs = [
    engine.onCursor((kind) => {
      cursor = kind
    }),
    engine.on('DOCUMENT_CHANGED', () => {
      if (press) press.changed = true
    }),
  ]
  const listeners = {
    keydown: down,
    keyup: up,
    pointerdown: pointerDown,
    pointermove: pointerMove,
    pointerup: pointerUp,
  }
  const each = Object.entries(listeners) as [string, EventListener][]
  // Listening in the capture phase also catches events whose propagation is stopped further down.
  // Removal must pass the same functions and the same flag.
  for (const [type, listener] of each) window.addEventListener(type, listener, true)
  return () => {
    for (const [type, listener] of each) window.removeEventListener(type, listener, true)
    for (const off of offs) off()
  }
}
