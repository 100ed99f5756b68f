import { t } from '../../../../shared/i18n/index.ts'
import type { Together } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { dismissToast, showToast } from '../../../design/index.ts'
import { runEditorCommand } from '../../commands/index.ts'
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

/** Asks the service who wants to edit: the room's state tells how many, once somebody looked. */
const lookForRequests = (fileKey: string) =>
  getStoreClient()
    .multiplayer.requests(fileKey)
    .catch(() => null)

const NOT_IN = ['invalid-permissions', 'too-many-connections', 'client-too-old', 'service-too-old']
/**
 * What says so of a file until it can be joined again: once, however often that is tried. A page may stand in the editor's
 * place meanwhile.
 */
const shut = new Map<string, { message: string; toast: number }>()

/** So long after it happened people still know what they did, in ms. */
const RECENT = 60_000

/** Says what the room tells this person once: signals, requests to edit and their answers, rules that changed. */
export function attachNotices(ed: EditorController): (() => void) | undefined {
  const { fileKey } = ed.source
  const presence = presenceOf(ed)
  if (!fileKey || !presence) return
  const say = (signal: string, { unacked }: Together) => {
    const toast = signalToast(signal, unacked?.since != null)
    const told = shut.get(fileKey)
    const isShut = NOT_IN.includes(signal)
    if (!toast || (isShut && told?.message === toast.message)) return null
    const { message, error, sticky } = toast
    const id = showToast({ message, kind: error ? 'error' : 'default', ...(sticky && { duration: 0 }) })
    if (isShut) {
      if (told) dismissToast(told.toast)
      shut.set(fileKey, { message, toast: id })
    }
    return id
  }
  /** The room is full, of editors or of pointers. */
  let full: { signal: string; toast: ReturnType<typeof say> } | null = null
  const tellFull = (state: Together) => {
    const signal = state.limited ? 'converted-to-viewer' : state.cursorHidden ? 'cursor-hidden' : null
    if (signal === (full?.signal ?? null)) return
    if (full?.toast) dismissToast(full.toast)
    full = signal && { signal, toast: say(signal, state) }
  }
  let isOut = shut.has(fileKey)
  const tellJoined = ({ connection }: Together) => {
    const told = shut.get(fileKey)
    const isBack = isOut && connection === 'live'
    isOut = connection !== 'live'
    if (!isBack || !told) return
    dismissToast(told.toast)
    shut.delete(fileKey)
  }
  /** Who asks to edit, by the toast that says so. */
  const asking = new Map<number, string>()
  /** Somebody answered, here or elsewhere: there is nothing to review any more. */
  const dropAnswered = async () => {
    const requests = asking.size > 0 && (await lookForRequests(fileKey))
    if (!requests) return
    for (const [toast, who] of asking) {
      if (requests.some(({ name }) => name === who)) continue
      dismissToast(toast)
      asking.delete(toast)
    }
  }
  let toldOver: number | undefined
  const tellOver = ({ wroteOverAt }: Together) => {
    if (!wroteOverAt || wroteOverAt === toldOver || Date.now() - wroteOverAt > RECENT) return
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
  // the room may have said so before the editor was there
  getStoreClient()
    .multiplayer.fileState(fileKey)
    .then(
      (state) => {
        tellFull(state)
        tellJoined(state)
        tellOver(state)
      },
      () => {},
    )
  const unwatch = watchFile(fileKey, ({ state, message }) => {
    tellFull(state)
    tellJoined(state)
    tellOver(state)
    if (message?.t === 'mp-signal') say(message.name, state)
    else if (message?.t === 'error' && message.code === 'bad-frame') say('message-decode-failure', state)
    else if (message?.t === 'cursor') say(`cursor-visible-${message.why}`, state)
    else if (message?.t === 'requests') void dropAnswered()
    else if (message?.t === 'notice') {
      const { kind, name } = message
      if (kind === 'access-request') {
        void lookForRequests(fileKey)
        const toast = showToast({
          message: t('{name} asked to edit this file', { name: name || t('Someone') }),
          action: { label: t('Review'), onAction: () => ed.ui.set({ shareOpen: true }) },
        })
        asking.set(toast, name)
      } else if (kind === 'access-granted') void tellGranted(fileKey)
      else showToast({ message: t('Your request to edit wasn’t approved') })
    }
  })
  let wasInCall = false
  let couldAnswer = false
  const unfollow = presence.subscribe(() => {
    const { policy, audio, connection, role } = presence.get()
    const canAnswer = connection === 'live' && role !== null && role !== 'viewer'
    // people may have asked while nobody was here
    if (canAnswer && !couldAnswer) void lookForRequests(fileKey)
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
