/*
 * Shows the two-factor status and opens one dialog at a time to enable it, disable it or
 * regenerate recovery codes. The loaded status decides which buttons appear, and the chosen action
 * decides which dialog is mounted. Both dialogs share one form hook that sends the typed code and
 * keeps the error text. Enabling and regenerating end on a dialog with the new recovery codes;
 * closing any of the dialogs loads the status again.
 */
import { useState } from 'react'
import { tp } from '../../shared/i18n/index.ts'
import { Banner, Button, Dialog, Spinner, showToast, TextInput, useT } from '../design/index.ts'
import { useLoadedData } from '../load-and-run.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { QrCode } from './QrCode.tsx'
import { RecoveryCodesDialog } from './RecoveryCodesDialog.tsx'
import { failureText, getTwoFactorCalls, type TwoFactorCalls, twoFactorErrorText } from './two-factor.ts'

/**
 * The dialog that is open. Null in the state below means none, so two dialogs can't be open
 * together.
 */
type Asking = 'enable' | 'regenerate' | 'disable'

/** Shows whether two-factor authentication is on, and lets the user turn it on or off. */
export function TwoFactorSettings() {
  const t = useT()
  // The function itself is passed, so React calls it once on mount and the same calls object
  // serves every later render.
  const [gov] = useState(getTwoFactorCalls)
  const [asking, setAsking] = useState<Asking | null>(null)
  const { data: status, error, load } = useLoadedData(() => gov.twoFactor())
  // Passed to every dialog as its close handler, also after a cancel. Loading again is what brings
  // the new on or off state and the new count of recovery codes to the screen, since the dialogs
  // don't report their result.
  const close = () => {
    setAsking(null)
    load()
  }
  // after a failed request the state is unknown: don't show it as "off"
  if (!status || error !== null) return <LoadingOrError error={error} onRetry={load} />
  return (
    <>
      {status.enabled ? (
        <div data-two-factor="on" className="settings-form">
          <p>
            <b>{t('Two-factor authentication is on.')}</b>
            <br />
            {tp(status.recoveryCodesLeft, '{n} recovery code left', '{n} recovery codes left')}
          </p>
          <div className="settings-actions">
            <Button data-two-factor-regenerate="" onClick={() => setAsking('regenerate')}>
              {t('Regenerate recovery codes')}
            </Button>
            <Button
              variant="destructive-secondary"
              data-two-factor-disable=""
              onClick={() => setAsking('disable')}
            >
              {t('Turn off two-factor authentication')}
            </Button>
          </div>
        </div>
      ) : (
        <div className="settings-actions">
          <Button data-two-factor-enable="" onClick={() => setAsking('enable')}>
            {t('Enable two-factor authentication')}
          </Button>
        </div>
      )}
      {asking === 'enable' && <EnableTwoFactorDialog gov={gov} onClose={close} />}
      {(asking === 'regenerate' || asking === 'disable') && (
        <TwoFactorCodeDialog gov={gov} kind={asking} onClose={close} />
      )}
    </>
  )
}

/**
 * Closing means unmounting here: the parent drops the dialog, and with it the typed code, the
 * error and any recovery codes held in its state.
 */
interface TwoFactorDialogProps {
  gov: TwoFactorCalls
  onClose: () => void
}

/**
 * The state of a form that sends a code to the service: the typed code, and the error if the service rejected
 * it.
 */
function useCodeForm(submitCode: (code: string) => Promise<void>) {
  const [code, setCode] = useState('')
  const [failure, setFailure] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)
  // The previous error is cleared first, so a second attempt doesn't show the old message while it
  // is pending. The typed code is kept after a failure and can be corrected.
  const submit = async () => {
    setBusy(true)
    setFailure(null)
    // Trimming lets a pasted " 123456 " go out as "123456". The catch turns a rejection into text,
    // so this await doesn't throw and the busy state is reset after success and failure alike.
    await submitCode(code.trim()).catch((reason) => setFailure(twoFactorErrorText(reason)))
    setBusy(false)
  }
  return { code, setCode, failure, busy, submit }
}

/**
 * Moves through three stages: a spinner or error while the setup is requested, then the QR code
 * with the code field, then the recovery codes. The field drops everything but digits and keeps
 * six, so "123 4567" becomes "123456", and Verify stays disabled until the setup is there and six
 * digits are typed. The key is shown in groups of four for easier typing: "ABCDEFGHIJ" reads "ABCD
 * EFGH IJ".
 */
