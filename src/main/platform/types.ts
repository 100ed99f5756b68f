/**
 * Interfaces to the system on which the application runs: windows, views, menus, dialogs and system services. The rest
 * of the main process imports only this file. `index.ts` implements the interfaces with an installed browser,
 * `memory-platform.ts` in memory for tests.
 */
import type { PageStorageItems } from '../../shared/account/drafts.ts'
import type { Locale } from '../../shared/i18n/index.ts'
import type { CallNames } from '../../shared/page-messages.ts'

export type Off = () => void
export type Role = 'editor' | 'home' | 'tabbar' | 'welcome'
export interface Rect {
  x: number
  y: number
  width: number
  height: number
}
export interface EventSubscriptions<E> {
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
  /** The key-value storage that all pages share */
  readonly pageItems: PageStorageItems
  openWindow(options: WindowOptions): AppWindow
  /**
   * Creates a page in a window. It is hidden until `place` is called. Loading starts right after the current code has
   * run, so register the view immediately.
   */
  makeView(options: ViewOptions): View
  views(): readonly View[]
  startStore(options: { script: string; env: Record<string, string> }): StoreProcess
  /** Serves third-party pages, such as plugin windows, which views show in frames */
  readonly frames: Frames
  readonly models: Models
  /**
   * Returns the path of a file that the user has dropped or chosen in a page, or "" if the file isn't on disk. `number`
   * identifies the file; the page's bridge script assigns it.
   */
  pathOfFile(view: View, number: number): Promise<string>
  whenShown(window: AppWindow): Promise<void>
  readonly unseen: InvisibleBrowser
  readonly otherWindows: OtherWindows
  /** The ports of this device on which the application itself listens */
  readonly ports: readonly number[]
  /** Shows a desktop notification. Calls `pressed` when the user clicks it. */
  notify(notice: Notice, pressed: () => void): void
}

export interface Notice {
  title: string
  body: string
}

export interface AppEvents {
  /** The application was started a second time with these arguments. That process has ended. */
  secondStart: string[]
  active: boolean
  /** The browser has stopped unexpectedly. All windows and views are gone. */
  browserGone: void
}
export interface App extends EventSubscriptions<AppEvents> {
  readonly paths: { userData: string; downloads: string; temp: string; resources: string }
  readonly packaged: boolean
  readonly version: string
  /** The system's language, such as "tr-TR" */
  readonly language: string
  toFront(): void
  /**
   * Announces that this instance may end. Later starts of the application wait for the promise: if it resolves to true,
   * they continue as the new instance.
   */
  leaving(ends: Promise<boolean>): void
  relaunchOnExit(on: boolean): void
  exit(code: number): Promise<never>
}

