/**
 * What the application asks of the system it runs on: windows, views, channels, menus, dialogs.
 * All other code of the main process imports this file alone; `browser` builds serve it with an
 * installed browser, `memory.ts` with scripted answers for tests.
 */
import type { PageItems } from '../../shared/account/unsent.ts'
import type { CallNames } from '../../shared/wire.ts'

export type Off = () => void
export type Role = 'editor' | 'home' | 'tabbar' | 'welcome'
export interface Rect {
  x: number
  y: number
  width: number
  height: number
}
export interface Source<E> {
  on<K extends keyof E>(name: K, listener: (event: E[K]) => void): Off
}

export interface Platform {
  readonly app: App
  readonly channels: Channels
  readonly dialogs: Dialogs
  readonly menus: Menus
  readonly system: System
  readonly debug: Debug
  readonly keys: KeyStore
  readonly clipboard: SystemClipboard
  /** The storage that all pages share. */
  readonly pageItems: PageItems
  openWindow(options: WindowOptions): AppWindow
  /** The view loads in the next turn, so enter it in the registry at once. It is hidden until placed. */
  makeView(options: ViewOptions): View
  views(): readonly View[]
  startStore(options: { script: string; env: Record<string, string> }): StoreProcess
  /** Pages that others wrote, for frames in views. */
  readonly frames: Frames
  readonly models: Models
  /** The disk path of a file that a view's bridge numbered, "" when it has none. */
  pathOfFile(view: View, number: number): Promise<string>
  whenShown(window: AppWindow): Promise<void>
  readonly unseen: Unseen
  readonly otherWindows: OtherWindows
  /** Those of this computer on which the application itself answers. */
  readonly ports: readonly number[]
  /** A notice of the system's own, beside all windows. */
  notify(notice: Notice, pressed: () => void): void
}

export interface Notice {
  title: string
  body: string
}

export interface AppEvents {
  /** The arguments of a second start, which has left. */
  secondStart: string[]
  active: boolean
  /** The browser ended by itself: every window and view is gone. */
  browserGone: void
}
export interface App extends Source<AppEvents> {
  readonly paths: { userData: string; downloads: string; temp: string; resources: string }
  readonly packaged: boolean
  readonly version: string
  /** The system's language, such as "tr-TR". */
  readonly language: string
  toFront(): void
  /** Until it is known whether the application ends, later starts wait; if it does, they start by themselves. */
  leaving(ends: Promise<boolean>): void
  relaunchOnExit(on: boolean): void
  exit(code: number): Promise<never>
}

export interface WindowOptions {
  /** Without a place the system chooses one. */
  bounds: { x?: number; y?: number; width: number; height: number }
  minimum?: { width: number; height: number }
  background: string
  dark?: boolean
  title?: string
}
export interface WindowState {
  maximised: boolean
  minimised: boolean
  fullScreen: boolean
  focused: boolean
}
export interface WindowEvents {
  resize: Rect
  state: WindowState
  closeRequest: void
  closed: void
}
export interface AppWindow extends Source<WindowEvents> {
  readonly id: string
  readonly state: WindowState
  readonly closed: boolean
  /** The page area of the window in its own units, from 0,0. */
  readonly content: { width: number; height: number }
  bounds(): Promise<Rect>
  setBounds(to: Rect): Promise<void>
  setState(to: 'normal' | 'maximised' | 'minimised' | 'fullScreen'): Promise<void>
  focus(): void
  /** What hands do from now on is for the page that comes to the front with this. */
  awaitPage(coming: Promise<unknown>): void
  setTheme(dark: boolean, background: string): void
  /** Closes without a question; its views go too. */
  destroy(): Promise<void>
}

