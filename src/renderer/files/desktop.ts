import type { Bridge, EditorBridge, HomeBridge, TabbarBridge, WelcomeBridge } from '../../shared/bridge.ts'

/** The page's bridge of any role; none in a plain browser. */
export const bridge = (): Bridge | undefined => window.quorix

/** Opens a page where the person's passwords are at hand. */
export function openOutside(address: string): void {
  const desktop = bridge()
  if (desktop && 'openExternal' in desktop) desktop.openExternal(address)
  else window.open(address, '_blank', 'noopener')
}

const as =
  <B extends Bridge>(role: B['role']) =>
  (): B | undefined =>
    window.quorix?.role === role ? (window.quorix as B) : undefined

/** The bridge for the code of one role only. */
export const desktopAs = {
  tabbar: as<TabbarBridge>('tabbar'),
  home: as<HomeBridge>('home'),
  editor: as<EditorBridge>('editor'),
  welcome: as<WelcomeBridge>('welcome'),
}
