/*
 * Shows whether a Vuzir account is connected and offers to connect, replace the token or
 * disconnect. The status is read on mount and again at each change notification, and neither the
 * dialog nor the disconnect button sets it directly. Until the first answer the text reads as not
 * connected, with the connect button disabled.
 */
import { useEffect, useState } from 'react'
import type { VuzirStatus } from '../../shared/vuzir/calls.ts'
import { Button, showToast, useT } from '../design/index.ts'
import { getVuzirClient, onVuzirChange } from '../vuzir/client.ts'
import { connectedText } from '../vuzir/texts.ts'
import { VuzirConnectDialog } from '../vuzir/VuzirConnectDialog.tsx'
import { SettingsSection } from './SettingsSection.tsx'

/** Connects the user's Vuzir account, which provides the images of layers pasted from Vuzir. */
export function VuzirConnection() {
  const t = useT()
  const [client] = useState(getVuzirClient)
  const [status, setStatus] = useState<VuzirStatus | null>(null)
  const [asking, setAsking] = useState(false)
  useEffect(() => {
    // Number of the newest read. If read 1 is still pending when a change starts read 2, a late
    // answer to read 1 finds 2 here and is dropped, so an old status can't overwrite a newer one.
    let latest = 0
    const read = async () => {
      const own = ++latest
      // A failed read counts as not connected, which leaves the connect button usable.
      const found = await client.status().catch((): VuzirStatus => ({ connected: false, user: null }))
      if (own === latest) setStatus(found)
    }
    void read()
    const off = onVuzirChange(() => void read())
    return () => {
      // Reads are numbered from 1, so none matches -1 and a pending answer sets no state after
      // cleanup.
      latest = -1
      off()
    }
  }, [client])
  const disconnect = () =>
    void client
      .disconnect()
      .catch(() => showToast({ kind: 'error', message: t('Couldn’t disconnect from Vuzir') }))
  return (
    <SettingsSection title={t('Vuzir connection')}>
      {status?.connected ? (
        <>
          <p>
            {connectedText(status.user)}
            {client.kind === 'web' && ` ${t('Kept until you close this tab.')}`}
          </p>
          <div className="settings-actions">
            <Button onClick={() => setAsking(true)}>{t('Replace token')}</Button>
            <Button variant="destructive" onClick={disconnect}>
              {t('Disconnect')}
            </Button>
          </div>
        </>
      ) : (
        <>
          <p>
            {t(
              'Not connected. Connect your Vuzir account to bring images along when you paste layers from Vuzir.',
            )}
          </p>
          <div className="settings-actions">
            <Button disabled={!status} onClick={() => setAsking(true)}>
              {t('Connect to Vuzir…')}
            </Button>
          </div>
        </>
      )}
      {asking && <VuzirConnectDialog client={client} onClose={() => setAsking(false)} />}
    </SettingsSection>
  )
}
