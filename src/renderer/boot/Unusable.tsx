import '../account/gates.css'
import { EmptyState, useApplyTheme, useT } from '../design/index.ts'

/**
 * Shown instead of any page if the browser blocks storage or the connection isn't secure, because the application can't
 * run then.
 */
export default function Unusable() {
  useApplyTheme()
  const t = useT()
  const reason = isSecureContext
    ? {
        title: t('Your browser blocks cookies and site data'),
        body: t('Mirelo needs them to log you in. Allow them for this address, then load the page again.'),
      }
    : {
        title: t('This address needs https'),
        body: t('Browsers run Mirelo only at addresses with https. Ask whoever runs this service.'),
      }
  return (
    <main className="gate-page">
      <EmptyState size="page" icon="24.lock.small" {...reason} />
    </main>
  )
}
