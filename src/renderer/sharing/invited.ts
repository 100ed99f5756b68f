import { intlLocale, t } from '../../shared/i18n/index.ts'

/** More addresses than these would fill the message. */
const MOST_NAMED = 3

export const listOf = (emails: readonly string[]) => new Intl.ListFormat(intlLocale()).format(emails)

interface Invited {
  email: string | null
  /** Who has an account, in teams and folders. */
  person?: { email: string } | null
  noLetter?: boolean
}

/** Addresses of those whom no letter tells that they are invited. */
export const untoldOf = (people: readonly Invited[]): string[] =>
  people.flatMap(({ noLetter, person, email }) => (noLetter && (person?.email ?? email)) || [])

/** What people read after an invitation. Only a file has a link to send: what an organisation gives waits in the bell. */
export function invitedText(
  emails: readonly string[],
  untold: readonly string[],
  to: 'file' | 'organization' = 'file',
): string {
  if (untold.length > 0) {
    const who = untold.length > MOST_NAMED ? t('{n} people', { n: untold.length }) : listOf(untold)
    return to === 'file'
      ? t('Invited, but no email went out to {who}. Send them a link yourself.', { who })
      : t('Invited, but no email went out to {who}. They find the invitation under the bell in Mirelo.', {
          who,
        })
  }
  return emails.length === 1
    ? t('Invited {email}', { email: emails[0]! })
    : t('Invited {n} people', { n: emails.length })
}