/** What a page knows before it runs. */
export interface StartFacts {
  version: string
  /** preference:resolved:contrast:underline */
  theme: string
  locale: 'en' | 'tr'
  /** The calls that the page's role may make. */
  calls: CallNames
}
export interface ViewOptions {
  window: AppWindow
  role: Role
  query: string
  background: string
  facts: () => StartFacts
}
export interface ViewEvents {
  /** The page told that it has painted and listens. */
  ready: void
  loaded: void
  navigated: void
  gone: { clean: boolean }
  hung: void
  back: void
  focus: void
  openExternal: string
  console: { level: string; text: string }
  destroyed: void
}
export interface View extends Source<ViewEvents> {
  readonly id: string
  readonly role: Role
  readonly window: AppWindow
  readonly query: string
  readonly state: 'loading' | 'live' | 'hung' | 'gone'
  /** All that the page started with has arrived. */
  readonly loaded: boolean
  readonly destroyed: boolean
  /** One call, one layout. */
  place(at: { rect: Rect; zoom: number; shown: boolean; layer: number }): void
  setBackground(colour: string, dark: boolean): void
  load(query: string): void
  reload(): void
  focus(): void
  push(channel: string, value: unknown): void
  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll' | 'delete'): void
  /** Ends the page's process; `gone` follows. */
  kill(): void
  destroy(): void
  toggleDevTools(): void
  memoryMb(): Promise<number | null>
}

/** The sender is always a view's own bridge script: pages and sub-frames can't pose as one. */
export interface Channels {
  handle<A, R>(name: string, roles: readonly Role[], run: (sender: View, arg: A) => R | Promise<R>): void
  listen<A>(name: string, roles: readonly Role[], run: (sender: View, arg: A) => void): void
}

/** A page that isn't ours. It has an origin that nobody else has, and reaches what its policy names. */
export interface FramePage {
  html: string
  policy: string
}
export interface Frames {
  /** `find` answers for as long as the page may be shown. */
  serve(find: (id: string) => FramePage | null): void
  address(id: string): string
}

/** Files of models that run on this computer, for pages and their workers. */
export interface Models {
  /** `find` answers where a file lies, null when there is none. */
  serve(find: (id: string, path: string) => Promise<string | null>): void
}

export interface Port {
  post(value: unknown): void
  listen(run: (value: unknown) => void): Off
  close(): void
}
export interface StoreEvents {
  exit: number | null
  message: unknown
}
export interface StoreProcess extends Source<StoreEvents> {
  readonly pid: number
  /** Main's own line to the store. */
  readonly port: Port
  /** Start-up and locale messages. */
  post(message: unknown): void
  /** The view opens a socket, which main hands over to the store. */
  connect(view: View, generation: number): void
  kill(): void
}

export interface MenuItem {
  id?: string
  label?: string
  type?: 'normal' | 'checkbox' | 'radio' | 'separator' | 'submenu'
  checked?: boolean
  enabled?: boolean
  visible?: boolean
  accelerator?: string
  /** How the accelerator reads on the user's keyboard, where that differs from what it is called. */
  keys?: string
  /** False: the accelerator is only shown. */
  registered?: boolean
  /** It brings another page to the front. */
  leaves?: boolean
  submenu?: MenuItem[]
}
export interface MenuEvents {
  command: { id: string; accelerator: boolean; focused: View | null }
}
export interface Menus extends Source<MenuEvents> {
  setBar(items: MenuItem[]): void
  patch(id: string, to: { enabled?: boolean; checked?: boolean }): void
  /** The menu bar's items as they stand. */
  bar(): readonly MenuItem[]
  popup(window: AppWindow, items: MenuItem[], x: number, y: number): Promise<string | null>
}

