import { CodeBlock, useT } from '../design/index.ts'
import './account.css'

/** The address to log in at, where no browser opened by itself or another one is wanted. */
export function LogInElsewhere({ address }: { address: string | undefined }) {
  const t = useT()
  if (!address) return null
  return (
    <div className="account-elsewhere">
      <p className="account-quiet">{t('No window? Open this address in a browser on this computer:')}</p>
      <CodeBlock code={address} label={t('Copy address')} />
    </div>
  )
}
