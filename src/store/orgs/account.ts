import type { OrgProject } from '../../shared/store/index.ts'
import { emptyCache, type OrgCache } from './cache.ts'

/** What one person was told of their organisations. Whoever signs in next begins with another. */
export class AccountOrgs {
  readonly caches = new Map<string, OrgCache>()
  /** By entry: when its last answer came. */
  readonly freshAt = new Map<string, number>()
  /** Reads that somebody waits for, and those in the background. */
  readonly loading = new Map<string, Promise<unknown>>()
  readonly refreshing = new Map<string, Promise<void>>()
  readonly icons = new Map<string, Promise<string | null>>()
  loaded: Promise<void> | null = null
  readonly #writes = new Map<string, number>()
  #allWrites = 0
  readonly #orgOfTeam = new Map<string, string>()
  readonly #orgOfGroup = new Map<string, string>()
  readonly #teamOfProject = new Map<string, string>()

  constructor(readonly uid: string) {}

  cacheOf(orgId: string): OrgCache {
    const cache = this.caches.get(orgId) ?? emptyCache(orgId, this.uid)
    this.caches.set(orgId, cache)
    return cache
  }

  /** Counts the writes to an organisation, or to all: an answer that was asked for before the last one is old. */
  writes(orgId: string | null): number {
    return orgId === null ? this.#allWrites : (this.#writes.get(orgId) ?? 0)
  }

  /** Makes all that is known of an organisation old. */
  wrote(orgId: string): void {
    this.#allWrites++
    this.#writes.set(orgId, this.writes(orgId) + 1)
    const own = `${orgId}|`
    for (const key of [...this.freshAt.keys()]) if (key.startsWith(own)) this.freshAt.delete(key)
    // nobody joins what is on its way, nor what may turn out to be about this organisation
    for (const entries of [this.loading, this.refreshing])
      for (const key of [...entries.keys()])
        if (key.startsWith(own) || key.startsWith('|')) entries.delete(key)
  }

  /** Makes one answer old, also one that is on its way. */
  expire(key: string): void {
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

  learnTeams(teams: Iterable<{ id: string }>, orgId: string): void {
    for (const { id } of teams) this.#orgOfTeam.set(id, orgId)
  }
  learnGroups(groups: Iterable<{ id: string }>, orgId: string): void {
    for (const { id } of groups) this.#orgOfGroup.set(id, orgId)
  }
  learnProjects(projects: Iterable<Pick<OrgProject, 'id' | 'teamId'>>, orgId?: string | null): void {
    for (const { id, teamId } of projects) {
      this.#teamOfProject.set(id, teamId)
      if (orgId) this.#orgOfTeam.set(teamId, orgId)
    }
  }

  learnFrom(cache: OrgCache): void {
    const { orgId, teams, team, projects, project, groups, people } = cache
    this.learnTeams([...(teams.mine ?? []), ...(teams.browse ?? []), ...Object.values(team)], orgId)
    this.learnProjects([...Object.values(projects).flat(), ...Object.values(project)], orgId)
    this.learnGroups([...(groups ?? []), ...(people?.groups ?? [])], orgId)
  }
}
