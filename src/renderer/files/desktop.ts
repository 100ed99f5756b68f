import type { Bridge, EditorBridge, HomeBridge, TabbarBridge } from '../../shared/bridge.ts'

/** The page's bridge of any role; none in a plain browser. */
export const bridge = (): Bridge | undefined => window.quorix

const as =
  <B extends Bridge>(role: B['role']) =>
  (): B | undefined =>
    window.quorix?.role === role ? (window.quorix as B) : undefined

/** The bridge for the code of one role only. */
export const desktopAs = {
  tabbar: as<TabbarBridge>('tabbar'),
  home: as<HomeBridge>('home'),
  editor: as<EditorBridge>('editor'),
}
