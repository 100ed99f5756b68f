/**
 * Constants and rules for user interaction, which all controls share. This way, dragging, stepping and selecting work
 * alike everywhere.
 */
import { IS_MAC } from './keys.ts'

/** Minimum distance between a floating element, such as a menu, and the window's edges, in pixels. */
export const EDGE = 8

/** Pixels that the pointer must move sideways on a number field's label before the value changes. */
export const SCRUB_THRESHOLD = 3
/** Pixels of sideways movement that change a number field's value by one step, at normal speed. */
export const SCRUB_PX_PER_STEP = 2
/**
 * While the user drags to change a number, moving the pointer up or down makes the number change faster or slower. The
 * speed changes at these distances from the starting point, as fractions of the screen's height.
 */
export const SCRUB_SPEED_DISTANCES = [0.25, 0.1] as const
/** Speeds at which dragging changes a number, from the top of the screen to its bottom. 1 is the normal speed. */
export const SCRUB_SPEEDS = [4, 2, 1, 0.5, 0.25] as const
/** Milliseconds without a wheel event after which turning the wheel over a field counts as finished. */
export const WHEEL_BATCH_MS = 200

/** Milliseconds for which an option must be highlighted before a select field previews it. */
export const PREVIEW_DELAY = 150

/** Distance at which a dropped gradient stop is attracted by another one. A gradient's length is 1. */
export const STOP_MAGNET_DISTANCE = 0.02
/**
 * When a dropped gradient stop is attracted by another stop, it is placed at this distance from that stop. A gradient's
 * length is 1.
 */
export const MAGNETIZED_STOP_GAP = 0.001
/** Pixels that the pointer must move before a pressed gradient stop is dragged. */
export const STOP_DRAG_THRESHOLD = 3
/** Half the width of a slider's thumb, in pixels. The slider's lowest and highest value are this far from its ends. */
export const SLIDER_INSET = 8

/** The value of a field for several selected items whose values differ. */
export const MIXED: unique symbol = Symbol('mixed')
export type Mixed = typeof MIXED
export const isMixed = (value: unknown): value is Mixed => value === MIXED

export interface ChangeInfo {
  /** True for the final value of a gesture, false for values while it continues. */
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

/**
 * Whether the user holds the key for adding items to the selection or removing them from it. This is Command on a Mac,
 * and Control on other systems.
 */
export const isToggleModifier = (event: Pick<Modifiers, 'ctrlKey' | 'metaKey'>, mac = IS_MAC): boolean =>
  mac ? event.metaKey : event.ctrlKey

export type ExitReason = 'enter' | 'escape' | 'tab' | 'shift-tab' | 'blur'

/**
 * Returns how a key press ends the editing of a text field, or null if it doesn't. Enter also works with modifiers
 * other than Alt.
 */
export function exitReasonForKey(event: KeyPress): ExitReason | null {
  if (event.key === 'Escape') return 'escape'
  if (event.altKey) return null
  if (event.key === 'Enter') return 'enter'
  if (event.key === 'Tab' && !event.ctrlKey && !event.metaKey) return event.shiftKey ? 'shift-tab' : 'tab'
  return null
}

/**
 * Converts an arrow key to a change of a value between 0 and 1: 0.01, or 0.1 with Shift. Right and up increase the
 * value.
 */
export function arrowKeyFractionStep(
  event: Pick<KeyPress, 'key' | 'shiftKey'>,
): { x: number; y: number } | null {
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

/**
 * Sends all events of the pointer to this element until the pointer is released. Does nothing if the pointer no longer
 * exists.
 */
export function capturePointer(element: Capturing, pointerId: number): void {
  try {
    element.setPointerCapture(pointerId)
  } catch {
    // The pointer was released between the event and this call.
  }
}

export function releasePointer(element: Capturing, pointerId: number): void {
  if (element.hasPointerCapture(pointerId)) element.releasePointerCapture(pointerId)
}
