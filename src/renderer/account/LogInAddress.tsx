import { CodeBlock, useT } from '../design/index.ts'
import './account.css'

/** Shows the URL of the log-in page, in case no browser has opened or the user prefers another one. */
export function LogInAddress({ address }: { address: string | undefined }) {
  const t = useT()
  if (!address) return null
  return (
    <div className="account-elsewhere">
      <p className="account-quiet">{t('No window? Open this address in a browser on this computer:')}</p>
      <CodeBlock code={address} label={t('Copy address')} />
    </div>
  )
}
