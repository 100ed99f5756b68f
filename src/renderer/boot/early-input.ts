/**
 * An editor's page looks ready before its file can take anything: a new file is an empty canvas from the start. What hands
 * do on it meanwhile is kept, and played in its order once the file is there.
 */
import { latinKey } from '../../shared/shortcuts/latin-key.ts'

/** What a hand did. */
export interface HandEvent {
  type: string
  /** In ms since 1970, so that events of several pages have one order. */
  at: number
  init: Record<string, unknown>
  /** What the mouse passed since the event before. */
  between?: HandEvent[]
  /** What was pasted. Without it whoever takes the event asks the system. */
  data?: DataTransfer
}

const TYPES = [
  ...(['pointermove', 'pointerdown', 'pointerup', 'pointercancel'] as const),
  ...(['keydown', 'keyup', 'wheel', 'paste'] as const),
]
/** They tell of what the browser does with a pointer now, and would end a stroke that is played just then. */
const OF_BROWSER = ['gotpointercapture', 'lostpointercapture'] as const

const FIELDS = [
  ...['bubbles', 'cancelable', 'composed', 'detail', 'ctrlKey', 'shiftKey', 'altKey', 'metaKey'],
  ...[
    'clientX',
    'clientY',
    'screenX',
    'screenY',
    'button',
    'buttons',
    'pointerId',
    'pointerType',
    'isPrimary',
  ],
  ...['pressure', 'tiltX', 'tiltY', 'width', 'height', 'deltaX', 'deltaY', 'deltaMode'],
  ...['key', 'code', 'location', 'repeat', 'keyCode'],
]

/** With Control or Command the rest is the application's or the browser's: who waits in vain loads anew, or goes elsewhere. */
const KEPT_WITH_CONTROL = /^[acdgvxyz]$/

/** Where an editor has no file yet, nothing there has a use for hands but its canvas. */
const CANVAS_PLACE = 'html, body, #root, [data-canvas-area], [data-canvas-area] *, [data-canvas-text]'

const isForFile = (event: Event): boolean => {
  if (!(event.target instanceof Element) || !event.target.matches(CANVAS_PLACE)) return false
  if (!(event instanceof KeyboardEvent)) return true
  if (event.isComposing || /^F\d+$/.test(event.key)) return false
  return !(event.ctrlKey || event.metaKey) || KEPT_WITH_CONTROL.test(latinKey(event))
}

export function handEvent(event: Event): HandEvent {
  const fields = event as unknown as Record<string, unknown>
  const { type, timeStamp } = event
  const init = Object.fromEntries(FIELDS.filter((name) => name in event).map((name) => [name, fields[name]]))
  const kept: HandEvent = { type, at: performance.timeOrigin + timeStamp, init }
  if (type === 'pointermove') kept.between = (event as PointerEvent).getCoalescedEvents().map(handEvent)
  return kept
}

/** The event's data is empty once it is over. */
function copyOf(data: DataTransfer | null): DataTransfer {
  const copy = new DataTransfer()
  for (const type of data?.types ?? []) if (type !== 'Files') copy.setData(type, data!.getData(type))
  for (const file of data?.files ?? []) copy.items.add(file)
  return copy
}

let kept: HandEvent[] = []
let listening: AbortController | null = null
/** What is played isn't done by a hand once more. */
let isPlaying = false

/** From now on keeps what is done where the canvas comes. */
export function keepEarlyInput(): void {
  listening = new AbortController()
  const options = { capture: true, passive: false, signal: listening.signal }
  const listen = (types: readonly string[], run: (event: Event) => void) => {
    for (const type of types)
      addEventListener(type, (event) => !isPlaying && isForFile(event) && run(event), options)
  }
  listen(TYPES, (event) => {
    const next = handEvent(event)
    if (event instanceof ClipboardEvent) next.data = copyOf(event.clipboardData)
    // of a mouse that only passes, the place where it is counts
    if (isPassing(next) && isPassing(kept.at(-1))) kept.pop()
    kept.push(next)
    event.stopImmediatePropagation()
    // without its default no paste would follow the key
    if (!(event instanceof KeyboardEvent && latinKey(event) === 'v')) event.preventDefault()
  })
  listen(OF_BROWSER, (event) => event.stopImmediatePropagation())
}

const isPassing = (event?: HandEvent) => event?.type === 'pointermove' && event.init.buttons === 0

/** The next that was done. Once nothing is left, hands reach the page themselves. */
export function nextEarlyInput(): HandEvent | null {
  const next = kept.shift()
  if (!next) dropEarlyInput()
  return next ?? null
}

/** For what `run` does in a hand's place. */
export function asHand(run: () => void): void {
  isPlaying = true
  run()
  isPlaying = false
}

/** No file comes: what was done for it goes nowhere. */
export function dropEarlyInput(): void {
  listening?.abort()
  listening = null
  kept = []
}
