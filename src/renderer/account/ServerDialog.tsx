import { useState } from 'react'
import { Banner, Button, Dialog, TextInput, useT } from '../design/index.ts'
import { accountBridge, isDesktopAccount } from './account-bridge.ts'
import './account.css'
import { LogInAddress } from './LogInAddress.tsx'
import { useAccount } from './use-account.ts'

/** URL of a cloud service that was started on this device with `npm run cloud`. */
const LOCAL_SERVER = 'http://127.0.0.1:8790'

interface ServerDialogProps {
  server?: string | null
  onClose: (isLoggedIn?: boolean) => void
}

/** Asks for the URL of the cloud service that the user wants to work with, and logs in there. */
export function ServerDialog({ server, onClose }: ServerDialogProps) {
  const t = useT()
  const [address, setAddress] = useState(server ?? LOCAL_SERVER)
  const [isWaiting, setWaiting] = useState(false)
  const [error, setError] = useState<string | null>(null)

  const { state } = useAccount()
  const account = accountBridge()
  const close = () => {
    if (isWaiting) void account?.cancelSignIn()
    onClose()
  }
  async function connect() {
    if (!isDesktopAccount(account)) return
    setWaiting(true)
    setError(null)
    const result = await account.connect({ server: address }).catch((reason: Error) => reason)
    setWaiting(false)
    if (result instanceof Error) setError(result.message)
    else if (result.ok) onClose(true)
    else if (result.error !== 'cancelled') setError(result.message)
  }

  return (
    <Dialog
      open
      title={t('Work with others')}
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t('Cancel')}</Button>
          <Button variant="primary" disabled={!address.trim()} loading={isWaiting} onClick={connect}>
            {t('Log in')}
          </Button>
        </>
      }
    >
      <div className="account-server">
        <p>
          {t(
            'Share files and draw together through a Mirelo cloud service. Your files stay on this computer as well.',
          )}
        </p>
        <label className="account-field">
          <span>{t('Address of the service')}</span>
          <TextInput
            // the field loses the focus while it is disabled; a changed key creates a new, focused field in which the
            // user can correct the URL
            key={String(isWaiting)}
            size="large"
            label={t('Address of the service')}
            value={address}
            onChange={setAddress}
            disabled={isWaiting}
            autoFocus
          />
        </label>
        {isWaiting && (
          <>
            <p className="account-quiet">{t('Finish logging in in the window that opened.')}</p>
            <LogInAddress address={state?.logInAddress} />
          </>
        )}
        {error !== null && <Banner tone="danger">{error}</Banner>}
      </div>
    </Dialog>
  )
}