export interface WindowOptions {
  /** Without x and y, the system chooses the position */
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
export interface AppWindow extends EventSubscriptions<WindowEvents> {
  readonly id: string
  readonly state: WindowState
  readonly closed: boolean
  /** Size of the area for pages inside the window, in CSS pixels */
  readonly content: { width: number; height: number }
  bounds(): Promise<Rect>
  setBounds(to: Rect): Promise<void>
  setState(to: 'normal' | 'maximised' | 'minimised' | 'fullScreen'): Promise<void>
  focus(): void
  /** Delays the user's further input until the promise resolves. The input is meant for the page that is opening. */
  holdInputUntil(coming: Promise<unknown>): void
  setTheme(dark: boolean, background: string): void
  /** Closes the window and its views without asking the user */
  destroy(): Promise<void>
}

/** Data that a page receives before its first script runs. */
export interface StartFacts {
  version: string
  /**
   * Four values, separated by colons: the user's choice, the resulting theme, "contrast" and "underline". The last two
   * are empty if they are off.
   */
  theme: string
  locale: Locale
  /** The calls that pages with this role may make */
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
  /** The page has been painted and can receive messages */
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
export interface View extends EventSubscriptions<ViewEvents> {
  readonly id: string
  readonly role: Role
  readonly window: AppWindow
  readonly query: string
  readonly state: 'loading' | 'live' | 'hung' | 'gone'
  /** Whether all files that the page needs at its start have loaded */
  readonly loaded: boolean
  readonly destroyed: boolean
  /** Sets position, zoom, visibility and stacking order together, so that the page is laid out only once */
  place(at: { rect: Rect; zoom: number; shown: boolean; layer: number }): void
  setBackground(colour: string, dark: boolean): void
  load(query: string): void
  reload(): void
  focus(): void
  push(channel: string, value: unknown): void
  runEditCommand(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll' | 'delete'): void
  /** Ends the page's process. The event `gone` follows. */
  kill(): void
  destroy(): void
  toggleDevTools(): void
  memoryMb(): Promise<number | null>
}

/**
 * Receives calls from pages. They always come from the bridge script of a view; other scripts and frames in the page
 * can't imitate it.
 */
export interface Channels {
  handle<A, R>(name: string, roles: readonly Role[], run: (sender: View, arg: A) => R | Promise<R>): void
  listen<A>(name: string, roles: readonly Role[], run: (sender: View, arg: A) => void): void
}

/**
 * A third-party page, such as a plugin's window. It has a separate origin, and can only access what its content
 * security policy allows.
 */
export interface FramePage {
  html: string
  policy: string
}
export interface Frames {
  /**
   * Sets the function that finds a third-party page by its ID. It returns null once the page may no longer be shown.
   */
  serve(find: (id: string) => FramePage | null): void
  address(id: string): string
}

/** Serves files of AI models that run on this device, to pages and their workers. */
export interface Models {
  /** Sets the function that returns the path of a model's file, or null if it doesn't exist */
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
export interface StoreProcess extends EventSubscriptions<StoreEvents> {
  readonly pid: number
  /** The main process's connection to the store */
  readonly port: Port
  /** Sends a message about the process's start or its language */
  post(message: unknown): void
  /** Lets a view open a WebSocket to the store process. `generation` is the number of the store process's start. */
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
  /** The accelerator as text, with the characters on the user's keyboard. Missing if it is the same. */
  keys?: string
  /** False if the accelerator is only shown and doesn't run the command */
  registered?: boolean
  /** Whether the command brings another page to the front */
  leaves?: boolean
  submenu?: MenuItem[]
}
export interface MenuEvents {
  command: { id: string; accelerator: boolean; focused: View | null }
}
export interface Menus extends EventSubscriptions<MenuEvents> {
  setBar(items: MenuItem[]): void
  updateItem(id: string, to: { enabled?: boolean; checked?: boolean }): void
  /** Returns the menu bar's items with their current state */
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
  /** The folder that is shown first, if it still exists */
  first?: string
}
export interface Saved<T> {
  path: string
  /** The result of `write` */
  value: T
}
export interface Dialogs {
  /** Shows a message box. Returns the index of the chosen button, or `cancelId` if `signal` has closed the box. */
  showMessageBox(window: AppWindow | null, options: BoxOptions): Promise<number>
  /** Lets the user choose files and returns their paths. The list is empty if the user cancels. */
  open(
    window: AppWindow,
    options: { title: string; button?: string; filters: Filter[]; many?: boolean },
  ): Promise<string[]>
  /**
   * Asks the user where to save a file while `write` creates it in a temporary folder. It is copied to the chosen path
   * when it is complete, so a failure never damages an existing file. Returns null if the user cancels.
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
export interface System extends EventSubscriptions<SystemEvents> {
  readonly theme: { dark: boolean; contrast: boolean }
  /** Total memory of this device */
  readonly memoryMb: number
  openExternal(url: string): void
  openPath(path: string): void
  /** Registers the application as the default program for its links and for `.fig` files */
  registerAsDefaultHandler(): Promise<void>
}

/**
 * Encrypts texts with a key that only this user can access. Every method may have to wait until the user allows access.
 */
export interface KeyStore {
  available(): Promise<boolean>
  encrypt(text: string): Promise<Uint8Array>
  /** Rejects if the data is damaged or was encrypted with another key */
  decrypt(bytes: Uint8Array): Promise<string>
}

/** Reads the system's clipboard, including types of data that the browser doesn't give to pages. */
export interface SystemClipboard {
  /** Returns the available types of data. Never rejects: if the clipboard can't be read, the list is empty. */
  listTypes(): Promise<{
    types: readonly string[]
    /** Returns null if the data is empty or has more than `most` bytes */
    read(type: string, most: number): Promise<Uint8Array | null>
  }>
}

export interface Debug {
  /** Lists the application's processes. Their memory is known only on Linux. */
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

export interface InvisiblePageOptions {
  width: number
  height: number
  colorScheme: 'light' | 'dark'
  /**
   * All requests of the page go through this proxy, even those to this device. The URL contains its user name and
   * password.
   */
  proxy: URL
  /** Called before each request of the page */
  onRequest(): void
  /**
   * Called with the number of bytes that the page has received, after decompression. Compressed data can expand to a
   * thousand times its size.
   */
  onBytesReceived(bytes: number): void
}
export interface InvisiblePage {
  /**
   * Loads a URL. Resolves when the page has loaded, but after `mostMs` at the latest. Returns the URL after all
   * redirects.
   */
  load(url: string, mostMs: number): Promise<{ url: string; error?: string }>
  stopLoading(): void
  /**
   * Runs a function in the page's document, protected from the page's own scripts. The function can't use variables
   * from outside.
   */
  run<Args extends unknown[], Result>(
    script: (...args: Args) => Result | Promise<Result>,
    ...args: Args
  ): Promise<Result>
  /**
   * Captures an area as a PNG image, also outside the visible part of the page. If the page has no background it is
   * white, or transparent with `clear`.
   */
  picture(area: Rect, clear?: boolean): Promise<Uint8Array>
  close(): Promise<void>
}
/** Loads web pages in an invisible browser, separate from the application's windows. */
export interface InvisibleBrowser {
  open(options: InvisiblePageOptions): Promise<InvisiblePage>
  stop(): Promise<void>
}

/** Lists and captures windows of other programs, but never those of this application. */
export interface OtherWindows {
  /** Returns whether the system allows the application to see other windows */
  permission(): Promise<'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown'>
  /** Lists the windows. Rejects if the system doesn't allow it. */
  list(): Promise<{ id: string; name: string }[]>
  /**
   * Captures a window as a PNG image. Returns null if the window has been closed. Returns 'covered' if it is behind
   * other windows and the system can't capture it there.
   */
  picture(id: string): Promise<Uint8Array | 'covered' | null>
}