function EnableTwoFactorDialog({ gov: twoFactorCalls, onClose }: TwoFactorDialogProps) {
  const t = useT()
  // The setup is requested when the dialog mounts, so opening the dialog again asks for it anew.
  const { data: setup, error } = useLoadedData(() => twoFactorCalls.setupTwoFactor())
  const [codes, setCodes] = useState<string[] | null>(null)
  // Setting the codes is what marks success. If the service rejects the code, the await throws
  // before that, the codes stay null and the form hook shows the reason.
  const { code, setCode, failure, busy, submit } = useCodeForm(async (typed) =>
    setCodes((await twoFactorCalls.enableTwoFactor(typed)).recoveryCodes),
  )
  // Checked before the form, so once codes exist they replace it. Closing that dialog runs the
  // parent's handler, which loads the status again and so shows two-factor authentication as on.
  if (codes)
    return <RecoveryCodesDialog title={t('Save your recovery codes')} codes={codes} onClose={onClose} />
  return (
    <Dialog
      open
      size="medium"
      title={t('Enable two-factor authentication')}
      // closing now would lose the recovery codes in the pending response
      onClose={busy ? undefined : onClose}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            {t('Cancel')}
          </Button>
          <Button
            variant="primary"
            data-two-factor-verify=""
            disabled={!setup || code.length !== 6}
            loading={busy}
            onClick={() => void submit()}
          >
            {t('Verify')}
          </Button>
        </>
      }
    >
      {setup ? (
        <div className="settings-form" data-two-factor-setup="">
          <p>
            {t('Scan this QR code with an authenticator app, such as Google Authenticator or 1Password.')}
          </p>
          <QrCode value={setup.otpauthUrl} />
          <span>{t('Can’t scan the code? Enter this key in the app instead:')}</span>
          <code className="settings-key" data-two-factor-key="">
            {setup.secret.match(/.{1,4}/g)?.join(' ')}
          </code>
          <span>{t('Enter the 6-digit code from your authenticator app')}</span>
          <TextInput
            size="large"
            label={t('6-digit code')}
            placeholder="123456"
            value={code}
            onChange={(text) => setCode(text.replace(/\D/g, '').slice(0, 6))}
            invalid={failure !== null}
            autoFocus
            data-two-factor-code=""
          />
          <CodeError text={failure} />
        </div>
      ) : error === null ? (
        <Spinner />
      ) : (
        <Banner tone="danger">{failureText(new Error(error))}</Banner>
      )}
    </Dialog>
  )
}

/**
 * The element is rendered even without text, so the alert region already exists when a message is
 * put into it, which helps screen readers announce the change.
 */
const CodeError = ({ text }: { text: string | null }) => (
  <span role="alert" className="settings-failure">
    {text}
  </span>
)

/**
 * One dialog for both actions that need a code while two-factor authentication is on. Unlike the
 * enabling dialog it accepts letters and up to 20 characters, because a recovery code is valid
 * here too; the button only requires that the text isn't blank. While a request is pending neither
 * Cancel nor the dialog's own close works, so regenerated codes can't be lost with the response.
 */
function TwoFactorCodeDialog({
  gov: twoFactorCalls,
  kind,
  onClose,
}: TwoFactorDialogProps & { kind: 'regenerate' | 'disable' }) {
  const t = useT()
  const [codes, setCodes] = useState<string[] | null>(null)
  const isOff = kind === 'disable'
  const { code, setCode, failure, busy, submit } = useCodeForm(async (typed) => {
    // Regenerating keeps the dialog mounted so that it can show the new codes. Disabling has
    // nothing left to show, so it reports with a toast and closes itself, but only after the
    // service has accepted the code.
    if (!isOff) return setCodes((await twoFactorCalls.regenerateRecoveryCodes(typed)).recoveryCodes)
    await twoFactorCalls.disableTwoFactor(typed)
    showToast({ message: t('Two-factor authentication is off') })
    onClose()
  })
  // Reached only by regenerating; disabling never sets codes.
  if (codes)
    return <RecoveryCodesDialog title={t('Your new recovery codes')} codes={codes} onClose={onClose} />
  return (
    <Dialog
      open
      title={isOff ? t('Turn off two-factor authentication?') : t('Regenerate recovery codes')}
      onClose={busy ? undefined : onClose}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            {t('Cancel')}
          </Button>
          <Button
            variant={isOff ? 'destructive' : 'primary'}
            data-two-factor-confirm=""
            disabled={!code.trim()}
            loading={busy}
            onClick={() => void submit()}
          >
            {isOff ? t('Turn off') : t('Regenerate')}
          </Button>
        </>
      }
    >
      <div className="settings-form">
        <p>
          {isOff
            ? t('Logging in will no longer ask for a code from your authenticator app.')
            : t('Your current recovery codes will stop working.')}
        </p>
        <span>{t('Enter the 6-digit code from your authenticator app, or one of your recovery codes')}</span>
        <TextInput
          size="large"
          label={t('Code')}
          maxLength={20}
          value={code}
          onChange={setCode}
          invalid={failure !== null}
          autoFocus
          data-two-factor-code=""
        />
        <CodeError text={failure} />
      </div>
    </Dialog>
  )
}
