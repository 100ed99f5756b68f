import { t } from '../../../shared/i18n/index.ts'
import { explainSystemError } from '../../../shared/store/index.ts'
import { showToast } from '../../design/index.ts'
import { readDeviceValue, writeDeviceValue } from '../../device-storage.ts'
import type { EditorController } from '../controller/controller.ts'
import { SAVE_STATUS, saveStatusOf } from './tracker.ts'

const REMINDER_KEY = 'mirelo-save-reminder'
const REMINDER_PREFIXES = ['All good.', 'Already done.', 'Nothing to worry about.', 'We’ve got it.']

/** Returns the message that changes aren't saved. `reason` is the text of the error that prevents it. */
export const unsavedChangesText = (reason: string): string =>
  t("Your latest changes aren't saved: {reason}", { reason: t(explainSystemError(reason)) })

/**
 * Returns the message to show when the user runs the Save command. Changes are saved automatically, so the message only
 * reports the status. Returns undefined if everything is saved and the user has seen this message within the last ten
 * minutes.
 */
export function saveStatusMessage(
  state: { offline: boolean; unsaved: boolean; refused?: string | null },
  lastShownAt: number | null,
  now: number,
  random: () => number = Math.random,
): string | undefined {
  if (state.refused) return unsavedChangesText(state.refused)
  if (state.offline)
    return t("You're offline. Your changes are saved on this computer and sent when you're back online.")
  if (state.unsaved) return t('Your latest changes are still being saved.')
  if (lastShownAt !== null && now - lastShownAt < SAVE_STATUS.reminderEveryMs) return undefined
  const at = Math.min(Math.floor(random() * REMINDER_PREFIXES.length), REMINDER_PREFIXES.length - 1)
  return `${t(REMINDER_PREFIXES[at] as string)}  ${t("You don't need to save. Your changes are saved as you go.")}`
}

function readLastReminderTime(): number | null {
  const stored = readDeviceValue(REMINDER_KEY)
  const time = stored ? Number(stored) : Number.NaN
  return Number.isFinite(time) ? time : null
}

function showSaveStatusToast(ed: EditorController): void {
  const tracker = saveStatusOf(ed)
  // subscribe to the tracker, because it only updates its status while it has a listener
  const off = tracker.subscribe(() => {})
  // check again, because the status may be from a moment before the changes were saved
  tracker.refreshFromSource()
  const { icon, unsaved, refused } = tracker.state
  off()
  const offline = icon === 'offline'
  const now = Date.now()
  const message = saveStatusMessage({ offline, unsaved, refused }, readLastReminderTime(), now)
  if (!message) return
  if (!offline && !unsaved) writeDeviceValue(REMINDER_KEY, String(now))
  showToast({ message })
}

/** How long the Save command waits for the store before it shows the status, in ms. */
const SAVE_TIMEOUT_MS = 500

/** Runs the Save command: saves all pending changes at once, then shows the user whether that worked. */
export async function runSaveCommand(ed: EditorController): Promise<void> {
  const patience = new Promise((resolve) => setTimeout(resolve, SAVE_TIMEOUT_MS))
  // ignore errors here, because they are part of the status that is shown next
  await Promise.race([ed.flush('save').catch(() => {}), patience])
  if (!ed.engine.destroyed) showSaveStatusToast(ed)
}
