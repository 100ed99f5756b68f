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

/** What people read after an invitation, wherever they sent it. */
export function invitedText(emails: readonly string[], untold: readonly string[]): string {
  if (untold.length > 0)
    return t('Invited, but no email went out to {who}. Send them a link yourself.', {
      who: untold.length > MOST_NAMED ? t('{n} people', { n: untold.length }) : listOf(untold),
    })
  return emails.length === 1
    ? t('Invited {email}', { email: emails[0]! })
    : t('Invited {n} people', { n: emails.length })
}
