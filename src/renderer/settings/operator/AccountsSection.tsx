/*
 * Shows a searchable, paged list of accounts, where an operator can suspend an account, lift a
 * suspension or open the dialog for its limits. A search replaces the list, while "Show more"
 * appends the page that follows the stored cursor. Both number their requests with a shared
 * counter, so that a late answer to an outdated request is dropped. After a change to one account
 * the list isn't loaded again: the account in the server's answer takes the place of the one with
 * the same id.
 */
import { useEffect, useRef, useState } from 'react'
import type { Account } from '../../../shared/cloud/records.ts'
import type { Answer } from '../../../shared/cloud/routes.ts'
import { tp } from '../../../shared/i18n/index.ts'
import { requestAsUser } from '../../account/account-request.ts'
import { Banner, Button, SearchField, Spinner, useT } from '../../design/index.ts'
import { formatBytes } from '../../transfers/texts.ts'
import { SettingsSection } from '../SettingsSection.tsx'
import { QuotaDialog, SuspendDialog } from './dialogs.tsx'
import { sendChangeOrShowError } from './send-change.ts'

type Page = Answer<'GET /operator/accounts'>
interface LoadedAccounts {
  /** The text that was searched for. "Show more" continues this search, even if the search field has changed. */
  text: string
  /**
   * The pages loaded so far for `text`, in the order in which they were requested.
   */
  accounts: Account[]
  /**
   * Marks where the next page starts. Null means that there is nothing more to load, which hides
   * "Show more".
   */
  cursor: string | null
}

/**
 * Encodes a text for a URL, including some characters that `encodeURIComponent` leaves unchanged.
 * `isAllowedAccountRequest` would otherwise reject the request.
 */
