/**
 * The rules of an organisation: who may read and change what, what each change requires, and which events it
 * logs. The cloud service applies them to its stored data, and the developer page to a synthetic organisation
 * in memory.
 */
import { createActivityOperations } from './activity.ts'
import { createGovernanceOperations } from './governance.ts'
import { createIdentityOperations } from './identity.ts'
import { createLibraryOperations } from './libraries.ts'
import type { OrgContext } from './org-context.ts'
import { createOrganisationOperations, createTeamOperations } from './organisation.ts'
import { createPeopleOperations, createRequestOperations } from './people.ts'
import { createPluginOperations } from './plugins.ts'
import { createSettingsOperations } from './settings.ts'
import { createTokenOperations } from './tokens.ts'
import { createWorkspaceOperations } from './workspaces.ts'

export const createOrgOperations = (orgContext: OrgContext) => ({
  admin: {
    ...createPeopleOperations(orgContext),
    ...createWorkspaceOperations(orgContext),
    ...createActivityOperations(orgContext),
    ...createSettingsOperations(orgContext),
    ...createTokenOperations(orgContext),
  },
  orgs: { ...createOrganisationOperations(orgContext), ...createRequestOperations(orgContext) },
  teams: createTeamOperations(orgContext),
  identity: createIdentityOperations(orgContext),
  governance: createGovernanceOperations(orgContext),
  orgLibraries: createLibraryOperations(orgContext),
  plugins: createPluginOperations(orgContext),
})
export type OrganisationRules = ReturnType<typeof createOrgOperations>

/** Asynchronous versions of the operations, for callers that reach them through the cloud service. */
export type Remote<Operations> = {
  [Name in keyof Operations]: Operations[Name] extends (...given: infer Given) => infer Answer
    ? (...given: Given) => Promise<Answer>
    : never
}
export type OrganisationStore = { [Facet in keyof OrganisationRules]: Remote<OrganisationRules[Facet]> }
