import { AccountsSection } from './Accounts.tsx'
import { SignupSection } from './Signup.tsx'
import { SpendGuard } from './SpendGuard.tsx'

/** Settings for the people who run the cloud service. */
export const OperatorTab = () => (
  <div data-settings-operator="">
    <SpendGuard />
    <SignupSection />
    <AccountsSection />
  </div>
)
