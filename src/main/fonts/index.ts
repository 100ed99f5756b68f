import { GOOGLE_ADDRESSES, googleAddressesAt } from '../../shared/fonts/google.ts'
import type { Account } from '../account/account.ts'
import type { Dialogs, Platform } from '../platform/types.ts'
import type { StoreHost } from '../store-host.ts'
import type { Windows } from '../windows/windows.ts'
import { serveFonts } from './channels.ts'
import { FontService } from './service.ts'
import type { SharedFonts } from './shared.ts'

/** Reading the system's fonts waits until the window stands, following them a little longer. */
const INDEX_AFTER_MS = 1500
const WATCH_AFTER_MS = 3000

interface FontNeeds {
  platform: Platform
  account: Account
  store: StoreHost
  windows: Windows
  files: Pick<Dialogs, 'open'>
}

/**
 * Starts the application's fonts; `stop` ends them at shutdown. `mirror` is the address of another Google Fonts service
 * than its own.
 */
export function startFonts(needs: FontNeeds, mirror?: string): { service: FontService; stop(): void } {
  const { platform, account } = needs
  const service = new FontService({
    userData: platform.app.paths.userData,
    google: mirror ? googleAddressesAt(mirror) : GOOGLE_ADDRESSES,
    session: () => {
      const { session } = account
      return session && { server: session.server, token: session.token, userId: session.user.id }
    },
  })
  serveFonts(service, {
    channels: platform.channels,
    dialogs: needs.files,
    views: () => platform.views(),
  })
  const unfollow = followShared(needs, service.shared)
  const index = setTimeout(() => void service.index().catch(() => {}), INDEX_AFTER_MS)
  const watch = setTimeout(() => service.watch(), WATCH_AFTER_MS)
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

/** Other people share fonts, and whoever joins a team gets its fonts with it. */
function followShared({ account, store, windows }: FontNeeds, shared: SharedFonts): () => void {
  const refresh = () => void shared.changedThere()
  const followed = [
    account.sessions.on(() => void shared.sessionChanged()),
    store.client.watchFonts(refresh),
    store.client.orgs.watch((event) => {
      if (/^(orgs|teams)\.changed$/.test(event.type)) refresh()
    }),
    windows.focuses.on(() => void shared.focused()),
  ]
  return () => {
    for (const end of followed) end()
  }
}
