import type { EarlyInput, HandEvent } from '../shared/hands.ts'
import { handEvent, isBrokenOff, isFilesKey, isPasteKey } from './hands.ts'

const TYPES = [
  ...(['pointermove', 'pointerdown', 'pointerup', 'pointercancel'] as const),
  ...(['keydown', 'keyup', 'wheel', 'paste'] as const),
]
/** They tell of what the browser does with a pointer now, and would end a stroke that is done once more just then. */
const OF_BROWSER = ['gotpointercapture', 'lostpointercapture'] as const

/** Matches the canvas, and what replaces it while the file opens. Comments and other elements over it handle their own input. */
const CANVAS = [
  ...['html', 'body', '#root', '[data-canvas-area]', '[data-canvas-area] > canvas', '[data-canvas-text]'],
  ...['[data-canvas-opening]', '[data-canvas-opening] *'],
].join(', ')
const OVER_CANVAS = '[data-canvas-area] *'

/** A page that was left meanwhile is told later, or never. */
const MOST_PASTE_MS = 2000

const isPassing = (event?: HandEvent) => event?.type === 'pointermove' && event.init.buttons === 0

/** Where another page comes under a pressed mouse, the browser tells that one of a move without a button. */
function withoutPauses({ init }: HandEvent, following: HandEvent[]): HandEvent[] {
  if (!init.buttons) return following
  const ends = ({ type }: HandEvent) => type === 'pointerup' || type === 'pointerdown'
  const end = following.findIndex((event) => ends(event) && event.init.pointerId === init.pointerId)
  if (following[end]?.type !== 'pointerup') return following
  return following.filter((event, i) => i > end || !isPassing(event))
}

/** The event's data is empty once it is over. */
function copyOf(data: DataTransfer | null): DataTransfer {
  const copy = new DataTransfer()
  for (const type of data?.types ?? []) if (type !== 'Files') copy.setData(type, data!.getData(type))
  for (const file of data?.files ?? []) copy.items.add(file)
  return copy
}

/**
 * An editor's page looks ready before its file can take anything: a new file is an empty canvas from the start. What hands
 * do on it from now on is kept, for the file to do once it is there.
 */
export function keepEarlyInput(whole: EarlyInput['whole'] = async () => {}): EarlyInput {
  let kept: HandEvent[] = []
  let listening: AbortController | null = null
  let onMore: (() => void) | null = null
  /** Pointers that were pressed on something other than the canvas. */
  const pressedElsewhere = new Set<number>()
  /** Keys whose paste has yet to come. */
  let pasteKeys: HandEvent[] = []
  let onPaste: (() => void) | null = null

  const isForFile = (event: Event): boolean => {
    if (!(event.target instanceof Element) || isBrokenOff(event)) return false
    if (event instanceof KeyboardEvent && !isFilesKey(event)) return false
    const isOnCanvas = event.target.matches(CANVAS)
    const isOver = !isOnCanvas && event.target.matches(OVER_CANVAS)
    if (!(event instanceof PointerEvent)) {
      // keys from another page are repeated first, so the keys that follow have to wait, even in a comment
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

  /** The browser reads the clipboard first: on a busy computer keys come sooner that were pressed after it. */
  const keepPaste = (paste: HandEvent) => {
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
    listen(TYPES, (event) => {
      const next = handEvent(event)
      // of a mouse that only passes, the place where it is counts
      if (isPassing(next) && isPassing(kept.at(-1))) kept.pop()
      if (event instanceof ClipboardEvent) keepPaste({ ...next, data: copyOf(event.clipboardData) })
      else kept.push(next)
      if (event.type === 'keydown' && isPasteKey(event)) pasteKeys.push(next)
      event.stopImmediatePropagation()
      if (!isPasteKey(event)) event.preventDefault()
    })
    listen(OF_BROWSER, (event) => event.stopImmediatePropagation())
  }
  const drop = () => {
    listening?.abort()
    listening = null
    kept = []
    pasteKeys = []
  }
  start()
  return {
    whole,
    next() {
      const next = kept.shift()
      if (!next) drop()
      if (next) kept = withoutPauses(next, kept)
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
        }, MOST_PASTE_MS)
      }),
    drop,
    add(events) {
      const isOver = !listening
      // where no file came the keys are for what is said in its place
      if (isOver && !onMore) return
      start()
      kept = [...kept, ...events].sort((a, b) => a.at - b.at)
      if (isOver) void whole().then(() => (onMore ? onMore() : drop()))
    },
    onMore(run) {
      onMore = run
    },
  }
}
