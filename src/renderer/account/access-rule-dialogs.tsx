import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { getStoreClient } from '../../store/page/index.ts'
import { Button, Dialog, useT } from '../design/index.ts'
import { SettingsHost } from '../settings/SettingsHost.tsx'
import { openSettings, useSettingsState } from '../settings/state.ts'
import type { AccessRule, PolicyText } from './access-rule.ts'
import { PolicyModal } from './gates.tsx'

/** An access rule that the user can meet immediately: by setting up two-factor login, or by agreeing to policies. */
export type SatisfiableRule = Extract<AccessRule, { kind: 'two_factor' | 'policy' }>

/**
 * Shows a dialog in which the user can meet an organisation's access rule. Returns false if they cancel. The dialog is
 * rendered in a separate React root, because the calling page may not have rendered anything yet.
 */
export function showAccessRuleDialog(rule: SatisfiableRule, orgId: string): Promise<boolean> {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  return new Promise<boolean>((answer) =>
    root.render(
      rule.kind === 'policy' ? (
        <PoliciesDialog policies={rule.policies} orgId={orgId} onAnswer={answer} />
      ) : (
        <TwoFactorSetupDialog orgId={orgId} onAnswer={answer} />
      ),
    ),
  ).finally(() => {
    root.unmount()
    host.remove()
  })
}

interface RuleDialogProps {
  orgId: string
  onAnswer: (isMet: boolean) => void
}

function PoliciesDialog({
  policies,
  orgId,
  onAnswer,
}: RuleDialogProps & { policies: readonly PolicyText[] }) {
  const [agreed, setAgreed] = useState(0)
  const policy = policies[agreed]
  useEffect(() => {
    if (!policy) onAnswer(true)
  }, [policy, onAnswer])
  if (!policy) return null
  const agree = async () => {
    await getStoreClient().governance.acknowledgePolicy(orgId, policy.id)
    setAgreed(agreed + 1)
  }
  return <PolicyModal key={policy.id} policy={policy} onAgree={agree} onCancel={() => onAnswer(false)} />
}

function TwoFactorSetupDialog({ orgId, onAnswer }: RuleDialogProps) {
  const t = useT()
  const { open } = useSettingsState()
  const [isAway, setAway] = useState(false)
  const [name, setName] = useState<string | null>(null)
  useEffect(() => {
    getStoreClient()
      .orgs.get(orgId)
      .then(
        (org) => setName(org.name),
        () => {},
      )
  }, [orgId])
  // the user has closed the settings: let the caller try again, which shows whether two-factor login is set up now
  useEffect(() => {
    if (isAway && !open) onAnswer(true)
  }, [isAway, open, onAnswer])
  if (isAway) return <SettingsHost />
  const setUp = () => {
    openSettings('security')
    setAway(true)
  }
  return (
    <Dialog
      open
      size="small"
      title={t('{org} requires two-factor authentication for guests.', {
        org: name ?? t('This organization'),
      })}
      onClose={() => onAnswer(false)}
      footer={
        <>
          <Button onClick={() => onAnswer(false)}>{t('Cancel')}</Button>
          <Button variant="primary" onClick={setUp}>
            {t('Set up two-factor authentication')}
          </Button>
        </>
      }
    >
      <p>{t('The file opens once it is on.')}</p>
    </Dialog>
  )
}
