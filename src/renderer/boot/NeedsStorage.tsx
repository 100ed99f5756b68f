import '../account/gates.css'
import { EmptyState, useT, useThemeRoot } from '../design/index.ts'

/** In place of every page where the browser lets the address keep nothing: nobody stays logged in there. */
export default function NeedsStorage() {
  useThemeRoot()
  const t = useT()
  return (
    <main className="gate-page">
      <EmptyState
        size="page"
        icon="24.lock.small"
        title={t('Your browser blocks cookies and site data')}
        body={t('Mirelo needs them to log you in. Allow them for this address, then load the page again.')}
      />
    </main>
  )
}