const encodeQueryValue = (text: string) =>
  encodeURIComponent(text).replace(/[!'()*~]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)

/** Lists the accounts on the server, so that operators can suspend them or change their limits. */
export function AccountsSection() {
  const t = useT()
  // The untrimmed content of the search field. It can differ from `shown.text` until a search has
  // been answered.
  const [text, setText] = useState('')
  // Null until the first answer arrives. Together with an empty `note`, that shows the spinner.
  const [shown, setShown] = useState<LoadedAccounts | null>(null)
  // The message of the latest failed request. A list loaded earlier stays visible below it, and
  // the next successful load clears it.
  const [note, setNote] = useState<string | null>(null)
  // Holds the account as it was when its button was clicked. `replace` updates the list but not
  // this object.
  const [dialog, setDialog] = useState<{ kind: 'suspend' | 'quota'; account: Account } | null>(null)
  // The number of the latest request. It is a ref because `load` must read the current value after
  // waiting, not the one from the render in which it was created.
  const asked = useRef(0)

  // Starts a new list, or continues `after` from its cursor. `wanted` must then be the text that
  // `after` was loaded with, or the results of two searches would be mixed.
  const load = async (wanted: string, after?: LoadedAccounts) => {
    // If a search takes turn 2 and another takes turn 3 before the first is answered, the first
    // finds 2 !== 3 and leaves the newer results alone.
    const turn = ++asked.current
    const more = after?.cursor ? `&cursor=${encodeQueryValue(after.cursor)}` : ''
    try {
      const page = await requestAsUser<Page>(
        'GET',
        `/operator/accounts?text=${encodeQueryValue(wanted)}${more}`,
      )
      // ignore the response if another search has started since
      if (turn !== asked.current) return
      setShown({
        text: wanted,
        accounts: [...(after?.accounts ?? []), ...page.accounts],
        cursor: page.cursor,
      })
      setNote(null)
    } catch (reason) {
      // An outdated request's failure is ignored too, as its message would otherwise appear above
      // the results of a newer search.
      if (turn === asked.current) setNote((reason as Error).message)
    }
  }
  useEffect(() => {
    void load('')
    return () => {
      // Makes pending requests outdated when the section is removed, so that their answers no
      // longer set any state.
      asked.current++
    }
    // runs only once, to list all accounts at first
  }, [])

  // Works on the latest list, since a search may have finished while a dialog was open. An account
  // that is no longer listed changes nothing, and the order and cursor stay the same.
  const replace = (account: Account) =>
    setShown(
      (last) =>
        last && { ...last, accounts: last.accounts.map((each) => (each.id === account.id ? account : each)) },
    )
  const unsuspend = async ({ id }: Account) => {
    const answer = await sendChangeOrShowError<{ account: Account }>(
      'POST',
      `/operator/accounts/${id}/unsuspend`,
    )
    if (answer) replace(answer.account)
  }
  const close = () => setDialog(null)
  // Trimmed as in `onBlur`, so that spaces added around the text don't start another search when
  // the field loses focus.
  const search = () => void load(text.trim())
  return (
    <SettingsSection title={t('Accounts')} name="accounts">
      <div className="settings-line">
        <SearchField
          size="large"
          aria-label={t('Search accounts')}
          placeholder={t('Search accounts')}
          value={text}
          data-operator-search=""
          onChange={setText}
          onSubmit={search}
          onBlur={() => text.trim() !== shown?.text && search()}
        />
        <Button size="large" onClick={search}>
          {t('Search')}
        </Button>
      </div>
      {note && <Banner tone="danger">{note}</Banner>}
      {!shown && !note && <Spinner />}
      {shown && shown.accounts.length === 0 && <p className="settings-quiet">{t('No accounts')}</p>}
      {shown && shown.accounts.length > 0 && (
        <ul className="settings-list" aria-label={t('Accounts')} data-operator-accounts="">
          {shown.accounts.map((account) => (
            <li
              key={account.id}
              data-operator-account={account.id}
              data-suspended={account.suspendedAt === null ? undefined : ''}
            >
              <div>
                <b>{[account.name, account.email].filter(Boolean).join(' · ')}</b>
                <span>{usageText(account, t)}</span>
                {account.suspendedAt !== null && (
                  <span className="settings-failure">
                    {account.suspendedReason
                      ? t('Suspended: {reason}', { reason: account.suspendedReason })
                      : t('Suspended')}
                  </span>
                )}
              </div>
              <Button
                variant="link"
                data-operator-quota=""
                onClick={() => setDialog({ kind: 'quota', account })}
              >
                {t('Quota…')}
              </Button>
              {account.operator ? (
                <span className="settings-quiet">{t('Operator')}</span>
              ) : account.suspendedAt !== null ? (
                <Button variant="link" data-operator-unsuspend="" onClick={() => void unsuspend(account)}>
                  {t('Unsuspend')}
                </Button>
              ) : (
                <Button
                  variant="link"
                  className="settings-danger"
                  data-operator-suspend=""
                  onClick={() => setDialog({ kind: 'suspend', account })}
                >
                  {t('Suspend')}
                </Button>
              )}
            </li>
          ))}
        </ul>
      )}
      {shown?.cursor && (
        <div className="settings-actions">
          <Button variant="link" data-operator-more="" onClick={() => void load(shown.text, shown)}>
            {t('Show more')}
          </Button>
        </div>
      )}
      {dialog?.kind === 'suspend' && (
        <SuspendDialog account={dialog.account} onClose={close} onDone={replace} />
      )}
      {dialog?.kind === 'quota' && <QuotaDialog account={dialog.account} onClose={close} onDone={replace} />}
    </SettingsSection>
  )
}

/** Summarises what an account uses, such as "3 files · 12 MB · 1 preview · 0 orgs". */
const usageText = (account: Account, t: ReturnType<typeof useT>): string =>
  [
    tp(account.sharedFiles, '{n} file', '{n} files'),
    formatBytes(account.storageBytes),
    tp(account.previews, '{n} preview', '{n} previews'),
    tp(account.orgsCreated, '{n} org', '{n} orgs'),
    ...(Object.keys(account.overrides).length > 0 ? [t('custom limits')] : []),
  ].join(' · ')
