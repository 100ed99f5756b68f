/**
 * `window.quorix`: the one way from a page to the main process. Each view's bridge script builds it
 * before the page runs; a page without it runs in a plain browser.
 */

import type { AgentCalls } from './agents/calls.ts'
import type { CallsFrom } from './calls/to-main.ts'
import type { EarlyInput } from './hands.ts'
import type { LinkedPlace } from './shared-link.ts'
import type { Skipped } from './svg/importer.ts'

export type { OpenedTab } from './calls/nav.ts'
export type { SnapshotGroup, SnapshotTab, TabPreviewCard, TabsSnapshot } from './calls/tabs.ts'
export type { UpdaterState, UpdaterStatus } from './calls/updates.ts'
export type { KeyCombo, ShortcutSettings } from './shortcuts/calls.ts'

export type Off = () => void
export type Listen<T> = (listener: (value: T) => void) => Off
export type Locale = 'en' | 'tr'

export interface ThemeState {
  preference: 'light' | 'dark' | 'system'
  resolved: 'light' | 'dark'
  contrast: boolean
  underlineLinks: boolean
}

/** An entry of a native menu. Lists hold at most 200 entries, four levels of submenus. */
export interface NativeMenuItem {
  id?: string
  label?: string
  type?: string
  checked?: boolean
  enabled?: boolean
  /** Only shown. */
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

/** What a spare editor page is told when it gets its tab. */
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
  /** The page has painted and listens. */
  ready(): void
  readonly theme: ThemeState
  setTheme(preference: ThemeState['preference']): Promise<ThemeState>
  setContrast(on: boolean): Promise<ThemeState>
  setUnderlineLinks(on: boolean): Promise<ThemeState>
  onThemeChanged: Listen<ThemeState>
  readonly locale: Locale
  setLocale(locale: Locale): Promise<Locale>
  onLocaleChanged: Listen<Locale>
  onWindowState: Listen<{ fullScreen: boolean; focused: boolean }>
  onFullScreen: Listen<boolean>
  haptics: { tick(): void }
  menu: {
    /** Answers the picked entry's id, or null. The point is in the page's own units. */
    popup(template: NativeMenuItem[], at: { x: number; y: number }): Promise<string | null>
  }
}

interface ContentBridge extends CommonBridge {
  openExternal(url: string): void
  files: {
    exportAssets(
      files: { name: string; bytes: Uint8Array }[],
    ): Promise<{ paths: string[] } | { cancelled: true }>
    /** The path on disk of a dropped or picked file, "" when it has none. */
    pathFor(file: File): Promise<string>
  }
  menu: CommonBridge['menu'] & {
    setState(patch: MenuStatePatch): void
    onCommand: Listen<MenuCommand>
  }
}

/** Artwork that another program left on the system's clipboard. */
export interface VectorClipboardResult {
  svg: string
  /** The form in which it lay there */
  source: string
  /** What was left out on the way */
  skipped: Skipped
}

export type EditorBridge = ContentBridge &
  CallsFrom<'editor'> & {
    readonly role: 'editor'
    clipboard: { readVector(): Promise<VectorClipboardResult | null> }
    /** What a page of the web calls itself; null where it can't be told. */
    linkTitle(url: string): Promise<{ title: string | null }>
    agents: AgentCalls
    tab: {
      onAttach: Listen<TabAttach>
      report(report: { title?: string; status?: 'ready' | 'loading'; error?: string }): void
      onVisibility: Listen<{ visible: boolean }>
      onNavigate: Listen<LinkedPlace>
      /** The preview window, to draw into; `name` is `PREVIEW_WINDOW`. Unlike `window.open` it works in every browser. */
      openPreview(name: string, features?: string): Promise<Window | null>
      previewAspect(aspect: { ratio: number; extraHeight?: number } | null): void
      /** Saves everything that is pending; a failure reaches the user. `works`: all is saved, and something else goes on. */
      onFlush(handler: (reason: FlushReason, works: () => void) => void | Promise<void>): Off
      close(): void
      /** Null in pages that edit nothing. */
      early: EarlyInput | null
    }
    spelling: {
      /** One answer for each of the first 2000 words; never true for words of 64 letters and more. */
      misspelled(words: readonly string[]): Promise<boolean[]>
      /** What was probably meant, the best first. */
      suggest(word: string): Promise<string[]>
    }
  }

export type HomeBridge = ContentBridge &
  CallsFrom<'home'> & {
    readonly role: 'home'
    home: {
      onState: Listen<{ visible: boolean }>
      onReveal: Listen<{ fileKey: string } | { folderId: string }>
      onOpenShared: Listen<{ key: string; link?: string }>
      /** The window closes: what was typed last is on its way, and has to arrive. */
      onFlush(handler: () => void | Promise<void>): Off
    }
  }

export interface TabbarBridge extends CommonBridge, CallsFrom<'tabbar'> {
  readonly role: 'tabbar'
}

export interface WelcomeBridge extends CommonBridge, CallsFrom<'welcome'> {
  readonly role: 'welcome'
}

export type Bridge = EditorBridge | HomeBridge | TabbarBridge | WelcomeBridge

/** The name under which an editor may open its one preview window; "-device" may follow. */
export const PREVIEW_WINDOW = 'quorix-preview'

declare global {
  interface Window {
    /** Absent in a plain browser. */
    quorix?: Bridge
  }
}
