/*
 * Lists the tokens of the signed-in account, revokes them and creates new ones. The list is loaded
 * once into `data` and afterwards edited in place: a successful revocation removes an entry and a
 * new token is put at the front, without another request for the list. The secret itself stays in
 * the state of the dialog that requested it, while the list receives only the token's record.
 */
import { useState } from 'react'
import { TOKEN_DAYS, TOKEN_SCOPES } from '../../shared/cloud/limits.ts'
import type { TokenInfo } from '../../shared/cloud/records.ts'
import type { Answer } from '../../shared/cloud/routes.ts'
import { t as text, tp } from '../../shared/i18n/index.ts'
import { timeAgo } from '../../shared/i18n/times.ts'
import { requestAsUser } from '../account/account-request.ts'
import {
  Button,
  Checkbox,
  copyTextWithToast,
  Dialog,
  ignoreDoubleClick,
  Select,
  Switch,
  showToast,
  TextInput,
  tooltipProps,
  useNow,
  useT,
} from '../design/index.ts'
import { runOrShowError, useLoadedData } from '../load-and-run.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { formatRemainingTime } from './remaining-time.ts'
import { SettingsSection } from './SettingsSection.tsx'
import { useProfile } from './use-profile.ts'

type Scope = (typeof TOKEN_SCOPES)[number]
/**
 * The `Record` type makes the compiler demand a label for every scope in `TOKEN_SCOPES`, so a new
 * scope can't be added without one.
 */
const SCOPE_LABEL: Record<Scope, string> = {
  'files:read': 'Read files',
  'variables:read': 'Read variables',
  'variables:write': 'Change variables',
  'teams:read': 'Read teams and projects',
}

/**
 * A token counts as expired from the exact moment of `expiresAt`: if both values are 5000, the
 * text is "Expired"; with `expiresAt` at 5001, it still has 1 left. Null means that it has no end.
 */
function expiryText(expiresAt: number | null, now: number): string {
  if (expiresAt === null) return text('Never expires')
  return expiresAt <= now
    ? text('Expired')
    : text('Expires in {time}', { time: formatRemainingTime(expiresAt - now) })
}

/** Whether files can be opened in the background to handle API requests. Only the desktop application can do that. */
const canOpenInBackground = () => Boolean(window.quorix)

/** Lists the account's personal access tokens, with which programs can read its files over the API. */
export function AccessTokens() {
  const t = useT()
  const { data, error, setData, load } = useLoadedData(() =>
    requestAsUser<Answer<'GET /me/tokens'>>('GET', '/me/tokens'),
  )
  const [making, setMaking] = useState(false)
  const { profile, save } = useProfile()
  const now = useNow()
  // The entry leaves the list only after the request has succeeded; on failure it stays. The
  // updater works from the latest list, so two revocations that overlap don't bring back each
  // other's entries.
  const revoke = async (id: string) => {
    if (await runOrShowError(() => requestAsUser('DELETE', `/me/tokens/${id}`)))
      setData((last) => last && { tokens: last.tokens.filter((each) => each.id !== id) })
  }
  // Until `data` arrives, the list is replaced by a loading or error display and new tokens can't
  // be requested. An account without tokens simply gets no list. The switch for background opening
  // counts a missing preference as on, since only an explicit false turns it off.
  return (
    <SettingsSection title={t('Personal access tokens')} name="tokens">
      <p>
        {t(
          "Personal access tokens allow you to access your own data via the API. Do not give out your personal access tokens to anybody who you don't want to access your files.",
        )}
      </p>
      {!data && <LoadingOrError error={error} onRetry={load} />}
      {data && data.tokens.length > 0 && (
        <ul className="settings-list" aria-label={t('Personal access tokens')}>
          {data.tokens.map(({ id, description, scopes, lastUsedAt, expiresAt }) => (
            <li key={id} data-token={id}>
              <div {...tooltipProps(scopes.join(', '))}>
                <b>{description}</b>
                <span>
                  {lastUsedAt === null
                    ? t('Never used')
                    : t('Last used {time}', { time: timeAgo(lastUsedAt, now) })}
                  {' · '}
                  {expiryText(expiresAt, now)}
                </span>
              </div>
              <Button
                aria-label={`${t('Revoke access')}: ${description}`}
                onClick={ignoreDoubleClick(() => void revoke(id))}
              >
                {t('Revoke access')}
              </Button>
            </li>
          ))}
        </ul>
      )}
      {canOpenInBackground() && profile && (
        <Switch
          showLabel
          label={t('Open my files unseen on this computer when a program asks for them')}
          checked={profile.prefs.restHelper !== false}
          onChange={(restHelper) => void save({ prefs: { restHelper } })}
        />
      )}
      <div className="settings-actions">
        <Button data-new-token-link="" disabled={!data} onClick={() => setMaking(true)}>
          {t('Generate new token')}
        </Button>
      </div>
      {making && (
        <GenerateTokenDialog
          onMade={(made) => setData((last) => ({ tokens: [made, ...(last?.tokens ?? [])] }))}
          onClose={() => setMaking(false)}
        />
      )}
    </SettingsSection>
  )
}

