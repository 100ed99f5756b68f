/**
 * Operations on an organisation's libraries: where they are approved or enabled by default, and which modes
 * of their variables are the default.
 */
import { normalizeForSearch } from '../../store/browse.ts'
import type {
  Library,
  LibraryInfo,
  LibraryQuery,
  LibraryScope,
  LibrarySetting,
  LibrarySettingInput,
  LibrarySummary,
} from './library-plugin-records.ts'
import { adminScopeOf, logEvent, type OrgContext, personRefOf, refuse } from './org-context.ts'
import { LIBRARY_EDITOR_TYPES, type LibraryEditorType } from './records.ts'

/**
 * Reads and changes where an organisation's published libraries are approved or enabled by
 * default, working directly on the state in `orgContext.org`. Settings are stored as sparse rows
 * under a key of library, level and id, so a place without a row gets a blank setting built on
 * demand. Reading and changing a library by key first looks it up among those the acting user may
 * see, and answers are assembled afresh from the library, its team and its rows. A settings change
 * is checked, merged into a new row, stored and then compared with the old row to decide which
 * events to log.
 */
const librarySettingKey = (library: string, { type, id }: LibraryScope) => `${library}|${type}|${id}`
/**
 * Null in every type of file means that nothing is decided at this level. The object is shared, so
 * it is copied before it goes into a setting.
 */
const NO_DEFAULTS = { design: null, vidudo: null, slides: null, buzz: null } as const
/**
 * Only true counts. A row with `design: false` and null elsewhere overrides a wider setting but
 * has no default itself.
 */
const hasDefault = ({ defaults }: LibrarySetting) => LIBRARY_EDITOR_TYPES.some((type) => defaults[type])

export function defaultLibrarySetting(scope: LibraryScope, scopeName: string): LibrarySetting {
  const defaults = { ...NO_DEFAULTS }
  return { scope, scopeName, approved: false, defaults, defaultModes: [], updatedAt: 0, updatedBy: null }
}

