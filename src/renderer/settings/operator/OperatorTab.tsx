import { Accounts } from './Accounts.tsx'
import { Signup } from './Signup.tsx'
import { SpendGuard } from './SpendGuard.tsx'

/** Settings for the people who run the cloud service. */
export const OperatorTab = () => (
  <div data-settings-operator="">
    <SpendGuard />
    <Signup />
    <Accounts />
  </div>
)
