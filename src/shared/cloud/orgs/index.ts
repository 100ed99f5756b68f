/**
 * The rules of an organisation: who may read and change what, what each change requires, and which events it
 * logs. The cloud service applies them to its stored data, and the developer page to a synthetic organisation
 * in memory.
 */
import { activityOperations } from './activity.ts'
import { governanceOperations } from './governance.ts'
import { identityOperations } from './identity.ts'
import { libraryOperations } from './libraries.ts'
import type { OrgContext } from './org-context.ts'
import { organisationOperations, teamOperations } from './organisation.ts'
import { peopleOperations, requestOperations } from './people.ts'
import { pluginOperations } from './plugins.ts'
import { settingsOperations } from './settings.ts'
import { tokenOperations } from './tokens.ts'
import { workspaceOperations } from './workspaces.ts'

export const organisationRules = (desk: OrgContext) => ({
  admin: {
    ...peopleOperations(desk),
    ...workspaceOperations(desk),
    ...activityOperations(desk),
    ...settingsOperations(desk),
    ...tokenOperations(desk),
  },
  orgs: { ...organisationOperations(desk), ...requestOperations(desk) },
  teams: teamOperations(desk),
  identity: identityOperations(desk),
  governance: governanceOperations(desk),
  orgLibraries: libraryOperations(desk),
  plugins: pluginOperations(desk),
})
export type OrganisationRules = ReturnType<typeof organisationRules>

/** Asynchronous versions of the operations, for callers that reach them through the cloud service. */
export type Remote<Operations> = {
  [Name in keyof Operations]: Operations[Name] extends (...given: infer Given) => infer Answer
    ? (...given: Given) => Promise<Answer>
    : never
}
export type OrganisationStore = { [Facet in keyof OrganisationRules]: Remote<OrganisationRules[Facet]> }
