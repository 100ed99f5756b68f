import { intlLocale, t } from '../../shared/i18n/index.ts'

/** Maximum number of email addresses that a message lists. For more people it only says how many there are. */
const MAX_LISTED_EMAILS = 3

export const joinEmails = (emails: readonly string[]) => new Intl.ListFormat(intlLocale()).format(emails)

interface InvitedPerson {
  email: string | null
  /** The invited person's account, if there is one. Only set for members of teams and folders. */
  person?: { email: string } | null
  noLetter?: boolean
}

/** Returns the email addresses of invited people to whom no email was sent. */
export const emailsNotSent = (people: readonly InvitedPerson[]): string[] =>
  people.flatMap(({ noLetter, person, email }) => (noLetter && (person?.email ?? email)) || [])

/**
 * Returns the message to show after inviting people. If some of them got no email, it says how they can still find the
 * invitation: by the file's link, or in their notifications if it is for an organisation.
 */
export function sentInvitationsText(
  emails: readonly string[],
  notEmailed: readonly string[],
  invitedTo: 'file' | 'organization' = 'file',
): string {
  if (notEmailed.length > 0) {
    const who =
      notEmailed.length > MAX_LISTED_EMAILS
        ? t('{n} people', { n: notEmailed.length })
        : joinEmails(notEmailed)
    return invitedTo === 'file'
      ? t('Invited, but no email went out to {who}. Send them a link yourself.', { who })
      : t('Invited, but no email went out to {who}. They find the invitation under the bell in Mirelo.', {
          who,
        })
  }
  return emails.length === 1
    ? t('Invited {email}', { email: emails[0]! })
    : t('Invited {n} people', { n: emails.length })
}