export const createLibraryOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  const reach = () => adminScopeOf(orgContext)
  const teamOf = (id: string) => org.teams.find((team) => team.id === id)
  // Finds a library's rows at all levels by the start of their keys. The closing `|` is part of
  // the match, so library `ab` doesn't pick up the row `abc|org|o1`.
  const rowsOf = (key: string) =>
    Object.entries(org.librarySettings)
      .filter(([name]) => name.startsWith(`${key}|`))
      .map(([, row]) => row)
  const nameOf = ({ type, id }: LibraryScope): string => {
    if (type === 'org') return org.name
    return (type === 'workspace' ? org.workspaces : org.teams).find((one) => one.id === id)?.name ?? ''
  }

  // Published libraries that the acting user may see: all of them for an admin of the
  // organisation, otherwise those shared with the organisation, those of a team the user owns and
  // those of teams in workspaces the user administers.
  const seen = (): Library[] => {
    const { orgAdmin, workspaces } = reach()
    return org.libraries.filter((library) => {
      if (library.status !== 'published') return false
      const team = teamOf(library.teamId)
      const near = team?.ownerId === orgContext.me || workspaces.has(team?.workspaceId ?? '')
      return orgAdmin || library.scope === 'org' || near
    })
  }
  // A library that exists but isn't visible to the user gives the same error as one that doesn't
  // exist.
  const find = (key: string): Library =>
    seen().find((library) => library.key === key) ?? refuse('not-found', "This library isn't there any more")

  // Drops the collections and condenses the rows into lists of ids. A default of false is left out
  // just like null, so `defaultIn` tells where a library is switched on, not where it was switched
  // off.
  function summary({ collections: _, ...library }: Library): LibrarySummary {
    const rows = rowsOf(library.key)
    const ids = (type: LibraryScope['type'], wanted: (row: LibrarySetting) => boolean) =>
      rows.filter((row) => row.scope.type === type && wanted(row)).map((row) => row.scope.id)
    const top = rows.find(({ scope }) => scope.type === 'org')
    const team = teamOf(library.teamId)
    return {
      ...library,
      orgId: org.id,
      teamName: team?.name ?? null,
      workspaceId: team?.workspaceId ?? null,
      thumbnailUrl: null,
      approved: { org: top?.approved ?? false, workspaceIds: ids('workspace', (row) => row.approved) },
      defaultIn: {
        org: LIBRARY_EDITOR_TYPES.filter((type) => top?.defaults[type]),
        workspaceIds: ids('workspace', hasDefault),
        teamIds: ids('team', hasDefault),
      },
    }
  }

  // A library shared with the organisation can be managed for every team that isn't deleted, one
  // with team scope only for its own team. Admins of workspaces are further limited to teams in
  // their workspaces, and everyone else gets empty lists.
  function canManage(library: Library): LibraryInfo['canManage'] {
    const { orgAdmin, workspaces } = reach()
    const teams = org.teams.filter(
      (team) =>
        team.deletedAt === null &&
        (library.scope === 'org' || team.id === library.teamId) &&
        (orgAdmin || workspaces.has(team.workspaceId ?? '')),
    )
    return {
      org: orgAdmin,
      workspaceIds: orgAdmin ? org.workspaces.map(({ id }) => id) : [...workspaces],
      teamIds: teams.map(({ id }) => id),
    }
  }

  function info(library: Library): LibraryInfo {
    const { orgAdmin, workspaces, workspaceOf } = reach()
    // Rows of teams are shown to admins of the organisation only. Others get the organisation's
    // row and those of the workspaces they administer or belong to.
    const settings = rowsOf(library.key).filter(
      ({ scope }) =>
        orgAdmin ||
        scope.type === 'org' ||
        (scope.type === 'workspace' && (workspaces.has(scope.id) || scope.id === workspaceOf)),
    )
    return {
      ...summary(library),
      collections: library.collections,
      settings,
      canManage: canManage(library),
    }
  }

  function modesAfter(
    library: Library,
    row: LibrarySetting,
    changes: LibrarySettingInput['defaultModes'] = [],
  ) {
    // The map keeps one mode per collection, and collections that `changes` doesn't name keep
    // theirs. For example, c1 set to m1 with the changes c1 to null and c2 to m5 leaves only c2
    // with m5.
    const modes = new Map(row.defaultModes.map(({ collectionKey, modeId }) => [collectionKey, modeId]))
    for (const { collectionKey, modeId } of changes) {
      const collection = library.collections.find((one) => one.collectionKey === collectionKey)
      const known =
        collection && collection.modes.length > 1 && collection.modes.some(({ id }) => id === modeId)
      // Null is handled before the mode is checked, so a default can still be cleared after its
      // collection has gone from the library.
      if (modeId === null) modes.delete(collectionKey)
      else if (known) modes.set(collectionKey, modeId)
      else refuse('invalid', 'no such mode in a published collection with two or more modes')
    }
    return [...modes].map(([collectionKey, modeId]) => ({ collectionKey, modeId }))
  }

  function tell(
    library: Library,
    before: LibrarySetting,
    after: LibrarySetting,
    input: LibrarySettingInput,
  ): void {
    const { type: level, id } = after.scope
    // Changes for a team aren't logged here.
    if (level === 'team') return
    const entity = { type: 'file', id: library.key, name: library.name }
    const at = level === 'workspace' ? { workspace_id: id } : {}
    if (before.approved !== after.approved) {
      const type = `${level}_library_${after.approved ? 'approve' : 'unapprove'}`
      logEvent(orgContext, type, entity, at, library.teamId)
    }
    // Compares values rather than what was sent, so sending true again logs nothing, while a
    // change from null to false counts. Sent default modes are logged even if no default moved;
    // `defaults` is then empty.
    const moved = LIBRARY_EDITOR_TYPES.filter((type) => before.defaults[type] !== after.defaults[type])
    if (moved.length === 0 && !input.defaultModes) return
    const defaults = Object.fromEntries(moved.map((type: LibraryEditorType) => [type, after.defaults[type]]))
    logEvent(orgContext, `${level}_library_setting_change`, entity, { ...at, defaults }, library.teamId)
  }

  return {
    list(_org: string, query: LibraryQuery = {}): LibrarySummary[] {
      const text = normalizeForSearch(query.text?.trim() ?? '')
      const { workspaceId, teamId } = query
      // Approval for the organisation counts in every workspace. Without a `workspaceId` in the
      // query, approval in any one workspace is enough.
      const isApproved = ({ approved }: LibrarySummary) =>
        approved.org ||
        (workspaceId ? approved.workspaceIds.includes(workspaceId) : approved.workspaceIds.length > 0)
      const hasDefaults = ({ defaultIn }: LibrarySummary) =>
        defaultIn.org.length + defaultIn.workspaceIds.length + defaultIn.teamIds.length > 0
      const found = seen()
        .filter((library) => normalizeForSearch(library.name).includes(text))
        .filter((library) => !workspaceId || teamOf(library.teamId)?.workspaceId === workspaceId)
        .filter((library) => !teamId || library.teamId === teamId)
        .map(summary)
        .filter((library) => !query.approved || isApproved(library))
        .filter((library) => !query.enabledByDefault || hasDefaults(library))
      // Gives 0 to approved libraries and 1 to the others, so the approved come first. The sort is
      // stable and works on a new array, so each half keeps the stored order and `org.libraries`
      // isn't reordered.
      const last = ({ approved }: LibrarySummary) =>
        Number(!approved.org && approved.workspaceIds.length === 0)
      return found.sort((a, b) => last(a) - last(b))
    },

    get: (_org: string, key: string): LibraryInfo => info(find(key)),

    updateSettings(_org: string, key: string, input: LibrarySettingInput): LibraryInfo {
      const library = find(key)
      const { type, id } = input.scope
      // Compares with undefined because false is refused for a team too.
      if (type === 'team' && input.approved !== undefined)
        refuse('invalid', 'approved is a boolean, for the organization or a workspace')
      if (type === 'org' && input.defaultModes)
        refuse('invalid', 'default modes are set for a workspace or a team')
      const managed = canManage(library)
      const mayChange =
        type === 'org'
          ? managed.org
          : (type === 'workspace' ? managed.workspaceIds : managed.teamIds).includes(id)
      if (!mayChange) refuse('forbidden', 'Only admins can change this')
      const before =
        org.librarySettings[librarySettingKey(key, input.scope)] ??
        defaultLibrarySetting(input.scope, nameOf(input.scope))
      // Builds a new object so that `before` stays intact for `tell`. Types of file that the input
      // omits keep their value: with design true before and slides false sent, both are stored.
      // `modesAfter` can still refuse here, so nothing in the state may change earlier.
      const after: LibrarySetting = {
        ...before,
        approved: input.approved ?? before.approved,
        defaults: { ...before.defaults, ...input.defaults },
        defaultModes: modesAfter(library, before, input.defaultModes),
        updatedAt: orgContext.now(),
        updatedBy: personRefOf(orgContext, orgContext.me),
      }
      // Looks at the merged row, so a default set by an earlier call counts as well. Switching the
      // default off later doesn't return the library to its team here.
      if (type === 'org' && hasDefault(after) && library.scope === 'team') {
        // a library that is enabled for the whole organisation must also be accessible to all its members
        library.scope = 'org'
        const entity = { type: 'file', id: library.key, name: library.name }
        logEvent(
          orgContext,
          'fig_file_link_access_change',
          entity,
          { org_link_access: 'viewer' },
          library.teamId,
        )
      }
      org.librarySettings[librarySettingKey(key, input.scope)] = after
      tell(library, before, after, input)
      return info(library)
    },

    setScope(key: string, scope: Library['scope']): LibraryInfo {
      const library = find(key)
      library.scope = scope
      return info(library)
    },

    teamLibraries(teamId: string): (LibrarySummary & { setting: LibrarySetting })[] {
      const team = teamOf(teamId) ?? refuse('not-found', "This team isn't there any more")
      const scope: LibraryScope = { type: 'team', id: teamId }
      // Libraries without a row for this team get a blank setting that isn't stored, recognisable
      // by `updatedAt` 0 and no `updatedBy`.
      return org.libraries
        .filter((library) => library.status === 'published')
        .filter((library) => library.scope === 'org' || library.teamId === teamId)
        .map((library) => ({
          ...summary(library),
          setting:
            org.librarySettings[librarySettingKey(library.key, scope)] ??
            defaultLibrarySetting(scope, team.name),
        }))
    },
  }
}
