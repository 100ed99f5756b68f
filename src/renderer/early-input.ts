import type { EarlyInput, UserInputEvent } from '../shared/early-input.ts'
import { isCancelledMouseDrag, isKeyForFile, isPasteKey, serialiseInputEvent } from './input-events.ts'

const INPUT_EVENTS = [
  ...(['pointermove', 'pointerdown', 'pointerup', 'pointercancel'] as const),
  ...(['keydown', 'keyup', 'wheel', 'paste'] as const),
]
/**
 * Events with which the browser reports pointer capture. They are blocked during the recording, because they belong to
 * the current pointer and would end an earlier drag that is being replayed.
 */
const CAPTURE_EVENTS = ['gotpointercapture', 'lostpointercapture'] as const

/**
 * Matches the canvas, and what replaces it while the file opens. Comments and other elements over it handle their own
 * input.
 */
const CANVAS_SELECTOR = [
  ...['html', 'body', '#root', '[data-canvas-area]', '[data-canvas-area] > canvas', '[data-canvas-text]'],
  ...['[data-canvas-opening]', '[data-canvas-opening] *'],
].join(', ')
const OVER_CANVAS_SELECTOR = '[data-canvas-area] *'

/**
 * How long to wait for the `paste` event after the user has pressed the keys for pasting, in ms. If the user has left
 * the page, the event comes late or never.
 */
const MAX_PASTE_WAIT_MS = 2000

const isMoveWithoutButton = (event?: UserInputEvent) =>
  event?.type === 'pointermove' && event.init.buttons === 0

/**
 * Removes moves without a pressed button from the middle of a drag. The browser reports such a move when a page appears
 * under a mouse that is already pressed.
 */
function removeButtonlessMovesInDrag(
  { init }: UserInputEvent,
  followingEvents: UserInputEvent[],
): UserInputEvent[] {
  if (!init.buttons) return followingEvents
  const ends = ({ type }: UserInputEvent) => type === 'pointerup' || type === 'pointerdown'
  const end = followingEvents.findIndex((event) => ends(event) && event.init.pointerId === init.pointerId)
  if (followingEvents[end]?.type !== 'pointerup') return followingEvents
  return followingEvents.filter((event, i) => i > end || !isMoveWithoutButton(event))
}

/** Copies pasted data, because the browser clears the event's own data after the event. */
function copyDataTransfer(data: DataTransfer | null): DataTransfer {
  const copy = new DataTransfer()
  for (const type of data?.types ?? []) if (type !== 'Files') copy.setData(type, data!.getData(type))
  for (const file of data?.files ?? []) copy.items.add(file)
  return copy
}

/**
 * Records what the user does on the canvas while the file is still opening. The page looks ready before it is, because
 * a new file is an empty canvas from the start. The editor replays the input when the file is open.
 */
export function recordEarlyInput(waitForAllInput: EarlyInput['whole'] = async () => {}): EarlyInput {
  let kept: UserInputEvent[] = []
  let listening: AbortController | null = null
  let onMore: (() => void) | null = null
  /** Pointers that were pressed on something other than the canvas. */
  const pressedElsewhere = new Set<number>()
  /** Key presses for pasting whose `paste` event hasn't arrived yet. */
  let pasteKeys: UserInputEvent[] = []
  let onPaste: (() => void) | null = null

  const isForFile = (event: Event): boolean => {
    if (!(event.target instanceof Element) || isCancelledMouseDrag(event)) return false
    if (event instanceof KeyboardEvent && !isKeyForFile(event)) return false
    const isOnCanvas = event.target.matches(CANVAS_SELECTOR)
    const isOver = !isOnCanvas && event.target.matches(OVER_CANVAS_SELECTOR)
    if (!(event instanceof PointerEvent)) {
      // earlier key presses are still waiting to be replayed, so record later ones, too, to keep their order, even if
      // the focus is in a comment over the canvas
      const hasKeys = pasteKeys.length > 0 || kept.some(({ type }) => type === 'keydown')
      return isOnCanvas || (isOver && hasKeys && event.type !== 'wheel')
    }
    const { type, pointerId } = event
    if (type === 'pointerdown') {
      if (isOnCanvas) pressedElsewhere.delete(pointerId)
      else pressedElsewhere.add(pointerId)
    }
    if (pressedElsewhere.has(pointerId)) return false
    // a drag that began on the canvas goes on over other elements, and may end there
    const isStroke = type !== 'pointerdown' && (event.buttons > 0 || type !== 'pointermove')
    return isOnCanvas || (isStroke && isOver)
  }

  /**
   * Inserts a `paste` event right after the key press that caused it. The browser reads the clipboard before it sends
   * the event, so on a slow device later key presses can arrive first.
   */
  const keepPaste = (paste: UserInputEvent) => {
    const key = pasteKeys.shift()
    if (!key) return void kept.push(paste)
    paste.at = key.at
    kept.splice(kept.indexOf(key) + 1, 0, paste)
    onPaste?.()
  }

  const start = () => {
    if (listening) return
    listening = new AbortController()
    pressedElsewhere.clear()
    const options = { capture: true, passive: false, signal: listening.signal }
    const listen = (types: readonly string[], run: (event: Event) => void) => {
      for (const type of types)
        addEventListener(type, (event) => event.isTrusted && isForFile(event) && run(event), options)
    }
    listen(INPUT_EVENTS, (event) => {
      const next = serialiseInputEvent(event)
      // of several mouse moves without a pressed button, only the last position matters
      if (isMoveWithoutButton(next) && isMoveWithoutButton(kept.at(-1))) kept.pop()
      if (event instanceof ClipboardEvent) keepPaste({ ...next, data: copyDataTransfer(event.clipboardData) })
      else kept.push(next)
      if (event.type === 'keydown' && isPasteKey(event)) pasteKeys.push(next)
      event.stopImmediatePropagation()
      if (!isPasteKey(event)) event.preventDefault()
    })
    listen(CAPTURE_EVENTS, (event) => event.stopImmediatePropagation())
  }
  const drop = () => {
    listening?.abort()
    listening = null
    kept = []
    pasteKeys = []
  }
  start()
  return {
    whole: waitForAllInput,
    next() {
      const next = kept.shift()
      if (!next) drop()
      if (next) kept = removeButtonlessMovesInDrag(next, kept)
      return next ?? null
    },
    paste: () =>
      new Promise((done) => {
        if (kept[0]?.type === 'paste' || pasteKeys.length === 0) return done()
        const key = pasteKeys[0]
        onPaste = done
        setTimeout(() => {
          if (pasteKeys[0] === key) pasteKeys.shift()
          done()
        }, MAX_PASTE_WAIT_MS)
      }),
    drop,
    add(events) {
      const isOver = !listening
      // recording has ended and no file is open, so there is nothing to replay the events on
      if (isOver && !onMore) return
      start()
      kept = [...kept, ...events].sort((a, b) => a.at - b.at)
      if (isOver) void waitForAllInput().then(() => (onMore ? onMore() : drop()))
    },
    onMore(run) {
      onMore = run
    },
  }
}
