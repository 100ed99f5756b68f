import type { OrgProject } from '../../shared/store/index.ts'
import { createEmptyCache, type OrgCache } from './cache.ts'

/** Cached data about the organisations of one signed-in user. If another user signs in, a new object replaces it. */
export class AccountOrgCaches {
  readonly caches = new Map<string, OrgCache>()
  /** When each cache entry was last loaded from the service, in ms. */
  readonly freshAt = new Map<string, number>()
  /** Running requests that a caller waits for, by cache entry. */
  readonly loading = new Map<string, Promise<unknown>>()
  /** Running requests that update a cache entry in the background. */
  readonly refreshing = new Map<string, Promise<void>>()
  readonly icons = new Map<string, Promise<string | null>>()
  loaded: Promise<void> | null = null
  readonly #writes = new Map<string, number>()
  #allWrites = 0
  readonly #orgOfTeam = new Map<string, string>()
  readonly #orgOfGroup = new Map<string, string>()
  readonly #teamOfProject = new Map<string, string>()

  constructor(readonly uid: string) {}

  getOrCreateCache(orgId: string): OrgCache {
    const cache = this.caches.get(orgId) ?? createEmptyCache(orgId, this.uid)
    this.caches.set(orgId, cache)
    return cache
  }

  /**
   * Returns how often an organisation (or any, for null) has been changed so far. If the number is higher when a
   * response arrives, the response is outdated.
   */
  changeCount(orgId: string | null): number {
    return orgId === null ? this.#allWrites : (this.#writes.get(orgId) ?? 0)
  }

  /** Marks everything that is cached about an organisation as outdated, because it was changed. */
  markOrgOutdated(orgId: string): void {
    this.#allWrites++
    this.#writes.set(orgId, this.changeCount(orgId) + 1)
    const own = `${orgId}|`
    for (const key of [...this.freshAt.keys()]) if (key.startsWith(own)) this.freshAt.delete(key)
    // Don't let new callers wait for running requests: their responses may be from before the change. Keys that start
    // with "|" don't say which organisation they belong to.
    for (const entries of [this.loading, this.refreshing])
      for (const key of [...entries.keys()])
        if (key.startsWith(own) || key.startsWith('|')) entries.delete(key)
  }

  /** Marks one cache entry as outdated, even if it is being loaded right now. */
  markEntryOutdated(key: string): void {
    this.freshAt.delete(key)
    this.loading.delete(key)
    this.refreshing.delete(key)
  }

  orgOfTeam(teamId: string): string | null {
    return this.#orgOfTeam.get(teamId) ?? null
  }
  teamOfProject(projectId: string): string | null {
    return this.#teamOfProject.get(projectId) ?? null
  }
  orgOfProject(projectId: string): string | null {
    const teamId = this.teamOfProject(projectId)
    return teamId && this.orgOfTeam(teamId)
  }
  orgOfGroup(groupId: string): string | null {
    return this.#orgOfGroup.get(groupId) ?? null
  }

  rememberTeams(teams: Iterable<{ id: string }>, orgId: string): void {
    for (const { id } of teams) this.#orgOfTeam.set(id, orgId)
  }
  rememberGroups(groups: Iterable<{ id: string }>, orgId: string): void {
    for (const { id } of groups) this.#orgOfGroup.set(id, orgId)
  }
  rememberFolders(projects: Iterable<Pick<OrgProject, 'id' | 'teamId'>>, orgId?: string | null): void {
    for (const { id, teamId } of projects) {
      this.#teamOfProject.set(id, teamId)
      if (orgId) this.#orgOfTeam.set(teamId, orgId)
    }
  }

  rememberIdsFrom(cache: OrgCache): void {
    const { orgId, teams, team, projects, project, groups, people } = cache
    this.rememberTeams([...(teams.mine ?? []), ...(teams.browse ?? []), ...Object.values(team)], orgId)
    this.rememberFolders([...Object.values(projects).flat(), ...Object.values(project)], orgId)
    this.rememberGroups([...(groups ?? []), ...(people?.groups ?? [])], orgId)
  }
}
