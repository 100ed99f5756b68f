/*
 * Runs a library publication behind a progress toast and turns its outcome into a closing toast.
 * Progress first counts assets and switches to a percentage once upload reports arrive. The state
 * of each running publication is kept per editor, which both blocks a second start and lets upload
 * reports build on the last asset count. Failures are sorted by their store error codes into a
 * message and, where it makes sense, a follow-up action.
 */
import { missingContentMessage } from '../../../../shared/export/loss-messages.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { isStoreError } from '../../../../shared/store/index.ts'
import { dismissToast, showToast, updateToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { PublishDraft } from './publish-draft.ts'
import { type PublishChoices, type Published, publishLibrary } from './publish-library.ts'

const TOAST_UPDATE_MS = 100

interface PublishProgress {
  done: number
  total: number
  /** The share of the data that has been uploaded, from 0 to 1. Only set for an organisation's library. */
  uploaded?: number
}
const progressByEditor = new Map<EditorController, PublishProgress>()

/**
 * A store error can carry a second code in its detail, so both are returned. Other errors give two
 * undefined values, which match no table below.
 */
const errorCodesOf = (error: unknown) => {
  const { code, detail } = (isStoreError(error) ? error : {}) as { code?: string; detail?: { code?: string } }
  return [code, detail?.code]
}

/**
 * The first matching row wins, so the order here decides when the two codes of an error match
 * different rows.
 */
const REASONS: readonly [codes: string[], text: string][] = [
  [['draft-cannot-publish', 'draft_cannot_publish'], 'Move this file to a folder to publish it'],
  [['branch-cannot-publish', 'branch_cannot_publish'], 'Libraries can only be published from the main file'],
  [['seat_required'], 'You need a Full seat to publish a library'],
  [['conflict'], 'Someone else published this library. Review the changes and publish again'],
  [['offline'], "You're offline. Publish again when you're back online"],
  [['too-large'], "The library couldn't be published: it's too large"],
]

export function publishErrorText(error: unknown): string {
  const codes = errorCodesOf(error)
  const reason = REASONS.find(([known]) => codes.some((code) => code && known.includes(code)))
  return t(reason?.[1] ?? "The library couldn't be published")
}

const FINAL_ERROR_CODES = new Set([
  ...['draft_cannot_publish', 'branch_cannot_publish', 'seat_required', 'draft-cannot-publish'],
  ...['branch-cannot-publish', 'conflict', 'too-large', 'forbidden', 'read-only'],
])
/**
 * Errors without a known final code, such as being offline, count as retryable.
 */
const canRetryPublishing = (error: unknown): boolean =>
  !errorCodesOf(error).some((code) => code !== undefined && FINAL_ERROR_CODES.has(code))

/**
 * Publishes the file as a library while the user continues to work. Does nothing if the file is already being
 * published.
 */
export function publishInBackground(
  ed: EditorController,
  draft: PublishDraft,
  choices: PublishChoices,
  { name }: { name: string },
): { started: boolean; done: Promise<Published | null> } {
  if (progressByEditor.has(ed)) return { started: false, done: Promise.resolve(null) }
  const text = ({ done, total, uploaded }: PublishProgress) =>
    uploaded === undefined
      ? t('Publishing {name}… {done}/{total}', { name, done, total })
      : t('Uploading {name}… {percent}%', { name, percent: Math.floor(uploaded * 100) })
  const start = { done: 0, total: draft.items.length }
  progressByEditor.set(ed, start)
  const toast = showToast({ message: text(start), spinner: true, progress: 0, duration: 0 })
  let drawn = 0
  const redraw = (run: PublishProgress, progress: number, isForced: boolean) => {
    const now = performance.now()
    // A skipped redraw also leaves the stored progress as it was.
    if (!isForced && now - drawn < TOAST_UPDATE_MS) return
    drawn = now
    progressByEditor.set(ed, run)
    updateToast(toast, { message: text(run), progress })
  }
  const onProgress = (done: number, total: number) =>
    redraw({ done, total }, total ? done / total : 1, done >= total)
  const onUpload = (sent: number, total: number) => {
    const run = progressByEditor.get(ed)
    if (!run) return
    const uploaded = total ? Math.min(1, sent / total) : 1
    // The first upload report is forced through, so that the text changes from counts to a
    // percentage at once. With 512 of 2048 sent, the share is 0.25 and the toast shows 25%.
    redraw({ ...run, uploaded }, uploaded, run.uploaded === undefined || sent >= total)
  }
  const end = () => {
    progressByEditor.delete(ed)
    dismissToast(toast)
  }
  const done = publishLibrary(ed, draft, choices, onProgress, onUpload).then(
    (published) => {
      end()
      const lacking = missingContentMessage({ images: published.missing ?? 0, texts: 0 })
      const message = [t('Library published'), lacking].filter(Boolean).join('. ')
      if (published.recorded) showToast({ kind: 'success', message })
      else showToast({ kind: 'error', message: t("Library published, but this file couldn't record it yet") })
      return published
    },
    (error) => {
      // The entry must be gone before Retry can be pressed, or the new call would return without
      // starting.
      end()
      const again = () => void publishInBackground(ed, draft, choices, { name })
      // Retrying a conflict would send the same draft with the same base version, so the user is
      // led back to the publish dialog instead.
      const action = errorCodesOf(error).includes('conflict')
        ? { label: t('Review'), onAction: () => ed.ui.set({ publishOpen: true }) }
        : canRetryPublishing(error)
          ? { label: t('Retry'), onAction: again }
          : undefined
      showToast({ kind: 'error', message: publishErrorText(error), ...(action && { action }) })
      return null
    },
  )
  // A failed publication resolves `done` to null rather than rejecting.
  return { started: true, done }
}
