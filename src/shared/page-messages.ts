/**
 * Messages between the main process and its pages, sent over WebSockets. Each window has a host page, which shows every
 * view (an editor, Home, the tab strip) in an iframe. A bridge script in each view connects it to the main process.
 */
import type { UserInputEvent } from './early-input.ts'
import type { MenuItemData } from './menus.ts'

export type PageRole = 'editor' | 'home' | 'tabbar' | 'welcome'

/**
 * Kinds of messages that pages and the main process exchange: a call expects a response, a note doesn't, and an event
 * is sent by the main process.
 */
export type CallKind = 'call' | 'note' | 'event'
/** Names of calls with their kinds, by group. */
export type CallNames = Record<string, Record<string, CallKind>>

/**
 * How the browser isolates views, which it requires for shared memory. Each document is isolated separately or, in
 * browsers before about version 137, together with its whole window.
 */
export type Isolation = 'document' | 'window'

/** Data that the main process writes into a view's HTML for its bridge script. */
export interface BridgeStart {
  /** Authorises one WebSocket connection to the main process. */
  token: string
  role: PageRole
  platform: 'darwin' | 'win32' | 'linux'
  version: string
  theme: string
  locale: string
  /** The calls that the page may make and the events that it receives. */
  calls: CallNames
  /** Items of the storage that all pages share, and the number of its last change. */
  storage: { items: Record<string, string>; change: number }
  /**
   * Keyboard shortcuts of the application's menus. When the user presses one of them, the page notifies the main
   * process.
   */
  keys: string[]
  /** The shortcuts among `keys` that switch to another page. */
  leaving: string[]
  /** Whether the view is visible in its window. */
  shown: boolean
  isolation: Isolation
  /** Access to the running store process, for views that may use it. */
  store?: StoreAccess
  /** URLs of the engine's files, which an editor page fetches in advance. */
  engineFiles: string[]
}

/** Lets a page connect to the store process. `generation` counts how often the store was started. */
export interface StoreAccess {
  token: string
  generation: number
}

export type MessageToBridge =
  | { t: 'push'; channel: string; value: unknown }
  | { t: 'answer'; id: number; value: unknown }
  | { t: 'refused'; id: number; reason: string; code?: string }
  | { t: 'ping' }
  /** The main process has saved a change that this page made to the shared storage. `number` identifies the change. */
  | { t: 'stored'; key: string; number: number }
  /** Another page has changed an item of the shared storage. Null means it was removed. */
  | { t: 'item'; key: string; value: string | null }
  /** A new store process has started, and the page should connect to it. */
  | ({ t: 'store' } & StoreAccess)
  | { t: 'keys'; keys: string[]; leaving: string[] }
  /**
   * Another page is about to be shown. Any input that this page receives before the message `left` is meant for the
   * other page, so this page sends it to the main process.
   */
  | { t: 'leaving' }
  /** The switch to the other page has ended, even if it failed. This page keeps its input again. */
  | { t: 'left' }
  /** The page has received all input that the user made for it while other pages were active. */
  | { t: 'whole' }
  | { t: 'shown'; on: boolean }
  /** Whether a menu is open above the page. While it is open, the page sends its key presses to the menu. */
  | { t: 'lend'; on: boolean }
  /** Focuses the element that was focused last. */
  | { t: 'focus' }
  | ForwardedInput

/** User input that was received by one page but meant for another, which has the keyboard focus now. */
export interface ForwardedInput {
  t: 'hands'
  events: UserInputEvent[]
}

export type MessageFromBridge =
  | { t: 'hello'; change: number; isolated: boolean }
  | { t: 'call'; id: number; channel: string; value: unknown }
  | { t: 'note'; channel: string; value: unknown }
  | { t: 'pong' }
  /** Requests a `whole` message once the previously active page has sent all input that was meant for this page. */
  | { t: 'whole' }
  | { t: 'loaded'; focused: boolean }
  | { t: 'focus' }
  | { t: 'blur' }
  | { t: 'store'; key: string; value: string | null; number: number }
  /** The page has lost its connection to the store process, and wasn't notified of a new one. */
  | { t: 'storeLost' }
  | { t: 'external'; url: string }
  /** Requests the preview window from the host page, because this page can't open it itself. */
  | { t: 'preview'; features: string }
  | { t: 'key'; accelerator: string }
  | { t: 'menukey'; key: string }
  | ForwardedInput

export interface FrameState {
  id: string
  /** Number of the page's current load. A new number reloads the page. */
  load: number
  url: string
  x: number
  y: number
  width: number
  height: number
  /**
   * Whether the frame extends to the window's right edge. It then follows the window's size without waiting for the
   * main process.
   */
  toRight: boolean
  /** Whether the frame extends to the window's bottom edge. */
  toBottom: boolean
  zoom: number
  shown: boolean
  layer: number
  background: string
  dark: boolean
  title: string
  /** Whether the page can't receive input yet. The host page then receives it instead. */
  deaf: boolean
}

export interface MessageBoxData {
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

export type MessageToHost =
  | { t: 'frame'; frame: FrameState }
  | { t: 'remove'; id: string }
  /** URL of an empty frame to prepare, whose process the next editor page will use. Null removes the frame. */
  | { t: 'blank'; url: string | null }
  // Focuses a frame. With `anew`, the frame is focused again after its page was replaced, because the new page doesn't
  // have the focus yet.
  | { t: 'focus'; id: string; anew?: boolean }
  /** Takes the keyboard focus away from a page that doesn't respond, and gives it to the window itself. */
  | { t: 'take' }
  /** Requests the window's state. While a view is focused, only that view is notified when the focus changes. */
  | { t: 'state' }
  /** Reloads the window's host page and all its frames. */
  | { t: 'reload' }
  | { t: 'preview'; id: string; url: string; features: string }
  | { t: 'theme'; dark: boolean; background: string }
  | { t: 'keys'; keys: string[] }
  | { t: 'menu'; id: number; items: MenuItemData[]; x: number; y: number }
  | { t: 'menukey'; key: string }
  | { t: 'box'; id: number; box: MessageBoxData }
  | { t: 'unbox'; id: number }
  | { t: 'folder'; id: number; data: FolderChooserData }
  /**
   * Shows a notification of the operating system. The response is `picked`, with null if it was closed without a click.
   */
  | { t: 'notice'; id: number; title: string; body: string }

/** The current folder in the folder chooser, its subfolders and the dialog's texts. */
export interface FolderChooserData {
  title: string
  button: string
  cancel: string
  newFolder: string
  path: string
  parent: string | null
  folders: string[]
  problem: string
}

export type MessageFromHost =
  | { t: 'hello'; state: HostState; system: { dark: boolean; contrast: boolean } }
  | { t: 'state'; state: HostState }
  | { t: 'system'; system: { dark: boolean; contrast: boolean } }
  /** Id of the chosen menu entry, or null if the menu was closed. For a clicked notification it is "notice". */
  | { t: 'picked'; id: number; pick: string | null }
  | { t: 'answered'; id: number; button: number }
  /**
   * The user's choice in the folder chooser: to open the folder at `path`, or to choose it. `make` is the name of a new
   * folder to create there and use instead.
   */
  | { t: 'folder'; id: number; path: string | null; open: boolean; make?: string }
  | { t: 'key'; accelerator: string }
  | ForwardedInput

export interface HostState {
  width: number
  height: number
  focused: boolean
  fullScreen: boolean
}
