/**
 * The values and small rules that every control and every screen share, so that a drag, a step or a
 * selection feels the same everywhere.
 */
import { IS_MAC } from './keys.ts'

/** The margin in px that a floating box keeps from the window's edges. */
export const EDGE = 8

/** How far in px a pressed number label must travel sideways before the press is a scrub. */
export const SCRUB_THRESHOLD = 3
/** Sideways travel in px for one step at speed 1. */
export const SCRUB_PX_PER_STEP = 2
/**
 * Distances above and below the press, as shares of the screen's height, where the scrub changes speed;
 * widest first.
 */
export const SPEED_BANDS = [0.25, 0.1] as const
/** Speeds from far above the press to far below it: up is coarse, down is fine. */
export const SCRUB_SPEEDS = [4, 2, 1, 0.5, 0.25] as const
/** A wheel run over a field ends after this many ms without an event. */
export const WHEEL_BATCH_MS = 200

/** How long in ms an option rests highlighted before a select field previews it. */
export const PREVIEW_DELAY = 150

/** A gradient stop dropped this near another lands beside it. */
export const STOP_MAGNET = 0.02
/** How far beside the other stop it then lands. */
export const MAGNET_INSIDE = 0.001
/** How far in px a pressed stop travels before it moves. */
export const STOP_DRAG_THRESHOLD = 3
/** Half a slider's thumb in px: the value at the pointer ignores this much room at both ends. */
export const SLIDER_INSET = 8

/** The value of a field whose selected items differ. */
export const MIXED: unique symbol = Symbol('mixed')
export type Mixed = typeof MIXED
export const isMixed = (value: unknown): value is Mixed => value === MIXED

export interface ChangeInfo {
  /** False for a live value in the middle of a gesture, true for the value that ends it. */
  final: boolean
  source: 'type' | 'scrub' | 'step' | 'drag' | 'pick'
}

export interface Modifiers {
  shiftKey: boolean
  ctrlKey: boolean
  metaKey: boolean
  altKey: boolean
}
export interface KeyPress extends Modifiers {
  key: string
}

/** The modifier that adds to and takes from a selection: Command on a Mac, Control elsewhere. */
export const isToggleModifier = (event: Pick<Modifiers, 'ctrlKey' | 'metaKey'>, mac = IS_MAC): boolean =>
  mac ? event.metaKey : event.ctrlKey

export type ExitReason = 'enter' | 'escape' | 'tab' | 'shift-tab' | 'blur'

/** How a key leaves a text field, or null when it stays. Enter leaves with any modifier but Alt. */
export function exitKey(event: KeyPress): ExitReason | null {
  if (event.key === 'Escape') return 'escape'
  if (event.altKey) return null
  if (event.key === 'Enter') return 'enter'
  if (event.key === 'Tab' && !event.ctrlKey && !event.metaKey) return event.shiftKey ? 'shift-tab' : 'tab'
  return null
}

/** An arrow key as a step on a 0 to 1 scale, up and right positive: 0.01, with Shift 0.1. */
export function keyStep(event: Pick<KeyPress, 'key' | 'shiftKey'>): { x: number; y: number } | null {
  const step = event.shiftKey ? 0.1 : 0.01
  switch (event.key) {
    case 'ArrowRight':
      return { x: step, y: 0 }
    case 'ArrowLeft':
      return { x: -step, y: 0 }
    case 'ArrowUp':
      return { x: 0, y: step }
    case 'ArrowDown':
      return { x: 0, y: -step }
    default:
      return null
  }
}

interface Capturing {
  setPointerCapture(pointerId: number): void
  releasePointerCapture(pointerId: number): void
  hasPointerCapture(pointerId: number): boolean
}

/** Sends the pointer's events to the element until it is released; a pointer that is gone is ignored. */
export function capture(element: Capturing, pointerId: number): void {
  try {
    element.setPointerCapture(pointerId)
  } catch {
    // the pointer ended between the event and this call
  }
}

export function release(element: Capturing, pointerId: number): void {
  if (element.hasPointerCapture(pointerId)) element.releasePointerCapture(pointerId)
}
