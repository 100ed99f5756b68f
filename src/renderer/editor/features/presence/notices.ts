import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { presenceOf, watchFile } from './service.ts'
import { signalToast } from './signals.ts'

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
      else
        showToast({
          message:
            kind === 'access-granted'
              ? t('You can now edit this file')
              : t('Your request to edit wasn’t approved'),
        })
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
