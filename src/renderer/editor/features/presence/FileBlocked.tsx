/*
 * Picks the screen that stands in for a closed file. The code is checked first, since some codes
 * settle the answer alone; otherwise the kind of gate decides, and a missing or unknown gate ends
 * in a general "no access" screen. The organisation's name is loaded separately, so the screens
 * appear at once with a neutral name and are updated when it arrives.
 */
import { useEffect, useState } from 'react'
import { getStoreClient } from '../../../../store/page/index.ts'
import { accountBridge } from '../../../account/api.ts'
import { GuestEnded, IpBlocked, NetworkRestricted, TwoFactorRequired } from '../../../account/gates.tsx'
import { PolicyGate } from '../../../account/PolicyGate.tsx'
import { readGate } from '../../../account/read-gate.ts'
import { EmptyState, useT } from '../../../design/index.ts'
import { openSettings } from '../../../settings/state.ts'
import { useEditor } from '../../controller/hooks.ts'

/** In place of a file that its organisation's rules keep closed. */
export function FileBlocked({ code, gate: given }: { code: string; gate?: unknown }) {
  const t = useT()
  const { source } = useEditor()
  const gate = readGate(given)
  // The gate arrives untyped, so its orgId counts only if it is a string. It is the fallback for
  // when the editor's source names no organisation.
  const named = (given as { orgId?: unknown } | null | undefined)?.orgId
  const orgId = source.fileSpace?.()?.orgId ?? (typeof named === 'string' ? named : null)
  const [name, setName] = useState<string | null>(null)
  useEffect(() => {
    if (orgId === null) return
    // A failed lookup is ignored on purpose: name stays null and the neutral wording remains.
    source.orgName?.(orgId).then(setName, () => {})
  }, [source, orgId])
  const orgName = name ?? t('This organization')

  if (code === 'network_restricted')
    return <NetworkRestricted onLogOut={() => void accountBridge()?.signOut()} />
  const lock = (title: string, body: string) => (
    <div className="gate">
      <EmptyState size="page" icon="24.lock.small" title={title} body={body} />
    </div>
  )
  if (code === 'key_unavailable')
    return lock(
      t('This file is locked: your organization’s key can’t be reached.'),
      t('Your copy stays on this computer. It opens again once your organization’s key can be reached.'),
    )
  if (code === 'place_closed')
    return lock(
      t('This file’s team or folder was deleted.'),
      t('It opens again once that is restored. Your copy stays on this computer.'),
    )
  switch (gate?.kind) {
    case 'two_factor':
      return <TwoFactorRequired orgName={orgName} onSetUp={() => openSettings('security')} />
    case 'ip':
      return <IpBlocked orgName={orgName} ip={gate.ip} />
    case 'guest':
      return <GuestEnded orgName={orgName} />
    case 'policy':
      // The key joins the policy ids, for example "a,b". If the set changes, React mounts a new
      // PolicyGate, so no state from the earlier policies carries over.
      return (
        <PolicyGate
          key={gate.policies.map(({ id }) => id).join()}
          title={
            name
              ? t('Agree to {org}’s policies to open this file.', { org: name })
              : t('Agree to your organization’s policies to open this file.')
          }
          policies={gate.policies}
          onAgree={async (id) => {
            // Without an organisation id there is nothing to record the agreement against, so the
            // promise rejects and acknowledgePolicy isn't called.
            if (orgId === null)
              throw new Error(t('This file’s organization isn’t known yet. Try again in a moment.'))
            await getStoreClient().governance.acknowledgePolicy(orgId, id)
          }}
        />
      )
    default:
      return lock(
        t('You don’t have access to this file any more.'),
        t('Your organization’s rules keep this file closed for now. Your copy stays on this computer.'),
      )
  }
}
