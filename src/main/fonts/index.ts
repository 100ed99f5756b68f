import { GOOGLE_ADDRESSES, googleAddressesAt } from '../../shared/fonts/google.ts'
import type { Dialogs, Platform } from '../platform/types.ts'
import { registerFontChannels } from './channels.ts'
import { FontService } from './service.ts'
import type { FontSession } from './shared.ts'

/** Reading the system's fonts waits until the window stands, following them a little longer. */
const INDEX_AFTER_MS = 1500
const WATCH_AFTER_MS = 3000

export interface FontsOptions {
  /** The address of a mirror of the Google Fonts service; its own addresses for anything else. */
  googleFontsServer?: string
  session?: () => FontSession | null
}

/** Starts the application's fonts. `stop` ends them at shutdown. */
export function startFonts(
  platform: Platform,
  dialogs: Pick<Dialogs, 'open'>,
  options: FontsOptions = {},
): { service: FontService; stop(): void } {
  const mirror = options.googleFontsServer
  const service = new FontService({
    userData: platform.app.paths.userData,
    google: mirror ? googleAddressesAt(mirror) : GOOGLE_ADDRESSES,
    session: options.session,
  })
  registerFontChannels(service, {
    channels: platform.channels,
    dialogs,
    views: () => platform.views(),
  })
  const index = setTimeout(() => void service.index().catch(() => {}), INDEX_AFTER_MS)
  const watch = setTimeout(() => service.watch(), WATCH_AFTER_MS)
  return {
    service,
    stop() {
      clearTimeout(index)
      clearTimeout(watch)
      service.stop()
    },
  }
}

export type { FontSession } from './shared.ts'
