import { AccountsSection } from './AccountsSection.tsx'
import { SignupSection } from './SignupSection.tsx'
import { SpendGuard } from './SpendGuard.tsx'

/** Settings for the people who run the cloud service. */
export const OperatorTab = () => (
  <div data-settings-operator="">
    <SpendGuard />
    <SignupSection />
    <AccountsSection />
  </div>
)
