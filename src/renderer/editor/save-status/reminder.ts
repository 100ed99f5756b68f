import { t } from '../../../shared/i18n/index.ts'
import { plainReason } from '../../../shared/store/index.ts'
import { showToast } from '../../design/index.ts'
import { keep, kept } from '../../kept.ts'
import type { EditorController } from '../controller/controller.ts'
import { SAVE_STATUS, saveStatusOf } from './tracker.ts'

const REMINDER_KEY = 'mirelo-save-reminder'
const REMINDER_PREFIXES = ['All good.', 'Already done.', 'Nothing to worry about.', 'We’ve got it.']

/** `reason` is an error's own text. */
export const unsavedText = (reason: string): string =>
  t("Your latest changes aren't saved: {reason}", { reason: t(plainReason(reason)) })

/** What to answer somebody who saves by hand; nothing when they were told a short while ago. */
export function reminderText(
  state: { offline: boolean; unsaved: boolean; refused?: string | null },
  lastShown: number | null,
  now: number,
  pick: () => number = Math.random,
): string | undefined {
  if (state.refused) return unsavedText(state.refused)
  if (state.offline)
    return t("You're offline. Your changes are saved on this computer and sent when you're back online.")
  if (state.unsaved) return t('Your latest changes are still being saved.')
  if (lastShown !== null && now - lastShown < SAVE_STATUS.reminderEveryMs) return undefined
  const at = Math.min(Math.floor(pick() * REMINDER_PREFIXES.length), REMINDER_PREFIXES.length - 1)
  return `${t(REMINDER_PREFIXES[at] as string)}  ${t("You don't need to save. Your changes are saved as you go.")}`
}

function lastReminder(): number | null {
  const stored = kept(REMINDER_KEY)
  const time = stored ? Number(stored) : Number.NaN
  return Number.isFinite(time) ? time : null
}

/** Tells somebody who saves by hand how their changes stand. */
function saveReminder(ed: EditorController): void {
  const tracker = saveStatusOf(ed)
  // a tracker that nobody listens to stands still
  const off = tracker.subscribe(() => {})
  // and one that somebody listens to may have looked last before the changes got through
  tracker.poll()
  const { icon, unsaved, refused } = tracker.state
  off()
  const offline = icon === 'offline'
  const now = Date.now()
  const message = reminderText({ offline, unsaved, refused }, lastReminder(), now)
  if (!message) return
  if (!offline && !unsaved) keep(REMINDER_KEY, String(now))
  showToast({ message })
}

/** A store that doesn't answer isn't waited for longer than this, in ms. */
const SAVE_PATIENCE_MS = 500

/** The Save command: everything pending is stored now, then the user hears how it stands. */
export async function save(ed: EditorController): Promise<void> {
  const patience = new Promise((resolve) => setTimeout(resolve, SAVE_PATIENCE_MS))
  // a failure shows in the status that the reminder reads
  await Promise.race([ed.flush('save').catch(() => {}), patience])
  if (!ed.engine.destroyed) saveReminder(ed)
}
