/**
 * The rules of an organisation: what may be read and changed, what it needs, what it does, and what the log says.
 * The cloud service runs them over what it keeps, the developer page over a made-up organisation in memory.
 */
import { activityOperations } from './activity.ts'
import type { Desk } from './desk.ts'
import { governanceOperations } from './governance.ts'
import { identityOperations } from './identity.ts'
import { libraryOperations } from './libraries.ts'
import { organisationOperations, teamOperations } from './organisation.ts'
import { askingOperations, peopleOperations } from './people.ts'
import { pluginOperations } from './plugins.ts'
import { settingsOperations } from './settings.ts'
import { tokenOperations } from './tokens.ts'
import { workspaceOperations } from './workspaces.ts'

export const organisationRules = (desk: Desk) => ({
  admin: {
    ...peopleOperations(desk),
    ...workspaceOperations(desk),
    ...activityOperations(desk),
    ...settingsOperations(desk),
    ...tokenOperations(desk),
  },
  orgs: { ...organisationOperations(desk), ...askingOperations(desk) },
  teams: teamOperations(desk),
  identity: identityOperations(desk),
  governance: governanceOperations(desk),
  orgLibraries: libraryOperations(desk),
  plugins: pluginOperations(desk),
})
export type OrganisationRules = ReturnType<typeof organisationRules>

/** The same operations as somebody elsewhere calls them. */
export type Remote<Operations> = {
  [Name in keyof Operations]: Operations[Name] extends (...given: infer Given) => infer Answer
    ? (...given: Given) => Promise<Answer>
    : never
}
export type OrganisationStore = { [Facet in keyof OrganisationRules]: Remote<OrganisationRules[Facet]> }
