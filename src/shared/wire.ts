/** What main, the views' bridge scripts and the windows' host pages say on their sockets. */
import type { HandEvent } from './hands.ts'
import type { MenuItemData } from './menus.ts'

export type Role = 'editor' | 'home' | 'tabbar' | 'welcome'

/** A call awaits an answer, a note doesn't, an event is what main tells. */
export type CallKind = 'call' | 'note' | 'event'
/** By groups. */
export type CallNames = Record<string, Record<string, CallKind>>

/**
 * How views get a process each and shared memory: every document by itself, or, in browsers before about
 * version 137, together with their whole window.
 */
export type Isolation = 'document' | 'window'

/** Stands in the page document before the bridge script. */
export interface BridgeStart {
  /** Valid for one socket. */
  token: string
  role: Role
  platform: 'darwin' | 'win32' | 'linux'
  version: string
  theme: string
  locale: string
  /** What the page may ask of main, and be told. */
  calls: CallNames
  /** The common page storage and the number of its last change. */
  storage: { items: Record<string, string>; change: number }
  /** The menu keys that the application takes. */
  keys: string[]
  /** Those of them that bring another page to the front. */
  leaving: string[]
  /** The view is shown in its window. */
  shown: boolean
  isolation: Isolation
  /** The way to the store that runs now, for views that may speak to it. */
  store?: StoreWay
  /** The engine's files, for a page that will need them. */
  engineFiles: string[]
}

/** Open a socket with the token to reach this start of the store. */
export interface StoreWay {
  token: string
  generation: number
}

export type ToBridge =
  | { t: 'push'; channel: string; value: unknown }
  | { t: 'answer'; id: number; value: unknown }
  | { t: 'refused'; id: number; reason: string; code?: string }
  | { t: 'ping' }
  /** Main kept the write with this number. */
  | { t: 'stored'; key: string; number: number }
  /** Another view wrote; null removes. */
  | { t: 'item'; key: string; value: string | null }
  /** The store has started again. */
  | ({ t: 'store' } & StoreWay)
  | { t: 'keys'; keys: string[]; leaving: string[] }
  /** Another page is coming to the front: what hands do is for that one, and told to main. */
  | { t: 'leaving' }
  /** It has come, or never will. */
  | { t: 'left' }
  /** All that hands did elsewhere for this page is here. */
  | { t: 'whole' }
  | { t: 'shown'; on: boolean }
  /** A menu is open above the page: its keys belong to the menu. */
  | { t: 'lend'; on: boolean }
  /** Give the focus back to the element that had it last. */
  | { t: 'focus' }
  | Hands

/** What hands did elsewhere, and meant for the page that has the keyboard now. */
export interface Hands {
  t: 'hands'
  events: HandEvent[]
}

export type FromBridge =
  | { t: 'hello'; change: number; isolated: boolean }
  | { t: 'call'; id: number; channel: string; value: unknown }
  | { t: 'note'; channel: string; value: unknown }
  | { t: 'pong' }
  /** Asks for what is still on its way from the page that was in front before. */
  | { t: 'whole' }
  | { t: 'loaded'; focused: boolean }
  | { t: 'focus' }
  | { t: 'blur' }
  | { t: 'store'; key: string; value: string | null; number: number }
  /** The page's line to the store broke, and no new store has come. */
  | { t: 'storeLost' }
  | { t: 'external'; url: string }
  /** The page can't open its preview window by itself. */
  | { t: 'preview'; features: string }
  | { t: 'key'; accelerator: string }
  | { t: 'menukey'; key: string }
  | Hands

export interface FrameState {
  id: string
  /** Another number loads the page anew. */
  load: number
  url: string
  x: number
  y: number
  width: number
  height: number
  /** It goes on to the window's edges, however large that is by now. */
  toRight: boolean
  toBottom: boolean
  zoom: number
  shown: boolean
  layer: number
  background: string
  dark: boolean
  title: string
  /** Its page can't hear hands yet: the window does. */
  deaf: boolean
}

export interface BoxData {
  type: 'info' | 'warning' | 'error'
  message: string
  detail: string
  buttons: string[]
  defaultId: number
  cancelId: number
}

export interface HostStart {
  token: string
  title: string
  dark: boolean
  background: string
  keys: string[]
  frames: FrameState[]
}

export type ToHost =
  | { t: 'frame'; frame: FrameState }
  | { t: 'remove'; id: string }
  /** `anew`: the frame's page is another one since it got the focus, which that page lacks. */
  /** An empty frame whose process the next page from there gets, or none any more. */
  | { t: 'blank'; url: string | null }
  | { t: 'focus'; id: string; anew?: boolean }
  /** Takes the keyboard from a page that doesn't answer. */
  | { t: 'take' }
  /** Asks for the window's state: while a view has the keyboard, only that view hears the focus come and go. */
  | { t: 'state' }
  /** The window's page and all its frames load again. */
  | { t: 'reload' }
  | { t: 'preview'; id: string; url: string; features: string }
  | { t: 'theme'; dark: boolean; background: string }
  | { t: 'keys'; keys: string[] }
  | { t: 'menu'; id: number; items: MenuItemData[]; x: number; y: number }
  | { t: 'menukey'; key: string }
  | { t: 'box'; id: number; box: BoxData }
  | { t: 'unbox'; id: number }
  | { t: 'folder'; id: number; data: FolderData }
  /** A notice of the system's own; "picked" tells whether it was pressed. */
  | { t: 'notice'; id: number; title: string; body: string }

/** The folder chooser's next page, or null when the folder can't be read. */
export interface FolderData {
  title: string
  button: string
  cancel: string
  newFolder: string
  path: string
  parent: string | null
  folders: string[]
  problem: string
}

export type FromHost =
  | { t: 'hello'; state: HostState; system: { dark: boolean; contrast: boolean } }
  | { t: 'state'; state: HostState }
  | { t: 'system'; system: { dark: boolean; contrast: boolean } }
  /** The pick of a menu or null, once. A notice that was pressed picks itself. */
  | { t: 'picked'; id: number; pick: string | null }
  | { t: 'answered'; id: number; button: number }
  /** Shows a folder or chooses it, or a new one in it that gets the name `make`. */
  | { t: 'folder'; id: number; path: string | null; open: boolean; make?: string }
  | { t: 'key'; accelerator: string }
  | Hands

export interface HostState {
  width: number
  height: number
  focused: boolean
  fullScreen: boolean
}