/**
 * Has two stages in one component: the form, and after success the dialog with the token. The
 * parent keeps it mounted until `onClose`, so adding the new record to the list doesn't end the
 * second stage.
 */
function GenerateTokenDialog({
  onMade,
  onClose,
}: {
  onMade: (made: TokenInfo) => void
  onClose: () => void
}) {
  const t = useT()
  const [typed, setTyped] = useState('')
  // The type admits only values from `TOKEN_DAYS`, so 30 has to remain among them for this default
  // to compile.
  const [days, setDays] = useState<(typeof TOKEN_DAYS)[number]>(30)
  const [scopes, setScopes] = useState<readonly Scope[]>(['files:read'])
  const [busy, setBusy] = useState(false)
  // The only place where this component keeps the secret. Closing the dialog unmounts it and the
  // value is gone.
  const [token, setToken] = useState<string | null>(null)
  // Stands after all the hooks, so the number of hooks is the same in both stages.
  if (token !== null) return <CopyTokenDialog token={token} onClose={onClose} />

  // The trimmed text is both checked and sent, so a description of nothing but spaces keeps the
  // button disabled.
  const description = typed.trim()
  const make = async () => {
    // While the request runs, Cancel is disabled and the dialog has no close handler. Otherwise it
    // could disappear before the new token has been shown.
    setBusy(true)
    try {
      const body = { description, scopes, expiresInDays: days }
      const made = await requestAsUser<Answer<'POST /me/tokens'>>('POST', '/me/tokens', body)
      // The list gets the record first, then the token switches this dialog to its second stage.
      onMade(made.info)
      setToken(made.token)
    } catch (reason) {
      // The form stays open with everything the user entered, so the request can be tried again.
      showToast({ kind: 'error', message: (reason as Error).message })
    }
    // Reached after success and after failure, because the catch block doesn't rethrow.
    setBusy(false)
  }
  // The menu works with strings, so 30 is offered as "30" and looked up again in `TOKEN_DAYS` when
  // chosen. Each checkbox change rebuilds the scopes by filtering `TOKEN_SCOPES`, which keeps
  // their order fixed and rules out duplicates. Starting from `files:read`, ticking `teams:read`
  // gives both, and unticking `files:read` then leaves `teams:read`. With no scope left, the token
  // can't be generated.
  return (
    <Dialog
      open
      title={t('Generate new token')}
      onClose={busy ? undefined : onClose}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            {t('Cancel')}
          </Button>
          <Button
            variant="primary"
            disabled={!description || scopes.length === 0}
            loading={busy}
            onClick={() => void make()}
          >
            {t('Generate token')}
          </Button>
        </>
      }
    >
      <div className="settings-form">
        <TextInput
          size="large"
          label={t('What is it for?')}
          placeholder={t('What is it for?')}
          maxLength={200}
          value={typed}
          onChange={setTyped}
          autoFocus
        />
        <Select
          size="large"
          label={t('Expiration')}
          value={String(days)}
          options={TOKEN_DAYS.map((each) => ({
            value: String(each),
            label: tp(each, '{n} day', '{n} days'),
          }))}
          onChange={(choice) => setDays(TOKEN_DAYS.find((each) => String(each) === choice) ?? 30)}
        />
        {TOKEN_SCOPES.map((scope) => (
          <Checkbox
            key={scope}
            label={t(SCOPE_LABEL[scope])}
            checked={scopes.includes(scope)}
            onChange={(isOn) =>
              setScopes(TOKEN_SCOPES.filter((each) => (each === scope ? isOn : scopes.includes(each))))
            }
          />
        ))}
      </div>
    </Dialog>
  )
}

/** Shows a new token. It is shown only once, so only the "Done" button closes the dialog. */
function CopyTokenDialog({ token, onClose }: { token: string; onClose: () => void }) {
  const t = useT()
  // The dialog gets no `onClose` of its own; the handler is attached to the "Done" button alone.
  // Copying leaves the dialog open, so the token can still be read or copied again.
  return (
    <Dialog
      open
      title={t('Copy your token')}
      footer={
        <>
          <Button onClick={() => void copyTextWithToast(token)}>{t('Copy')}</Button>
          <Button variant="primary" onClick={onClose}>
            {t('Done')}
          </Button>
        </>
      }
    >
      <div className="settings-form">
        <p>{t('Keep it somewhere safe. It won’t be shown again.')}</p>
        <code className="settings-key" data-new-token="">
          {token}
        </code>
      </div>
    </Dialog>
  )
}
