/*
 * Lets an operator choose who may sign up, and edit the list of emails that may do so without
 * being invited. Changing the mode, adding an email and removing one all go through `save`, which
 * sends a PATCH request. The server's answer holds the complete settings and replaces the loaded
 * ones. Nothing changes on screen before that answer, so a failed change leaves the earlier
 * settings in place.
 */
import { useState } from 'react'
import { SIGNUP_MODES } from '../../../shared/cloud/limits.ts'
import type { SignupSettings } from '../../../shared/cloud/records.ts'
import { tp } from '../../../shared/i18n/index.ts'
import { requestAsUser } from '../../account/account-request.ts'
import { Button, ignoreDoubleClick, Select, TextInput, useT } from '../../design/index.ts'
import { useLoadedData } from '../../load-and-run.ts'
import { formatBytes } from '../../transfers/texts.ts'
import { LoadingOrError } from '../LoadingOrError.tsx'
import { SettingsSection } from '../SettingsSection.tsx'
import { sendChangeOrShowError } from './send-change.ts'

/**
 * These texts are translated where they are rendered, not here, because `t` comes from a hook. The
 * `Record` type requires a label for each mode, so a new mode doesn't compile without one.
 */
const SIGNUP_MODE_LABEL: Record<SignupSettings['signupMode'], string> = {
  open: 'Anyone',
  invite: 'Invited people',
  closed: 'Nobody',
}

/**
 * The body of a change. The calls below send one field at a time: `allow` adds a single email and
 * `disallow` removes one, while the answer contains the whole `allowlist`.
 */
type Change = Partial<Pick<SignupSettings, 'signupMode'> & { allow: string; disallow: string }>

/** Sets who can create an account on the server. */
export function SignupSection() {
  const t = useT()
  const { data, error, setData, load } = useLoadedData(() =>
    requestAsUser<SignupSettings>('GET', '/operator/settings'),
  )
  // The email being typed. It is separate from the loaded settings, so an answer to another change
  // doesn't overwrite it.
  const [email, setEmail] = useState('')
  // Returns whether the server accepted the change, which tells `allow` if it may clear the field.
  // The menu shows `data.signupMode`, so it keeps the old mode until `setData` runs.
  const save = async (wanted: Change) => {
    const answer = await sendChangeOrShowError<SignupSettings>('PATCH', '/operator/settings', wanted)
    if (answer) setData(answer)
    return answer !== undefined
  }
  // The button is disabled while the field is blank, but Enter also leads here, so the text is
  // checked again. If saving fails, it stays in the field for another try.
  const allow = async () => {
    if (email.trim() && (await save({ allow: email.trim() }))) setEmail('')
  }
  return (
    <SettingsSection title={t('Sign-up')} name="signup">
      <p>
        {t(
          'Who can create an account on this server. Existing accounts can always log in unless they are suspended.',
        )}
      </p>
      {data ? (
        <>
          <span className="settings-mark" data-operator-signup-mode="">
            <Select
              label={t('Sign-up')}
              size="large"
              width={200}
              value={data.signupMode}
              options={SIGNUP_MODES.map((mode) => ({ value: mode, label: t(SIGNUP_MODE_LABEL[mode]) }))}
              onChange={(signupMode) => void save({ signupMode })}
            />
          </span>
          <p className="settings-quiet">
            {tp(data.accounts, '{n} account · {size} stored', '{n} accounts · {size} stored', {
              size: formatBytes(data.serverStorageBytes),
            })}
          </p>
          <h4>{t('Allowlist')}</h4>
          <p className="settings-quiet">
            {t(
              'With “{mode}”, these emails can sign up too, besides people invited to a file or an organization.',
              { mode: t(SIGNUP_MODE_LABEL.invite) },
            )}
          </p>
          <div className="settings-line">
            <TextInput
              size="large"
              label={t('Email')}
              placeholder={t('Email')}
              value={email}
              maxLength={254}
              data-operator-allow-email=""
              onChange={setEmail}
              onExit={(reason) => reason === 'enter' && void allow()}
            />
            <Button
              size="large"
              data-operator-allow=""
              disabled={email.trim() === ''}
              onClick={() => void allow()}
            >
              {t('Allow')}
            </Button>
          </div>
          {data.allowlist.length > 0 && (
            <ul className="settings-list" aria-label={t('Allowlist')}>
              {data.allowlist.map((address) => (
                <li key={address} data-operator-allowed={address}>
                  <div>
                    <b>{address}</b>
                  </div>
                  <Button
                    variant="link"
                    className="settings-danger"
                    aria-label={t('Remove {name}', { name: address })}
                    onClick={ignoreDoubleClick(() => void save({ disallow: address }))}
                  >
                    {t('Remove')}
                  </Button>
                </li>
              ))}
            </ul>
          )}
        </>
      ) : (
        <LoadingOrError error={error} onRetry={load} />
      )}
    </SettingsSection>
  )
}