export interface Filter {
  name: string
  extensions: string[]
}
export interface BoxOptions {
  type: 'info' | 'warning' | 'error'
  message: string
  detail?: string
  buttons: string[]
  defaultId: number
  cancelId: number
  signal?: AbortSignal
}
export interface SaveOptions {
  title: string
  name: string
  folder?: string
  filters?: Filter[]
}
export interface FolderOptions {
  title: string
  button: string
  /** Where it begins, if that is still there. */
  first?: string
}
export interface Saved<T> {
  path: string
  /** What `write` answered. */
  value: T
}
export interface Dialogs {
  /** Answers the chosen button's place, `cancelId` when the signal withdrew the box. */
  box(window: AppWindow | null, options: BoxOptions): Promise<number>
  /** An empty list: cancelled. */
  open(
    window: AppWindow,
    options: { title: string; button?: string; filters: Filter[]; many?: boolean },
  ): Promise<string[]>
  /**
   * Asks where to save while `write` makes the file somewhere else; the place that the user chose gets it
   * whole, so a failure leaves the file that was there. Null: cancelled.
   */
  save<T>(
    window: AppWindow,
    options: SaveOptions,
    write: (path: string) => Promise<T>,
  ): Promise<Saved<T> | null>
  folder(window: AppWindow, options: FolderOptions): Promise<string | null>
}

export interface SystemEvents {
  suspend: void
  lock: void
  resume: void
  theme: { dark: boolean; contrast: boolean }
}
export interface System extends Source<SystemEvents> {
  readonly theme: { dark: boolean; contrast: boolean }
  /** All memory that the computer has. */
  readonly memoryMb: number
  openExternal(url: string): void
  openPath(path: string): void
  /** Links of ours and `.fig` files open with this application from now on. */
  becomeHandler(): Promise<void>
}

/** Encrypts with a key that only this user's login can use. Every call may wait for the user to allow it. */
export interface KeyStore {
  available(): Promise<boolean>
  encrypt(text: string): Promise<Uint8Array>
  /** Rejected for bytes that another key, or nobody, encrypted. */
  decrypt(bytes: Uint8Array): Promise<string>
}

/** What programs left on the clipboard, in forms that no page is shown. */
export interface SystemClipboard {
  /** Never rejected: what can't be read isn't there. */
  flavours(): Promise<{
    types: readonly string[]
    /** Null for a flavour that is empty, or longer than `most` bytes. */
    read(type: string, most: number): Promise<Uint8Array | null>
  }>
}

export interface Debug {
  /** Memory is known on Linux only. */
  processes(): Promise<
    { type: string; pid: number; cpuSeconds?: number; workingSetKB?: number; peakWorkingSetKB?: number }[]
  >
  graphics(): Promise<unknown>
  startTrace(): Promise<void>
  stopTrace(file: string): Promise<void>
  startNetworkLog(): Promise<void>
  stopNetworkLog(file: string): Promise<void>
  versions(): Promise<Record<string, string>>
}

export interface UnseenOptions {
  width: number
  height: number
  colorScheme: 'light' | 'dark'
  /** With its name and password: all that the page loads goes through there, also what leads to this computer. */
  proxy: URL
  /** Before each request of the page. */
  asked(): void
  /** So many bytes more are in the page's memory: unpacked, they may be a thousand times what came. */
  received(bytes: number): void
}
export interface UnseenPage {
  /** Resolves with the address after all redirects once the page has loaded, or once the time is up. */
  load(url: string, mostMs: number): Promise<{ url: string; error?: string }>
  stopLoading(): void
  /** The function runs in the page's document, where the page's own scripts can't touch it. It knows nothing from outside. */
  run<Args extends unknown[], Result>(
    script: (...args: Args) => Result | Promise<Result>,
    ...args: Args
  ): Promise<Result>
  /** As PNG; also of what lies beyond the window. Where a page paints nothing it is white, or `clear`. */
  picture(area: Rect, clear?: boolean): Promise<Uint8Array>
  close(): Promise<void>
}
/** Pages that nobody sees, apart from the person's own browser and its windows. */
export interface Unseen {
  open(options: UnseenOptions): Promise<UnseenPage>
  stop(): Promise<void>
}

/** Windows of other programs, never our own. */
export interface OtherWindows {
  /** Whether the system lets this program see them. */
  permission(): Promise<'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown'>
  /** Fails where nobody may see them. */
  list(): Promise<{ id: string; name: string }[]>
  /** As PNG; null for one that is closed. Some systems don't know what lies below other windows. */
  picture(id: string): Promise<Uint8Array | 'covered' | null>
}
