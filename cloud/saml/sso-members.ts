import { markIdpTested } from '../../src/shared/cloud/orgs/idp.ts'
import { createProvisioningOperations } from '../../src/shared/cloud/orgs/provisioning.ts'
import { toPublicUser, type UserRow } from '../accounts/users.ts'
import { isRemovedFromOrg } from '../orgs/domain-capture.ts'
import { notifyAddedByDomain } from '../orgs/org-membership.ts'
import { readStatePart, storeStatePart } from '../orgs/org-state.ts'
import { notifyOrgAndRecheckRights, type Org } from '../orgs/orgs.ts'
import { runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import type { Service } from '../service.ts'
import type { Tenant } from './tenants.ts'

/**
 * Makes a user a member of the organisation when they log in through its identity provider. Guests stay guests, and
 * people whom an admin has removed aren't added again.
 */
export async function addMemberOnSignIn(
  service: Service,
  org: Org,
  user: UserRow,
  clientInfo: { client: string; ip: string },
): Promise<void> {
  const email = user.email.toLowerCase()
  const hasJoined = await service.db.tx(async (t) => {
    const known = await t.all('SELECT email FROM org_people WHERE org_id = $1 AND email = $2', [
      org.id,
      email,
    ])
    if (known.length > 0 || (await isRemovedFromOrg(t, org.id, email))) return false
    const account = toPublicUser(user)
    const idp = { provisionedBy: 'jit', scimActive: null, title: '' } as const
    await runOrgRulesAndStore(
      service,
      t,
      org,
      { ...clientInfo, caller: { user: account } },
      (_, orgContext) => createProvisioningOperations(orgContext).add({ email, account }, idp),
    )
    await notifyAddedByDomain(t, org.id, user.id, service.now())
    return true
  })
  if (hasJoined) await notifyOrgAndRecheckRights(service, org.id, { what: 'orgs' })
}

/**
 * Stores when a login through an identity provider first worked, and the time of each later test. An organisation can
 * only require its members to log in through a provider that has worked.
 */
export async function markProviderTested(
  service: Service,
  { org, idp }: Tenant,
  isTestLogin: boolean,
): Promise<void> {
  if (idp.testedAt !== null && !isTestLogin) return
  await service.db.tx(async (t) => {
    const identity = await readStatePart(t, org.id, 'identity')
    const governance = await readStatePart(t, org.id, 'governance')
    markIdpTested({ identity, governance }, idp.tenantId, service.now())
    await storeStatePart(t, org.id, 'identity', identity)
    await storeStatePart(t, org.id, 'governance', governance)
  })
}
