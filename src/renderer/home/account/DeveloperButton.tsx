import { Button, useT } from '../../design/index.ts'
import { desktopAs } from '../../files/desktop.ts'

/** Where the application was started from its sources. */
const offersGallery = () => new URLSearchParams(location.search).has('gallery-offered')

/** Opens every component and control in a tab: for developers, and for those who run the cloud service. */
export function DeveloperButton({ isOperator }: { isOperator: boolean }) {
  const t = useT()
  const desktop = desktopAs.home()
  if (!desktop || !(offersGallery() || isOperator)) return null
  return (
    <Button
      size="large"
      variant="tinted"
      icon="24.mode.dev"
      tooltip={t('Every component and control as the app uses it')}
      onClick={() => desktop.nav.openDeveloper()}
    >
      {t('Developer')}
    </Button>
  )
}
