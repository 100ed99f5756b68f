import { t } from '../../../../shared/i18n/index.ts'
import type { SharedFileState } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { dismissToast, showToast } from '../../../design/index.ts'
import { runEditorCommand } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { connectionProblemMessage } from '../../presence/connection-messages.ts'
import { presenceOf, watchFileEvents } from '../../presence/service.ts'

/**
 * Tells the user that an editor has granted them the right to edit. If their seat or organisation still prevents
 * editing, the banner says so instead.
 */
async function showToastIfEditGranted(fileKey: string): Promise<void> {
  const info = await getStoreClient()
    .multiplayer.fileInfo(fileKey)
    .catch(() => null)
  if (info?.access.canEdit) showToast({ message: t('You can now edit this file') })
}

/** Requests the list of users who ask to edit the file. This also updates their number in the file's state. */
const loadEditRequests = (fileKey: string) =>
  getStoreClient()
    .multiplayer.requests(fileKey)
    .catch(() => null)

/** Signals from the service that mean that the user can't join the file's live session. */
const CANT_JOIN_SIGNALS = ['invalid-permissions', 'too-many-connections', 'client-too-old', 'service-too-old']
/**
 * The notice about each file whose live session can't be joined at the moment. The editor keeps trying to join, but the
 * notice should only appear once. This map is outside of `attachPresenceToasts`, because another page may replace the
 * editor in the meantime.
 */
const joinNotices = new Map<string, { message: string; toast: number }>()

/**
 * Maximum age of an overwrite for which a notice is shown, in ms. The notice says that the user's changes have replaced
 * changes of other users. After a longer time, the user wouldn't remember the changes.
 */
const OVERWRITE_NOTICE_MS = 60_000

/**
 * Shows toasts about events in the file's live session, such as lost access, requests to edit and changed rules.
 * Returns a function that stops this.
 */
export function attachPresenceToasts(ed: EditorController): (() => void) | undefined {
  const { fileKey } = ed.source
  const presence = presenceOf(ed)
  if (!fileKey || !presence) return
  const showSignal = (signal: string, { unacked }: SharedFileState) => {
    const toast = connectionProblemMessage(signal, unacked?.since != null)
    const told = joinNotices.get(fileKey)
    const isShut = CANT_JOIN_SIGNALS.includes(signal)
    if (!toast || (isShut && told?.message === toast.message)) return null
    const { message, error, sticky } = toast
    const id = showToast({ message, kind: error ? 'error' : 'default', ...(sticky && { duration: 0 }) })
    if (isShut) {
      if (told) dismissToast(told.toast)
      joinNotices.set(fileKey, { message, toast: id })
    }
    return id
  }
  /** The notice that the file has reached its limit of editors or visible pointers, if it's shown. */
  let full: { signal: string; toast: ReturnType<typeof showSignal> } | null = null
  const updateLimitNotice = (state: SharedFileState) => {
    const signal = state.limited ? 'converted-to-viewer' : state.cursorHidden ? 'cursor-hidden' : null
    if (signal === (full?.signal ?? null)) return
    if (full?.toast) dismissToast(full.toast)
    full = signal && { signal, toast: showSignal(signal, state) }
  }
  let isOut = joinNotices.has(fileKey)
  const closeNoticeOnceJoined = ({ connection }: SharedFileState) => {
    const told = joinNotices.get(fileKey)
    const isBack = isOut && connection === 'live'
    isOut = connection !== 'live'
    if (!isBack || !told) return
    dismissToast(told.toast)
    joinNotices.delete(fileKey)
  }
  /** Names of the users who ask to edit, by the id of the toast about their request. */
  const asking = new Map<number, string>()
  /** Closes the toasts about requests that have been answered, here or by another editor. */
  const closeAnsweredRequests = async () => {
    const requests = asking.size > 0 && (await loadEditRequests(fileKey))
    if (!requests) return
    for (const [toast, who] of asking) {
      if (requests.some(({ name }) => name === who)) continue
      dismissToast(toast)
      asking.delete(toast)
    }
  }
  let toldOver: number | undefined
  const showOverwrittenNotice = ({ wroteOverAt }: SharedFileState) => {
    if (!wroteOverAt || wroteOverAt === toldOver || Date.now() - wroteOverAt > OVERWRITE_NOTICE_MS) return
    toldOver = wroteOverAt
    showToast({
      message: t(
        'Others changed the same things while you were offline. Yours are in the file now, theirs in its version history.',
      ),
      duration: 0,
      action: {
        label: t('Version history'),
        onAction: () => void runEditorCommand(ed, 'file.version-history'),
      },
    })
  }
  // events may have occurred before this editor was listening, so also check the current state
  getStoreClient()
    .multiplayer.fileState(fileKey)
    .then(
      (state) => {
        updateLimitNotice(state)
        closeNoticeOnceJoined(state)
        showOverwrittenNotice(state)
      },
      () => {},
    )
  const unwatch = watchFileEvents(fileKey, ({ state, message }) => {
    updateLimitNotice(state)
    closeNoticeOnceJoined(state)
    showOverwrittenNotice(state)
    if (message?.t === 'mp-signal') showSignal(message.name, state)
    else if (message?.t === 'error' && message.code === 'bad-frame')
      showSignal('message-decode-failure', state)
    else if (message?.t === 'cursor') showSignal(`cursor-visible-${message.why}`, state)
    else if (message?.t === 'requests') void closeAnsweredRequests()
    else if (message?.t === 'notice') {
      const { kind, name } = message
      if (kind === 'access-request') {
        void loadEditRequests(fileKey)
        const toast = showToast({
          message: t('{name} asked to edit this file', { name: name || t('Someone') }),
          action: { label: t('Review'), onAction: () => ed.ui.set({ shareOpen: true }) },
        })
        asking.set(toast, name)
      } else if (kind === 'access-granted') void showToastIfEditGranted(fileKey)
      else showToast({ message: t('Your request to edit wasn’t approved') })
    }
  })
  let wasInCall = false
  let couldAnswer = false
  const unfollow = presence.subscribe(() => {
    const { policy, audio, connection, role } = presence.get()
    const canAnswer = connection === 'live' && role !== null && role !== 'viewer'
    // users may have sent requests while no editor was in the file
    if (canAnswer && !couldAnswer) void loadEditRequests(fileKey)
    couldAnswer = canAnswer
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
