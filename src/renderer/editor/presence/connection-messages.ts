/*
 * Turns a problem code into translated text and two flags that tell the caller how to present it.
 * Each case starts from one of two helpers, which fix the usual pairing of the flags, and two
 * cases then override one flag. For problems that can hold up saving, `hasUnsavedChanges` chooses
 * between a text about the fate of the changes and one about access or working together. Nothing
 * is stored or shown here, so the same arguments select the same case each time.
 */
import { COUNTS } from '../../../shared/cloud/limits.ts'
import { t } from '../../../shared/i18n/index.ts'

interface ConnectionMessage {
  message: string
  /**
   * Independent of `sticky`: a decoding failure is an error that doesn't stay, and the change to a
   * viewer stays without being an error.
   */
  error: boolean
  /** Whether the message stays until the user closes it. */
  sticky: boolean
}

const errorMessage = (message: string): ConnectionMessage => ({ message, error: true, sticky: true })
const infoMessage = (message: string): ConnectionMessage => ({ message, error: false, sticky: false })

/**
 * Returns the message to show for a problem with the user's connection to a shared file. `hasUnsavedChanges` says
 * whether the user has changes that haven't reached the service yet. Returns null if `problem` needs no message.
 */
export function connectionProblemMessage(
  problem: string,
  hasUnsavedChanges: boolean,
): ConnectionMessage | null {
  // `problem` is a plain string, so the compiler doesn't report a misspelled or forgotten case;
  // such a code ends at the `null` below.
  switch (problem) {
    case 'too-many-connections':
      return errorMessage(
        hasUnsavedChanges
          ? t(
              'Changes can’t be saved: there are too many people in this file. They’re kept on this computer and saved when there’s room.',
            )
          : t('Too many people are in this file. You’ll join it when there’s room.'),
      )
    // Unlike the other texts about unsaved changes, this one promises no later saving, only that
    // the changes remain in the user's drafts.
    case 'invalid-permissions':
      return errorMessage(
        hasUnsavedChanges
          ? t(
              'Changes can’t be saved: someone revoked your access to this file. They’re kept in this copy, in your drafts.',
            )
          : t('Someone revoked access to the file you had open. Ask the owner for access to open it again.'),
      )
    case 'client-too-old':
      return errorMessage(
        hasUnsavedChanges
          ? t(
              'Changes can’t be saved: the app is out of date. Update it to save them; they’re kept on this computer.',
            )
          : t('The app is out of date for this file. Update it to keep working together.'),
      )
    case 'service-too-old':
      return errorMessage(
        hasUnsavedChanges
          ? t(
              'Changes can’t be saved: the service is out of date. They’re kept on this computer and saved once it’s updated.',
            )
          : t('The service is out of date for this app. You can work together once it’s updated.'),
      )
    // `sticky` must come after the spread, because the later property wins; placed before it, the
    // `true` from `errorMessage` would remain.
    case 'message-decode-failure':
      return {
        ...errorMessage(
          hasUnsavedChanges
            ? t('Experiencing server issues. Your changes are kept and sent again.')
            : t('Experiencing server issues.'),
        ),
        sticky: false,
      }
    // Starts as an information message with `sticky: false`, then becomes sticky through the
    // override after the spread. `{n}` is filled from `COUNTS.editors` in both texts, so they
    // follow a changed limit.
    case 'converted-to-viewer':
      return {
        ...infoMessage(
          hasUnsavedChanges
            ? t(
                'You’ve been converted to a viewer with a hidden cursor: this file has reached {n} editors at a time. Your changes are kept and saved when you can edit again.',
                { n: COUNTS.editors },
              )
            : t(
                'You’ve been converted to a viewer with a hidden cursor: this file has reached {n} editors at a time.',
                { n: COUNTS.editors },
              ),
        ),
        sticky: true,
      }
    // From here on the cases concern only the visibility of the cursor, so `hasUnsavedChanges` has
    // no effect on them.
    case 'cursor-hidden':
      return infoMessage(
        t('Your cursor has been hidden from other users: this file shows {n} cursors at most.', {
          n: COUNTS.cursors,
        }),
      )
    case 'cursor-visible-observed':
      return infoMessage(t('Your cursor is now visible to others as someone is observing you'))
    case 'cursor-visible-left':
      return infoMessage(t('Your cursor is now visible to others as users have left the file'))
  }
  return null
}
