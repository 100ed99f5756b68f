import { useIsOperator } from '../../account/use-is-operator.ts'
import { Button, useT } from '../../design/index.ts'
import { bridgeFor } from '../../files/desktop.ts'

/** Whether the application was started for developers, with the environment variable `MIRELO_DEVELOPER`. */
const isStartedForDevelopers = () => new URLSearchParams(location.search).has('gallery-offered')

/**
 * Opens the page that shows all components of the design system. Only developers and operators of the cloud service see
 * this button.
 */
export function DeveloperButton() {
  const t = useT()
  const isOffered = isStartedForDevelopers()
  const isOperator = useIsOperator(!isOffered)
  const desktop = bridgeFor.home()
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
