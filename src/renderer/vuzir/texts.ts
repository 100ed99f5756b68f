import { t, tp } from '../../shared/i18n/index.ts'
import type { VuzirErrorCode, VuzirFailure, VuzirProgress, VuzirUser } from '../../shared/vuzir/calls.ts'

/** Result of fetching images from Vuzir: how many were fetched and how many weren't found, or why it failed. */
export type ImageFetchOutcome = { ok: true; brought: number; missing: number } | VuzirFailure
/** Images of pasted layers that can only be fetched once a Vuzir account is connected. */
export interface PendingImages {
  count: number
  run(onProgress?: VuzirProgress): Promise<ImageFetchOutcome>
}

export const fetchedImagesText = ({ brought, missing }: { brought: number; missing: number }): string =>
  missing > 0
    ? tp(missing, '{n} image wasn’t found in the Vuzir file.', '{n} images weren’t found in the Vuzir file.')
    : tp(brought, 'Brought {n} image from Vuzir', 'Brought {n} images from Vuzir')

export function vuzirErrorText(error: VuzirErrorCode, isWebApp: boolean): string {
  switch (error) {
    case 'invalid-token':
    case 'no-token':
      return t('Vuzir didn’t accept this token. Check that you copied all of it, or generate a new one.')
    case 'expired':
      return t('This token has expired. Generate a new one in Vuzir and paste it here.')
    case 'no-access':
      return t(
        'This token can’t read the file you copied from. Make sure you can open that file in Vuzir, and that the token’s File content scope is set to Read-only.',
      )
    case 'not-found':
      return t('Vuzir couldn’t find the file you copied from. You need access to that file in Vuzir.')
    case 'rate-limited':
      return t('Vuzir is receiving too many requests right now. Wait a minute and try again.')
    case 'offline':
      return isWebApp
        ? t(
            'Couldn’t reach Vuzir from the browser. Check your connection, or use the desktop app, which can always reach Vuzir.',
          )
        : t('Couldn’t reach Vuzir. Check your internet connection and try again.')
    default:
      return t('Something went wrong while talking to Vuzir. Try again.')
  }
}

/** Returns the text to show when an account is connected. `user` is null if Vuzir didn't say whose token it is. */
export function connectedText(user: VuzirUser | null): string {
  const name = [user?.handle, user?.email].filter(Boolean)
  if (name.length === 0) return t('Connected to Vuzir.')
  return t('Connected to Vuzir as {name}.', { name: name.length > 1 ? `${name[0]} (${name[1]})` : name[0]! })
}
