import { useState } from 'react'
import { type AccessGate, IpBlocked, PolicyModal, TwoFactorRequired } from '../../account/gates.tsx'
import { EmptyState, useT } from '../../design/index.ts'
import { openSettings } from '../../settings/state.ts'
import { useOrg, write } from './context.ts'

/** An organisation's rules in place of its pages. */
export function OrgGate({ gate, onMet }: { gate: AccessGate; onMet: () => void }) {
  const t = useT()
  const { browser, orgId, name } = useOrg()
  const [agreed, setAgreed] = useState<ReadonlySet<string>>(new Set())
  const [isReading, setReading] = useState(true)
  const orgName = name || t('This organization')
  if (gate.kind === 'two_factor')
    return <TwoFactorRequired orgName={orgName} onSetUp={() => openSettings('security')} />
  if (gate.kind === 'ip') return <IpBlocked orgName={orgName} ip={gate.ip} />

  const next = gate.policies.find(({ id }) => !agreed.has(id))
  const agree = async (id: string) => {
    const done = await write(() => browser.backend.org.governance.acknowledgePolicy(orgId, id))
    if (!done) return setReading(false)
    const all = new Set([...agreed, id])
    setAgreed(all)
    if (gate.policies.every((policy) => all.has(policy.id))) onMet()
  }
  return (
    <div className="gate" data-gate="policy">
      <EmptyState
        size="page"
        icon="24.lock.small"
        title={t('Agree to {org}’s policies to go on.', { org: orgName })}
        action={{ label: t('Review policies'), onClick: () => setReading(true) }}
      />
      {isReading && next && (
        <PolicyModal policy={next} onAgree={() => agree(next.id)} onCancel={() => setReading(false)} />
      )}
    </div>
  )
}
