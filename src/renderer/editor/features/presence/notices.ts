import { t } from '../../../../shared/i18n/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { presenceOf, watchFile } from '../../presence/service.ts'
import { signalToast } from '../../presence/signals.ts'

/** An editor gave the right to edit; a seat or an organisation may still forbid it, which the banner says. */
async function tellGranted(fileKey: string): Promise<void> {
  const info = await getStoreClient()
    .multiplayer.fileInfo(fileKey)
    .catch(() => null)
  if (info?.access.canEdit) showToast({ message: t('You can now edit this file') })
}

/** Says what the room tells this person once: signals, requests to edit and their answers, rules that changed. */
export function attachNotices(ed: EditorController): (() => void) | undefined {
  const { fileKey } = ed.source
  const presence = presenceOf(ed)
  if (!fileKey || !presence) return
  const unwatch = watchFile(fileKey, ({ state, message }) => {
    if (message?.t === 'mp-signal') {
      const toast = signalToast(message.name, state?.unacked?.since != null)
      if (!toast) return
      const kind = toast.error ? 'error' : 'default'
      showToast({ message: toast.message, kind, ...(toast.sticky && { duration: 0 }) })
    } else if (message?.t === 'cursor') {
      const toast = signalToast(`cursor-visible-${message.why}`, false)
      if (toast) showToast({ message: toast.message })
    } else if (message?.t === 'notice') {
      const { kind, name } = message
      if (kind === 'access-request')
        showToast({
          message: t('{name} asked to edit this file', { name: name || t('Someone') }),
          action: { label: t('Review'), onAction: () => ed.ui.set({ shareOpen: true }) },
        })
      else if (kind === 'access-granted') void tellGranted(fileKey)
      else showToast({ message: t('Your request to edit wasn’t approved') })
    }
  })
  let wasInCall = false
  const unfollow = presence.subscribe(() => {
    const { policy, audio } = presence.get()
    if (policy?.cursorChat === false && ed.ui.get().cursorChat) ed.ui.set({ cursorChat: null })
    if (policy?.audio === false && wasInCall && !audio.inCall)
      showToast({ message: t('Audio conversations are turned off for this file') })
    wasInCall = audio.inCall
  })
  return () => {
    unwatch()
    unfollow()
  }
}
