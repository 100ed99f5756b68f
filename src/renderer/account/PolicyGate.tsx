import { useState } from 'react'
import { EmptyState, useT } from '../design/index.ts'
import { useSettingsState } from '../settings/state.ts'
import type { PolicyText } from './access-rule.ts'
import { PolicyModal } from './gates.tsx'

interface PolicyGateProps {
  title: string
  policies: readonly PolicyText[]
  /** Records that the user has agreed to a policy. If this fails, the user sees the error's message. */
  onAgree: (policyId: string) => Promise<unknown>
  /** Called when the user has agreed to all policies. */
  onMet?: () => void
}

/** Asks the user to agree to an organisation's policies, one after another, before they can see its content. */
export function PolicyGate({ title, policies, onAgree, onMet }: PolicyGateProps) {
  const t = useT()
  const [agreed, setAgreed] = useState<ReadonlySet<string>>(new Set())
  const [isReading, setReading] = useState(true)
  const [error, setError] = useState<string | null>(null)
  // don't cover open settings: they may show something that is shown only once, such as new recovery codes
  const isBusy = useSettingsState().open
  const next = policies.find(({ id }) => !agreed.has(id))
  const agree = async (id: string) => {
    try {
      await onAgree(id)
    } catch (reason) {
      setError((reason as Error).message)
      return setReading(false)
    }
    setError(null)
    const all = new Set([...agreed, id])
    setAgreed(all)
    if (policies.every((policy) => all.has(policy.id))) onMet?.()
  }
  return (
    <div className="gate" data-gate="policy">
      <EmptyState
        size="page"
        icon="24.lock.small"
        title={title}
        body={error ?? (next ? undefined : t('Opening the file…'))}
        action={
          next && !isReading ? { label: t('Review policies'), onClick: () => setReading(true) } : undefined
        }
      />
      {isReading && !isBusy && next && (
        <PolicyModal
          key={next.id}
          policy={next}
          onAgree={() => agree(next.id)}
          onCancel={() => setReading(false)}
        />
      )}
    </div>
  )
}
