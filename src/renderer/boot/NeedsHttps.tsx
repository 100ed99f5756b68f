import '../account/gates.css'
import { EmptyState, useT, useThemeRoot } from '../design/index.ts'

/** In place of every page where browsers keep back what the pages work with. */
export default function NeedsHttps() {
  useThemeRoot()
  const t = useT()
  return (
    <main className="gate-page">
      <EmptyState
        size="page"
        icon="24.lock.small"
        title={t('This address needs https')}
        body={t('Browsers run Mirelo only at addresses with https. Ask whoever runs this service.')}
      />
    </main>
  )
}
