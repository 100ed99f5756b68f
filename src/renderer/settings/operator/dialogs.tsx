/*
 * Provides the dialogs with which an operator suspends an account or changes its limits. Both send
 * a POST request for the account, then pass the account from the server's answer to `onDone`, so
 * that the caller can update its list without loading it again. If there is no answer, the dialog
 * stays open with what was entered. Limits are kept in bytes or plain numbers, and converted only
 * for the input field and for display.
 */
import { useState } from 'react'
import type { Account } from '../../../shared/cloud/records.ts'
import { Button, Dialog, Select, showToast, TextInput, useT } from '../../design/index.ts'
import {
  ACCOUNT_QUOTA_KINDS,
  type AccountQuota,
  DEFAULT_QUOTA_LIMITS,
  formatLimit,
  isByteQuota,
  limitInputText,
  MB,
  QUOTA_LABEL,
} from './quotas.ts'
import { sendChangeOrShowError } from './send-change.ts'

interface AccountDialogProps {
  /**
   * The account as it was when the dialog was opened.
   */
  account: Account
  onClose: () => void
  /**
   * Receives the account as the server returned it, after each successful change.
   */
  onDone: (account: Account) => void
}

export function SuspendDialog({ account, onClose, onDone }: AccountDialogProps) {
  const t = useT()
  const [text, setText] = useState('')
  const [busy, setBusy] = useState(false)
  // A reason made up only of spaces counts as none, and the request body is then an empty object.
  const reason = text.trim()
  const suspend = async () => {
    setBusy(true)
    const path = `/operator/accounts/${account.id}/suspend`
    const answer = await sendChangeOrShowError<{ account: Account }>('POST', path, reason ? { reason } : {})
    // Reset before the answer is checked, so that the button can be used again after a failure.
    setBusy(false)
    if (!answer) return
    onDone(answer.account)
    onClose()
  }
  return (
    <Dialog
      open
      size="medium"
      title={t('Suspend account')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Cancel')}</Button>
          <Button
            variant="destructive"
            loading={busy}
            data-operator-suspend-confirm=""
            onClick={() => void suspend()}
          >
            {t('Suspend')}
          </Button>
        </>
      }
    >
      <div className="settings-form">
        <p>
          {t(
            '{email} will be logged out everywhere and can’t log in or use the server until you unsuspend the account. Its files and previews stay, but aren’t served.',
            { email: account.email },
          )}
        </p>
        <span>{t('Reason (only you see it)')}</span>
        <TextInput
          size="large"
          label={t('Reason')}
          placeholder={t('Optional')}
          value={text}
          maxLength={500}
          onChange={setText}
        />
      </div>
    </Dialog>
  )
}

/** Sets an account's limits. The dialog stays open after saving, so that several limits can be set. */
export function QuotaDialog({ account: initialAccount, onClose, onDone }: AccountDialogProps) {
  const t = useT()
  // A copy that follows the server's answers. The prop stays as it was on opening, so reading
  // limits from it would show old values after the first save.
  const [account, setAccount] = useState(initialAccount)
  const [kind, setKind] = useState<AccountQuota>('storage_bytes')
  const standard = DEFAULT_QUOTA_LIMITS[kind]
  // Undefined if the default applies. An override of 0 is a real limit, and `??` keeps it.
  const override = account.overrides[kind]
  const [text, setText] = useState(limitInputText(kind, override ?? standard))
  // Tells which button is waiting. Either value disables "Use default", while "Save" shows its
  // progress for 'save' and is disabled for 'reset'.
  const [busy, setBusy] = useState<'save' | 'reset' | null>(null)
  // Kind and text must change together, since the kind decides the unit of the text. If a storage
  // limit of 2_000_000 bytes is shown as "2" and only the kind changed to previews, the field
  // would mean 2 previews.
  const choose = (next: AccountQuota) => {
    setKind(next)
    setText(limitInputText(next, account.overrides[next] ?? DEFAULT_QUOTA_LIMITS[next]))
  }
  // Null removes the override. Otherwise the limit is already converted: "5" arrives as 5_000_000
  // for storage, but as 5 for previews.
  const save = async (limit: number | null) => {
    setBusy(limit === null ? 'reset' : 'save')
    const path = `/operator/accounts/${account.id}/quota`
    const answer = await sendChangeOrShowError<{ account: Account }>('POST', path, { kind, limit })
    setBusy(null)
    if (!answer) return
    setAccount(answer.account)
    // Shows what the server has stored, not what was typed. After a reset the override is gone, so
    // the default fills the field.
    setText(limitInputText(kind, answer.account.overrides[kind] ?? standard))
    onDone(answer.account)
    showToast({ message: limit === null ? t('Back to the default limit') : t('Limit saved') })
  }
  // Describes the limit in force, so it doesn't change while a new value is being typed.
  const now = formatLimit(kind, override ?? standard)
  return (
    <Dialog
      open
      size="medium"
      title={t('Limits for {email}', { email: account.email })}
      onClose={onClose}
      footer={
        <>
          <Button
            disabled={override === undefined || busy !== null}
            data-operator-quota-reset=""
            onClick={() => void save(null)}
          >
            {t('Use default')}
          </Button>
          <Button
            variant="primary"
            disabled={text === '' || busy === 'reset'}
            loading={busy === 'save'}
            data-operator-quota-save=""
            onClick={() => void save(Number(text) * (isByteQuota(kind) ? MB : 1))}
          >
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="settings-form">
        <div className="settings-pair" data-operator-quota-kind="">
          <span>{t('Limit')}</span>
          <Select
            label={t('Limit')}
            size="large"
            value={kind}
            options={ACCOUNT_QUOTA_KINDS.map((value) => ({ value, label: t(QUOTA_LABEL[value]) }))}
            onChange={choose}
          />
        </div>
        <div className="settings-pair">
          <span>{isByteQuota(kind) ? t('Megabytes') : t('Number')}</span>
          <TextInput
            size="large"
            label={t('Value')}
            value={text}
            maxLength={12}
            invalid={text === ''}
            data-operator-quota-value=""
            onChange={(next) => setText(next.replace(/\D/g, ''))}
          />
        </div>
        <p className="settings-quiet">
          {override === undefined
            ? t('Now {value} (the default)', { value: now })
            : t('Now {value} (default {default})', { value: now, default: formatLimit(kind, standard) })}
        </p>
      </div>
    </Dialog>
  )
}
