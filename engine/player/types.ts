import type { DevicePreset } from '../../src/shared/prototype/devices.ts'
import type { Scale } from '../../src/shared/prototype/screens.ts'
import type { PrototypeDeviceType, PrototypeTextInputType } from '../../src/shared/schema/index.ts'
import type { BoxNumbers, PointerType, Status } from '../engine.ts'

export type { DevicePreset, Scale }

/** What a running prototype asks of its page, and what happened in it. */
export type PresentEvent = { type: 'OPEN_URL'; url: string; newTab: boolean } | { type: 'RESTARTED' }

/** The text field that is being typed into. */
export interface PresentField {
  id: string
  type: PrototypeTextInputType
  text: string
  from: number
  to: number
  /** 0: any. */
  maxLength: number
  /** CSS pixels of the canvas. */
  box: BoxNumbers
  caret: [x: number, y: number, height: number]
}

/** Lengths are rounded, so that the whole, written as JSON, rests while nothing moves. */
export interface PresentState {
  active: boolean
  /** Null when nothing is left to show. */
  screen: string | null
  /** Where the run began. */
  start: string | null
  /** The screen's place among those of its page, and how many there are. */
  step: [index: number, count: number]
  scale: Scale
  scaleOrder: readonly Scale[]
  responsive: boolean
  allWide: boolean
  firstFrameWidth: number
  /** A device is shown. */
  device: boolean
  deviceType: PrototypeDeviceType
  devicePreset: string | null
  hasDeviceFrame: boolean
  deviceFrame: boolean
  /** The page draws the device around its bare screen. */
  bareDevice: boolean
  /** Where the device's screen lies, in CSS pixels; `scale`: of those in one of the device's own. */
  deviceScreen: { x: number; y: number; w: number; h: number; scale: number; landscape: boolean } | null
  hints: boolean
  shortcuts: boolean
  websiteBehaviours: boolean
  baseScroll: [x: number, y: number]
  /** CSS pixels per unit of the design. */
  viewScale: number
  content: [width: number, height: number]
  overlays: string[]
  /** Something keeps its place in the window while the screen scrolls. */
  holds: boolean
  events: PresentEvent[]
  cursor: string | null
  scrubbing: boolean
  /** The pointer drags something of the screen, and not the whole of it. */
  drags: boolean
  hotspot: boolean
  screenColor: string
  field: PresentField | null
}

export interface PresentOptions {
  host: 'mac' | 'windows' | 'linux' | 'other'
  websiteBehaviours: boolean
  /** Null: what suits the prototype. */
  scale: Scale | null
  responsive: boolean
  hints: boolean
  shortcuts: boolean
  deviceFrame: boolean
  ignoreDevice: boolean
  /** Where the page around the canvas has scrolled the screen to, in units of the design. */
  baseScroll: [x: number, y: number]
  /** Where the visible part of the canvas begins, in units of the design. */
  windowTop: number
  /** Of the simulated device, in its own pixels; `under`: the screen goes on below them. */
  bars: { top: number; bottom: number; under: boolean }
  /** CSS pixels that the device's picture takes around its screen: left, top, right, bottom. */
  around: [left: number, top: number, right: number, bottom: number]
}

/** One video or animated picture on show. */
export interface PresentMedia {
  id: string
  hash: string
  gif: boolean
  playing: boolean
  loop: boolean
  muted: boolean
  /** Seconds to jump to, until a report has this serial. */
  seek: number | null
  seekSerial: number
  ended: boolean
}

/** What the page tells of one; `bitmap` stands for the element that has a new picture, 0 for none. */
export interface MediaReport {
  time: number
  duration: number
  ended: boolean
  seekSerial: number
}

export interface PresentCalls {
  /** Ends a running one first; `resume` goes on where the last one of the same start stopped. */
  presentStart(options: { page?: string; node?: string; resume?: boolean }): Status
  presentStop(): void
  /** Hands the events out, once; `peek` leaves them for whoever opens links. */
  presentState(options?: { peek?: boolean }): PresentState | null
  presentSetOptions(options: Partial<PresentOptions>): void
  /** "up" with 0 releases all keys: the page no longer hears of them. */
  presentKey(phase: 'down' | 'up', keyCode: number, modifiers: number): boolean
  /** CSS pixels of the canvas, here and below. */
  presentPointer(type: PointerType, x: number, y: number, buttons: number, modifiers: number): void
  presentCursor(): string
  /** Whether something scrolled. */
  presentWheel(x: number, y: number, dx: number, dy: number, deltaMode: number, modifiers: number): boolean
  /** What the field being typed into holds now; answers what it took of that. */
  presentText(text: string, from: number, to: number, composing: boolean): string
  /** The run as text to go on from later, without passwords; null without one. */
  presentSave(): string | null
  presentRestore(text: string): Status
  presentMedia(): PresentMedia[]
}
