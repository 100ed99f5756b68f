import { accountCalls } from '../shared/account/calls.ts'
import { callNamesForRole } from '../shared/calls/to-main.ts'
import { surfaceBackground, type Theme } from '../shared/design/tokens.ts'
import type { Account } from './account/account.ts'
import { sendEventToPages } from './calls.ts'
import type { AppWindow, Platform, Role, View } from './platform/types.ts'
import type { Appearance } from './settings/appearance.ts'
import type { StoreHost } from './store-host.ts'

/**
 * The window, tab and file that a page's view belongs to. When one of them changes, this entry is updated before the
 * page is notified.
 */
export interface ViewInfo {
  role: Role
  windowId: string
  tabId: string | null
  fileKey: string | null
}

/** Returns the background colour that a view shows until its page has painted. */
export const backgroundColorOf = (role: Role, theme: Theme, query = '') =>
  surfaceBackground(role === 'tabbar' ? 'tabbar' : /^present\b/.test(query) ? 'stage' : 'app', theme)

/** URL parameter that makes the home page offer developers a gallery of all interface components. */
const DEVELOPER_QUERY = process.env.MIRELO_DEVELOPER === '1' ? '&gallery-offered' : ''

interface ViewNeeds {
  platform: Platform
  look: Appearance
  store: StoreHost
  account: Account
}

export class Views {
  #needs: ViewNeeds
  #registry = new Map<View, ViewInfo>()
  /** Listeners that are called with a file's key each time a tab is about to show the file. */
  readonly showListeners: ((fileKey: string) => void)[] = []

  constructor(needs: ViewNeeds) {
    this.#needs = needs
    const { platform, look, account } = needs
    look.changes.on((what) => {
      if (what === 'theme') this.sendToPages('theme:changed', look.theme())
      if (what === 'locale') this.sendToPages('locale:changed', look.locale())
    })
    account.changes.on((state) => sendEventToPages(platform.views(), accountCalls, 'onChanged', state))
  }

  /** Creates the view of a page. It stays hidden until its window positions it. */
  create(
    role: Role,
    window: { id: string; win: AppWindow },
    tabId: string | null,
    query: string,
    fileKey: string | null = null,
  ): View {
    const { platform, look, store } = this.#needs
    const view = platform.makeView({
      window: window.win,
      role,
      query: query + (role === 'editor' ? look.backendQuery() : role === 'home' ? DEVELOPER_QUERY : ''),
      background:
        query === 'tabpreview' ? 'transparent' : backgroundColorOf(role, look.theme().resolved, query),
      facts: () => ({
        version: platform.app.version,
        theme: look.encodedTheme(),
        locale: look.locale(),
        calls: callNamesForRole(role),
      }),
    })
    this.#registry.set(view, { role, windowId: window.id, tabId, fileKey })
    view.on('destroyed', () => this.#registry.delete(view))
    view.on('openExternal', (url) => platform.system.openExternal(url))
    view.on('console', ({ level, text }) => console.log(`[${role} ${level}] ${text}`))
    if (role === 'home' || role === 'editor') store.connectView(view)
    return view
  }

  infoOf(view: View): ViewInfo | undefined {
    return this.#registry.get(view)
  }

  all(): [View, ViewInfo][] {
    return [...this.#registry]
  }

  sendToPages(channel: string, value: unknown, role?: Role) {
    for (const [view, info] of this.#registry) if (!role || info.role === role) view.push(channel, value)
  }
}
