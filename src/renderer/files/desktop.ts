import type { Bridge, EditorBridge, HomeBridge, TabbarBridge, WelcomeBridge } from '../../shared/bridge.ts'

/** Returns the page's connection to the main process, or undefined in a plain browser. */
export const getBridge = (): Bridge | undefined => window.quorix

/** Opens a URL in the user's own browser, where their saved passwords are available. */
export function openInBrowser(url: string): void {
  const desktop = getBridge()
  if (desktop && 'openExternal' in desktop) desktop.openExternal(url)
  else window.open(url, '_blank', 'noopener')
}

const bridgeForRole =
  <B extends Bridge>(role: B['role']) =>
  (): B | undefined =>
    window.quorix?.role === role ? (window.quorix as B) : undefined

/**
 * Functions that return the connection to the main process, typed for one kind of page. They return undefined on all
 * other pages.
 */
export const bridgeFor = {
  tabbar: bridgeForRole<TabbarBridge>('tabbar'),
  home: bridgeForRole<HomeBridge>('home'),
  editor: bridgeForRole<EditorBridge>('editor'),
  welcome: bridgeForRole<WelcomeBridge>('welcome'),
}
