import { useAccount } from '../../account/use-account.ts'
import { Button, useT } from '../../design/index.ts'

/** The file may open for whoever logs in. */
export function LogInHere() {
  const t = useT()
  const { state, run } = useAccount()
  if (!state || state.user) return null
  return (
    <Button variant="primary" onClick={() => void run('log-in')}>
      {t('Log in')}
    </Button>
  )
}
