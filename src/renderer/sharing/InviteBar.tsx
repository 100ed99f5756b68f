/*
 * Collects email addresses and invites them to a file with one role. Typed text goes through
 * updateTypedText, which moves finished addresses into a list of chips and leaves the rest in the
 * field. Chips and remaining text are combined on each render, and that combined list is both
 * checked and sent. After sending, a toast tells who was invited and who still needs an admin's
 * approval.
 */
import { useState } from 'react'
import { isEmail, splitEmailList } from '../../shared/cloud/emails.ts'
import { t } from '../../shared/i18n/index.ts'
import { Button, IconButton, Select, showToast, TextInput, useT } from '../design/index.ts'
import { runOrShowError } from '../load-and-run.ts'
import type { FileSharing } from './file-sharing.ts'
import { joinEmails, sentInvitationsText } from './invitation-texts.ts'

/**
 * Covers four cases: nobody needs approval, everybody does, or a mix with or without addresses
 * that got no email. Only a mix where everyone invited was emailed fits into the single combined
 * sentence.
 */
function inviteResultText(
  invited: readonly string[],
  awaitingApproval: readonly string[],
  notEmailed: readonly string[],
): string {
  if (awaitingApproval.length === 0) return sentInvitationsText(invited, notEmailed)
  const asking = t('Asked an admin to approve {who}', { who: joinEmails(awaitingApproval) })
  if (invited.length === 0) return asking
  if (notEmailed.length > 0) return `${asking}. ${sentInvitationsText(invited, notEmailed)}`
  return t('Invited {who}. Asked an admin to approve {asked}.', {
    who: joinEmails(invited),
    asked: joinEmails(awaitingApproval),
  })
}

interface InviteBarProps {
  people: FileSharing
  /** Whether the email field gets the focus when it appears. */
  isFirst: boolean
}

export function InviteBar({ people: fileSharing, isFirst: focusesInput }: InviteBarProps) {
  const t = useT()
  const [emails, setEmails] = useState<readonly string[]>([])
  const [text, setText] = useState('')
  const [role, setRole] = useState<'editor' | 'viewer'>('editor')
  const [isBusy, setBusy] = useState(false)
  // Text still in the field counts too, so a single address can be invited without typing a
  // separator after it. One invalid entry disables the button for the whole list.
  const written = splitEmailList(text)
  const all = [...new Set([...emails, ...written])]
  const isValid = all.length > 0 && all.every(isEmail)

  /** Turns complete email addresses into chips, and keeps the rest in the text field. */
  const updateTypedText = (next: string) => {
    const parts = splitEmailList(next)
    // Without a separator at the end, the last part may be unfinished: an address ending in ".co"
    // could still become ".com". It stays in the field until a space, comma, semicolon or ">"
    // follows.
    const isOver = /[\s,;>]$/.test(next)
    const done = (isOver ? parts : parts.slice(0, -1)).filter(isEmail)
    if (done.length === 0) return setText(next)
    setEmails([...new Set([...emails, ...done])])
    // Invalid parts stay in the field, joined by spaces, so that the user can correct them.
    setText(parts.filter((email) => !done.includes(email)).join(' '))
  }
  const sendInvitations = async () => {
    setBusy(true)
    await runOrShowError(
      async () => {
        // `asked` holds the addresses that await approval; the others in `all` count as invited.
        const { asked, untold } = await fileSharing.invite(all, role)
        const invited = all.filter((email) => !asked.includes(email))
        showToast({ message: inviteResultText(invited, asked, untold) })
        // Reached only if the invitation succeeded. After an error, chips and text remain for
        // another try.
        setEmails([])
        setText('')
      },
      { as: (error) => t('Couldn’t invite: {error}', { error }) },
    )
    setBusy(false)
  }
  return (
    <div className="sharing-invite">
      {emails.length > 0 && (
        <ul className="sharing-chips">
          {emails.map((email) => (
            <li key={email}>
              {email}
              <IconButton
                icon="16.close"
                label={t('Remove {email}', { email })}
                tooltip={false}
                onClick={() => setEmails(emails.filter((each) => each !== email))}
              />
            </li>
          ))}
        </ul>
      )}
      <div className="sharing-invite-line">
        <TextInput
          label={t('Email')}
          placeholder={t('Add people by email')}
          size="large"
          value={text}
          onChange={updateTypedText}
          disabled={isBusy}
          autoFocus={focusesInput}
        />
        <Select
          label={t('Role of the invited')}
          size="large"
          width="hug"
          value={role}
          options={[
            { value: 'editor', label: t('can edit') },
            { value: 'viewer', label: t('can view') },
          ]}
          onChange={setRole}
        />
        <Button
          variant="primary"
          size="large"
          disabled={!isValid}
          loading={isBusy}
          onClick={() => void sendInvitations()}
        >
          {t('Invite')}
        </Button>
      </div>
    </div>
  )
}
