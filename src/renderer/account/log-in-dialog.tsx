import { createRoot } from 'react-dom/client'
import type { AccountCalls } from '../../shared/account/calls.ts'
import { t } from '../../shared/i18n/index.ts'
import { Dialog } from '../design/index.ts'
import { LogInAddress } from './LogInAddress.tsx'
import './account.css'

/**
 * Runs a log-in, and shows a dialog with the URL of the log-in page until the log-in has finished. The dialog is
 * rendered in a separate React root, so it works on any page.
 */
export async function withLogInDialog<T>(account: AccountCalls, logIn: () => Promise<T>): Promise<T> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  const stop = account.onChanged(({ logInAddress }) => {
    if (!logInAddress) return
    root.render(
      <Dialog open size="small" title={t('Log in')} onClose={() => void account.cancelSignIn()}>
        <div className="account-server">
          <p>{t('Finish logging in in the window that opened.')}</p>
          <LogInAddress address={logInAddress} />
        </div>
      </Dialog>,
    )
  })
  try {
    return await logIn()
  } finally {
    stop()
    root.unmount()
    host.remove()
  }
}
