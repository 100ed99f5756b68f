import { createMirrorUrls, GOOGLE_FONTS_URLS } from '../../shared/fonts/google.ts'
import type { Account } from '../account/account.ts'
import type { Dialogs, Platform } from '../platform/types.ts'
import type { StoreHost } from '../store-host.ts'
import type { Windows } from '../windows/windows.ts'
import { registerFontCalls } from './channels.ts'
import { FontService } from './font-service.ts'
import type { SharedFonts } from './shared-fonts.ts'

/** How long after the start the installed fonts are read, in ms. Reading them earlier would delay the first window. */
const INDEX_AFTER_MS = 1500
/** How long after the start the application begins to watch the font folders for changes, in ms. */
const WATCH_AFTER_MS = 3000

interface FontNeeds {
  platform: Platform
  account: Account
  store: StoreHost
  windows: Windows
  files: Pick<Dialogs, 'open'>
}

/**
 * Starts the font service; `stop` ends it at shutdown. `mirrorUrl` is the URL of a server that replaces Google Fonts.
 */
export function startFonts(services: FontNeeds, mirrorUrl?: string): { service: FontService; stop(): void } {
  const { platform, account } = services
  const service = new FontService({
    userData: platform.app.paths.userData,
    google: mirrorUrl ? createMirrorUrls(mirrorUrl) : GOOGLE_FONTS_URLS,
    session: () => {
      const { session } = account
      return session && { server: session.server, token: session.token, userId: session.user.id }
    },
  })
  registerFontCalls(service, {
    channels: platform.channels,
    dialogs: services.files,
    views: () => platform.views(),
  })
  const unfollow = keepSharedFontsCurrent(services, service.shared)
  const index = setTimeout(() => void service.index().catch(() => {}), INDEX_AFTER_MS)
  const watch = setTimeout(() => service.startWatching(), WATCH_AFTER_MS)
  return {
    service,
    stop() {
      clearTimeout(index)
      clearTimeout(watch)
      unfollow()
      service.stop()
    },
  }
}

/**
 * Refreshes the list of shared fonts when the account changes, when fonts, teams or organisations change at the cloud
 * service, and when a window gets the focus. Returns a function that ends this.
 */
function keepSharedFontsCurrent({ account, store, windows }: FontNeeds, shared: SharedFonts): () => void {
  const refresh = () => void shared.refreshAfterServerChange()
  const followed = [
    account.sessionChanges.on(() => void shared.handleSessionChange()),
    store.client.watchFonts(refresh),
    store.client.orgs.watch((event) => {
      if (/^(orgs|teams)\.changed$/.test(event.type)) refresh()
    }),
    windows.focusChanges.on(() => void shared.refreshOnFocus()),
  ]
  return () => {
    for (const end of followed) end()
  }
}
