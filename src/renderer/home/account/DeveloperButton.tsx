import { Button, useT } from '../../design/index.ts'
import { desktopAs } from '../../files/desktop.ts'

/** Set for builds that developers use themselves. */
const OFFERS_GALLERY = import.meta.env.VITE_DEVELOPER === '1'

/** Opens every component and control in a tab: for developers, and for those who run the cloud service. */
export function DeveloperButton({ isOperator }: { isOperator: boolean }) {
  const t = useT()
  const desktop = desktopAs.home()
  if (!desktop || !(OFFERS_GALLERY || isOperator)) return null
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
