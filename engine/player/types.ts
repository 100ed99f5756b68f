import type { DevicePreset } from '../../src/shared/prototype/devices.ts'
import type { PresentationScale } from '../../src/shared/prototype/screens.ts'
import type { PrototypeDeviceType, PrototypeTextInputType } from '../../src/shared/schema/index.ts'
import type { BoxNumbers, PointerType, Status } from '../engine.ts'

export type { DevicePreset, PresentationScale }

/** An event for the web page: a URL that it has to open, or a notification that the prototype was restarted. */
export type PresentEvent = { type: 'OPEN_URL'; url: string; newTab: boolean } | { type: 'RESTARTED' }

/** The text field that is being typed into. */
export interface PresentField {
  id: string
  type: PrototypeTextInputType
  text: string
  from: number
  to: number
  /** Maximum number of characters, or 0 for no limit. */
  maxLength: number
  /** Position and size in CSS pixels of the canvas. */
  box: BoxNumbers
  caret: [x: number, y: number, height: number]
}

/**
 * The player's state for the web page. Lengths are rounded, so that the state's JSON text stays the same while nothing
 * moves.
 */
export interface PresentState {
  active: boolean
  /** The current screen's id. Null if no screen is left to show. */
  screen: string | null
  /** The id of the screen that the run started with. */
  start: string | null
  /** The current screen's index among those of its page, and their number. */
  step: [index: number, count: number]
  scale: PresentationScale
  scaleOrder: readonly PresentationScale[]
  responsive: boolean
  allWide: boolean
  firstFrameWidth: number
  /** Whether a device is simulated. */
  device: boolean
  deviceType: PrototypeDeviceType
  devicePreset: string | null
  hasDeviceFrame: boolean
  deviceFrame: boolean
  /** Whether the web page has to draw the device's frame around the screen. */
  bareDevice: boolean
  /**
   * Position and size of the device's screen in CSS pixels. `scale` is the number of CSS pixels per pixel of the
   * device.
   */
  deviceScreen: { x: number; y: number; w: number; h: number; scale: number; landscape: boolean } | null
  hints: boolean
  shortcuts: boolean
  websiteBehaviours: boolean
  baseScroll: [x: number, y: number]
  /** CSS pixels per document unit. */
  viewScale: number
  content: [width: number, height: number]
  overlays: string[]
  /** Whether something, such as a fixed layer or an overlay, stays in place while the screen scrolls. */
  holds: boolean
  events: PresentEvent[]
  cursor: string | null
  scrubbing: boolean
  /** Whether the pointer is dragging something within the screen, and not the whole screen. */
  drags: boolean
  hotspot: boolean
  screenColor: string
  field: PresentField | null
}

export interface PresentOptions {
  host: 'mac' | 'windows' | 'linux' | 'other'
  websiteBehaviours: boolean
  /** Null chooses the scale that suits the prototype. */
  scale: PresentationScale | null
  responsive: boolean
  hints: boolean
  shortcuts: boolean
  deviceFrame: boolean
  ignoreDevice: boolean
  /** The scroll position of the web page around the canvas, in units of the design. */
  baseScroll: [x: number, y: number]
  /** Distance from the canvas's upper edge to its visible part, in units of the design. */
  windowTop: number
  /**
   * Height of the simulated device's status and navigation bars, in pixels of the device. `under` says that the screen
   * continues below them.
   */
  bars: { top: number; bottom: number; under: boolean }
  /** Space that the device's frame takes around its screen, in CSS pixels: left, top, right, bottom. */
  around: [left: number, top: number, right: number, bottom: number]
}

/** A video or animated image that the web page has to play. */
export interface PresentMedia {
  id: string
  hash: string
  gif: boolean
  playing: boolean
  loop: boolean
  muted: boolean
  /** Time in seconds to jump to, or null. It stays set until the page sends a report with the current `seekSerial`. */
  seek: number | null
  seekSerial: number
  ended: boolean
}

/** The web page's report on the playback of a video or animated image. */
export interface MediaReport {
  time: number
  duration: number
  ended: boolean
  seekSerial: number
}

export interface PresentCalls {
  /**
   * Starts a prototype, and ends the current one if a prototype is already running. `resume` continues the last run of
   * the page, unless `node` is a different screen than the ones where this run started and stopped.
   */
  presentStart(options: { page?: string; node?: string; resume?: boolean }): Status
  presentStop(): void
  /**
   * Returns the state together with all new events, which are returned only once. With `peek`, they stay for the next
   * call.
   */
  presentState(options?: { peek?: boolean }): PresentState | null
  presentSetOptions(options: Partial<PresentOptions>): void
  /**
   * Handles a key event and returns whether the prototype used it. The page sends "up" with key code 0 when it no
   * longer receives keyboard events: this releases all keys.
   */
  presentKey(phase: 'down' | 'up', keyCode: number, modifiers: number): boolean
  /** Handles a pointer event. As in `presentWheel`, positions are in CSS pixels of the canvas. */
  presentPointer(type: PointerType, x: number, y: number, buttons: number, modifiers: number): void
  presentCursor(): string
  /** Handles a wheel event. Returns whether something scrolled. */
  presentWheel(x: number, y: number, dx: number, dy: number, deltaMode: number, modifiers: number): boolean
  /** Sets the text of the field that is being typed into. Returns the accepted text, which may be shorter. */
  presentText(text: string, from: number, to: number, composing: boolean): string
  /**
   * Returns the state of the run as text, without passwords, so that it can be continued later. Null if no prototype is
   * running.
   */
  presentSave(): string | null
  presentRestore(text: string): Status
  presentMedia(): PresentMedia[]
}
