import { useIsOperator } from '../../account/use-is-operator.ts'
import { Button, useT } from '../../design/index.ts'
import { desktopAs } from '../../files/desktop.ts'

/** Asked for by whoever works on the application itself. */
const offersGallery = () => new URLSearchParams(location.search).has('gallery-offered')

/** Opens every component and control in a tab: for developers, and for those who run the cloud service. */
export function DeveloperButton() {
  const t = useT()
  const isOffered = offersGallery()
  const isOperator = useIsOperator(!isOffered)
  const desktop = desktopAs.home()
  if (!desktop || !(isOffered || isOperator)) return null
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
