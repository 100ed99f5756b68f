/*
 * Chooses a screen by the kind of access rule that isn't met. Two-factor, IP and guest rules
 * return early, and what is left goes to the policy gate, the one branch that passes on `onMet`.
 */
import type { AccessRule } from '../../account/access-rule.ts'
import { GuestAccessEnded, IpBlocked, TwoFactorRequired } from '../../account/gates.tsx'
import { PolicyGate } from '../../account/PolicyGate.tsx'
import { useT } from '../../design/index.ts'
import { openSettings } from '../../settings/state.ts'
import { useOrg } from './context.ts'

/** Shown instead of an organisation's pages while the user doesn't meet its access rules, such as two-factor login. */
export function OrgAccessRequirement({ gate: accessRule, onMet }: { gate: AccessRule; onMet: () => void }) {
  const t = useT()
  const { browser, orgId, name } = useOrg()
  // `||` also replaces an empty name, so the texts below never have a gap.
  const orgName = name || t('This organization')
  if (accessRule.kind === 'two_factor')
    return <TwoFactorRequired orgName={orgName} onSetUp={() => openSettings('security')} />
  if (accessRule.kind === 'ip') return <IpBlocked orgName={orgName} ip={accessRule.ip} />
  if (accessRule.kind === 'guest') return <GuestAccessEnded orgName={orgName} />
  // A kind without its own branch above ends here and has to carry `policies`.
  return (
    <PolicyGate
      title={t('Agree to {org}’s policies to go on.', { org: orgName })}
      policies={accessRule.policies}
      onAgree={(id) => browser.backend.org.governance.acknowledgePolicy(orgId, id)}
      onMet={onMet}
    />
  )
}
