/*
 * Shows what keeps the user out of the organisation, and for policies also the way back in.
 * Agreeing is saved through the organisation's backend, and `onMet` is handed to the policy gate
 * alone, since the other screens have nothing to report here.
 */
import type { AccessRule } from '../../account/access-rule.ts'
import { GuestEnded, IpBlocked, TwoFactorRequired } from '../../account/gates.tsx'
import { PolicyGate } from '../../account/PolicyGate.tsx'
import { useT } from '../../design/index.ts'
import { openSettings } from '../../settings/state.ts'
import { useOrg } from './context.ts'

/** Shown instead of an organisation's pages while the user doesn't meet its access rules, such as two-factor login. */
export function OrgGate({ gate, onMet }: { gate: AccessRule; onMet: () => void }) {
  const t = useT()
  const { browser, orgId, name } = useOrg()
  // Covers a missing name as well as an empty one.
  const orgName = name || t('This organization')
  if (gate.kind === 'two_factor')
    return <TwoFactorRequired orgName={orgName} onSetUp={() => openSettings('security')} />
  if (gate.kind === 'ip') return <IpBlocked orgName={orgName} ip={gate.ip} />
  if (gate.kind === 'guest') return <GuestEnded orgName={orgName} />
  // All kinds not handled above are treated as policy rules.
  return (
    <PolicyGate
      title={t('Agree to {org}’s policies to go on.', { org: orgName })}
      policies={gate.policies}
      onAgree={(id) => browser.backend.org.governance.acknowledgePolicy(orgId, id)}
      onMet={onMet}
    />
  )
}
