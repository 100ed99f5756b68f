/**
 * Types of `window.quorix`, through which pages call the main process. A script creates it before the page's own code
 * runs. In a plain browser it is missing.
 */

import type { AgentCalls } from './agents/calls.ts'
import type { CallsFrom } from './calls/to-main.ts'
import type { EarlyInput } from './early-input.ts'
import type { Locale } from './i18n/index.ts'
import type { LinkedPosition } from './shared-link.ts'
import type { Skipped } from './svg/importer.ts'

export type { OpenedTab } from './calls/nav.ts'
export type { SnapshotGroup, SnapshotTab, TabPreviewCard, TabsSnapshot } from './calls/tabs.ts'
export type { UpdaterState, UpdaterStatus } from './calls/updates.ts'
export type { KeyCombo, ShortcutSettings } from './shortcuts/calls.ts'

export type Unsubscribe = () => void
export type Subscribe<T> = (listener: (value: T) => void) => Unsubscribe

export interface ThemeState {
  preference: 'light' | 'dark' | 'system'
  resolved: 'light' | 'dark'
  contrast: boolean
  underlineLinks: boolean
}

/** An entry of a native menu. A menu has at most 200 entries per level and four levels of submenus. */
export interface NativeMenuItem {
  id?: string
  label?: string
  type?: string
  checked?: boolean
  enabled?: boolean
  /** Shortcut shown next to the label. It is only displayed and not registered as a shortcut. */
  accelerator?: string
  submenu?: NativeMenuItem[]
}

export interface MenuStatePatch {
  enabled?: Record<string, boolean>
  checked?: Record<string, boolean>
}

export interface MenuCommand {
  id: string
  source: 'menu' | 'accelerator'
}

/** Sent to an editor page that was loaded in advance, when a tab starts to use it. */
export interface TabAttach {
  tabId: string
  fileKey: string
  mode: 'edit' | 'prototype'
  pageId?: string
  nodeId?: string
  startNodeId?: string
}

export type FlushReason = 'quit' | 'close' | 'hide' | 'discard' | 'reload' | 'copy'

export interface CommonBridge {
  readonly role: 'editor' | 'home' | 'tabbar' | 'welcome'
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly version: string
  init(): Promise<{ tabId: string | null; fileKey: string | null }>
  /** Reports that the page has painted and is listening for messages. */
  ready(): void
  readonly theme: ThemeState
  setTheme(preference: ThemeState['preference']): Promise<ThemeState>
  setContrast(on: boolean): Promise<ThemeState>
  setUnderlineLinks(on: boolean): Promise<ThemeState>
  onThemeChanged: Subscribe<ThemeState>
  readonly locale: Locale
  setLocale(locale: Locale): Promise<Locale>
  onLocaleChanged: Subscribe<Locale>
  onWindowState: Subscribe<{ fullScreen: boolean; focused: boolean }>
  onFullScreen: Subscribe<boolean>
  haptics: { tick(): void }
  menu: {
    /** Shows a menu at a point in CSS pixels. Returns the id of the chosen entry, or null. */
    popup(template: NativeMenuItem[], at: { x: number; y: number }): Promise<string | null>
  }
}

interface ContentBridge extends CommonBridge {
  openExternal(url: string): void
  files: {
    exportAssets(
      files: { name: string; bytes: Uint8Array }[],
    ): Promise<{ paths: string[] } | { cancelled: true }>
    /** Returns the path on disk of a dropped or picked file, or "" if it has none. */
    pathFor(file: File): Promise<string>
  }
  menu: CommonBridge['menu'] & {
    setState(patch: MenuStatePatch): void
    onCommand: Subscribe<MenuCommand>
  }
}

/** Vector artwork that another program copied to the system's clipboard, converted to SVG. */
export interface VectorClipboardResult {
  svg: string
  /** Clipboard format that it was converted from: "SVG" or "PDF". */
  source: string
  /** Number of texts and images that couldn't be converted. */
  skipped: Skipped
}

export type EditorBridge = ContentBridge &
  CallsFrom<'editor'> & {
    readonly role: 'editor'
    clipboard: { readVector(): Promise<VectorClipboardResult | null> }
    /** Fetches a web page and returns its title, or null if it has none or can't be read. */
    linkTitle(url: string): Promise<{ title: string | null }>
    agents: AgentCalls
    tab: {
      onAttach: Subscribe<TabAttach>
      report(report: { title?: string; status?: 'ready' | 'loading'; error?: string }): void
      onVisibility: Subscribe<{ visible: boolean }>
      onNavigate: Subscribe<LinkedPosition>
      /**
       * Opens the preview window, in which the editor shows a prototype. `name` must be `PREVIEW_WINDOW`. Unlike
       * `window.open`, this works in every supported browser.
       */
      openPreview(name: string, features?: string): Promise<Window | null>
      previewAspect(aspect: { ratio: number; extraHeight?: number } | null): void
      /**
       * Registers a handler that saves all pending changes before the page is closed, hidden or reloaded. If the
       * handler fails, the user sees the error. The handler calls `works` if all changes are saved but the page still
       * has to finish something else, such as an export.
       */
      onFlush(handler: (reason: FlushReason, works: () => void) => void | Promise<void>): Unsubscribe
      close(): void
      /** User input from before the file was open, so that it isn't lost. Null in pages without an editor. */
      early: EarlyInput | null
    }
    spelling: {
      /**
       * Returns for each word whether it is misspelled. Only the first 2,000 words are checked, and words of more than
       * 63 characters always count as correct.
       */
      misspelled(words: readonly string[]): Promise<boolean[]>
      /** Returns possible corrections of a word, the most likely first. */
      suggest(word: string): Promise<string[]>
    }
  }

export type HomeBridge = ContentBridge &
  CallsFrom<'home'> & {
    readonly role: 'home'
    home: {
      onState: Subscribe<{ visible: boolean }>
      onReveal: Subscribe<{ fileKey: string } | { folderId: string }>
      onOpenShared: Subscribe<{ key: string; link?: string }>
      /**
       * Registers a handler that runs before the window closes. Its promise must resolve once the store has received
       * all changes.
       */
      onFlush(handler: () => void | Promise<void>): Unsubscribe
    }
  }

export interface TabbarBridge extends CommonBridge, CallsFrom<'tabbar'> {
  readonly role: 'tabbar'
}

export interface WelcomeBridge extends CommonBridge, CallsFrom<'welcome'> {
  readonly role: 'welcome'
}

export type Bridge = EditorBridge | HomeBridge | TabbarBridge | WelcomeBridge

/**
 * Name of the window in which an editor shows a prototype. An editor can have only one. The name may end with
 * "-device".
 */
export const PREVIEW_WINDOW = 'quorix-preview'

declare global {
  interface Window {
    /** Calls to the main process. Missing in a plain browser. */
    quorix?: Bridge
  }
}
