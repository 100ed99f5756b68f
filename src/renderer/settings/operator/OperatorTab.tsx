import { Accounts } from './Accounts.tsx'
import { Signup } from './Signup.tsx'
import { SpendGuard } from './SpendGuard.tsx'

/** For those who run the service. */
export const OperatorTab = () => (
  <div data-settings-operator="">
    <SpendGuard />
    <Signup />
    <Accounts />
  </div>
)
