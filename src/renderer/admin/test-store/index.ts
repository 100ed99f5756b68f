/**
 * A generated organisation for trying out the admin console. All data is in the page itself, so no server is needed.
 */
import { emailDomain, normalizeDomain } from '../../../shared/cloud/governance.ts'
import { markIdpTested } from '../../../shared/cloud/orgs/idp.ts'
import { createOrgOperations, type OrganisationStore } from '../../../shared/cloud/orgs/index.ts'
import {
  DAY,
  type OrgContext,
  type OrgState,
  updateMemberAndTeamCounts,
} from '../../../shared/cloud/orgs/org-context.ts'
import type { PickedFonts, SharedFonts } from '../fonts.ts'
import { seedGovernance, seedIdentity } from './identity.ts'
import { createRandom, SEED_SETTINGS, seedPeople, seedRequests, seedTeams, seedWorkspaces } from './people.ts'
import { seedFontFaces, seedLibraries, seedPlugins } from './resources.ts'

export interface TestStoreOptions {
  /** Delay before each response, in ms. */
  latency?: number
  /** Whether an added domain immediately has the DNS record that verifies it. */
  autoDns?: boolean
  /**
   * Off unless set.
   */
  governancePlus?: boolean
  /**
   * Feeds only the random source that operations get through the context. The generated people
   * don't depend on it.
   */
  seed?: number
  /**
   * How many people to generate, 64 by default.
   */
  people?: number
  /**
   * Called again whenever the time is needed, so a test can move its clock while the store is in
   * use.
   */
  now?: () => number
}

/**
 * The id is needed by the seeds, the past changes and the state alike, so it is kept in one place.
 */
const TEST_ORGANISATION = { id: 'org-studio', name: 'Studio' }

/**
 * People come first because teams, workspaces, requests, plugins and governance are generated from
 * them. All share the same array, and `seedIdentity` writes to its entries. The settings are
 * cloned so that a change in one store can't reach the shared constant and, through it, the next
 * store.
 */
function seedOrganisation(now: number, peopleCount: number, governancePlus: boolean): OrgState {
  const all = seedPeople(now, peopleCount)
  return {
    ...TEST_ORGANISATION,
    iconUrl: null,
    createdAt: now - 500 * DAY,
    counter: 0,
    people: all,
    teams: seedTeams(now, TEST_ORGANISATION.id, all),
    ...seedWorkspaces(now, all),
    ...seedRequests(now, all),
    activity: [],
    unassigned: [],
    settings: structuredClone(SEED_SETTINGS),
    identity: seedIdentity(all, now),
    governance: seedGovernance(all, TEST_ORGANISATION.id, now, governancePlus),
    ...seedLibraries(now, TEST_ORGANISATION),
    ...seedPlugins(now, TEST_ORGANISATION.id, all),
  }
}

/** Makes some changes on past days, so that the activity log isn't empty. */
function seedActivity(context: OrgContext): void {
  const { admin, orgs } = createOrgOperations(context)
  // Kept so that the shifted clocks below call the real one. Reading `context.now` inside them
  // would make them call themselves.
  const now = context.now
  // Sets the context's clock back while `act` runs. `act` must finish synchronously, because
  // nothing awaits it and the next call shifts the clock again.
  const daysAgo = (days: number, act: () => void) => {
    context.now = () => now() - days * DAY
    act()
  }
  // The calls go from oldest to newest, so the log is filled in order of time. This limit of 720
  // hours is cleared again by the last call, which leaves two log entries but no lasting limit.
  daysAgo(9, () => admin.updateSettings(TEST_ORGANISATION.id, { linkExpiryMaxHours: 720 }))
  daysAgo(6, () => admin.updatePeople(TEST_ORGANISATION.id, { userIds: ['u7'], seat: 'dev' }))
  daysAgo(4, () => orgs.setGroupMembers('grp1', { add: ['u9'] }))
  daysAgo(2, () => admin.updateWorkspace('ws-eng', { members: { add: ['u20'] } }))
  daysAgo(1, () => admin.updateSettings(TEST_ORGANISATION.id, { linkExpiryMaxHours: null }))
  // Without this, the store would keep running a day behind.
  context.now = now
}

/**
 * Makes operations behave like requests to a server. They respond after a delay and return copies, so that later
 * changes don't affect data that a page already shows.
 */
function withSimulatedLatency<Operations extends object>(
  operations: Operations,
  latencyMs: number,
): Operations {
  // The operation runs at once and only its answer is delayed. As the wrapper is async, an error
  // thrown by the operation becomes a rejected promise, without the delay.
  const call =
    (run: (...given: unknown[]) => unknown) =>
    async (...given: unknown[]) => {
      // Copied before the wait, so a change made during the delay doesn't show up in this answer.
      // The operation must return plain data: a promise or a function can't be cloned.
      const answer = structuredClone(run(...given))
      await new Promise((done) => setTimeout(done, latencyMs))
      return answer
    }
  // Takes the functions as they are now. Replacing one in `operations` later has no effect on the
  // result.
  return Object.fromEntries(Object.entries(operations).map(([name, run]) => [name, call(run)])) as Operations
}

/**
 * Holds the font list in a closure, apart from the organisation's state. Uploading and removing
 * replace the `faces` array, and the next listing shows the result.
 */
function createTestFonts(org: OrgState, now: number, latencyMs: number): SharedFonts {
  let faces = seedFontFaces(now, org.id, org.people[0])
  // A fixed selection standing for what a file picker would return: one new family, and one family
  // that conflicts with existing faces.
  const picked: PickedFonts = {
    candidates: [
      {
        token: 'new',
        fileName: 'StudioMono-Regular.otf',
        size: 84_000,
        faces: [{ family: 'Studio Mono', style: 'Regular' }],
      },
      {
        token: 'old',
        fileName: 'StudioSans-Light.otf',
        size: 84_000,
        faces: [{ family: 'Studio Sans', style: 'Light' }],
      },
    ],
    conflicts: [{ family: 'Studio Sans', existing: 3 }],
    failed: [],
  }
  return withSimulatedLatency(
    {
      sharedList: () => ({ faces }),
      sharedPick: () => picked,
      // With both tokens and the choice "skip" for Studio Sans, only the Mono file is added and
      // the existing faces stay. With another choice the existing Studio Sans faces are dropped
      // first, then both files are added.
      sharedUpload({ tokens, choices }: { tokens: string[]; choices: Record<string, string> }) {
        const skip = choices['Studio Sans'] === 'skip'
        const files = picked.candidates.filter(({ token }) => tokens.includes(token))
        const taken = files.filter(({ faces: own }) => !(skip && own[0]?.family === 'Studio Sans'))
        if (!skip) faces = faces.filter(({ family }) => family !== 'Studio Sans')
        // The token serves as the id, so uploading the same file again replaces its earlier entry.
        // A seeded face supplies the remaining fields, which is why the file's own family and
        // style are spread after it.
        for (const { token, fileName, faces: own } of taken)
          faces = [
            ...faces.filter(({ id }) => id !== token),
            {
              ...(seedFontFaces(now, org.id, org.people[0])[0] as (typeof faces)[number]),
              id: token,
              fileName,
              ...own[0],
              uploadedAt: Date.now(),
            },
          ]
        return { uploaded: taken, skipped: skip ? ['Studio Sans'] : [], replaced: [], failed: [] }
      },
      // Ids that aren't in the list are ignored.
      sharedRemove({ ids }: { ids: string[] }) {
        faces = faces.filter(({ id }) => !ids.includes(id))
        return { faces }
      },
    },
    latencyMs,
  ) as unknown as SharedFonts
}

/**
 * Builds the state, adds past activity, adjusts the rules and only then wraps them with the delay.
 * The past changes must use the unwrapped operations, since they rely on running synchronously.
 */
export function createTestStore(options: TestStoreOptions = {}) {
  const { latency = 0, now = Date.now } = options
  const state = seedOrganisation(now(), options.people ?? 64, options.governancePlus ?? false)
  const orgContext: OrgContext = {
    org: state,
    me: 'u1',
    now,
    random: createRandom(options.seed ?? 20_260_101),
    origin: 'https://cloud.mirelo.test',
    client: { name: 'Mirelo Desktop', ip: '127.0.0.1' },
  }
  updateMemberAndTeamCounts(orgContext)
  seedActivity(orgContext)
  const rules = createOrgOperations(orgContext)
  // Saved before it is replaced below, so the replacement can call it without calling itself.
  const { addDomain } = rules.identity
  // Has to happen before the store is built, because wrapping copies the function references.
  if (options.autoDns)
    rules.identity.addDomain = (org, typed) => {
      // Runs first: if the domain is refused, the error leaves the DNS records untouched.
      const added = addDomain(org, typed)
      state.identity.dns[normalizeDomain(typed) ?? ''] = [added.txtRecord]
      return added
    }
  // Wraps each group of operations separately, so the store keeps its two levels, such as
  // `store.admin.settings`.
  const store = Object.fromEntries(
    Object.entries(rules).map(([facet, operations]) => [facet, withSimulatedLatency(operations, latency)]),
  ) as unknown as OrganisationStore
  // `state` is the live object behind the store, so tests can inspect or alter it directly, while
  // `store` hands out copies.
  return {
    state,
    store,
    fonts: createTestFonts(state, now(), latency),
    // Marks the provider as tested without any real login. The time is read after the wait, so it
    // is the moment at which the test ends.
    async testSso(tenantId: string): Promise<void> {
      await new Promise((done) => setTimeout(done, latency))
      markIdpTested(orgContext.org, tenantId, orgContext.now())
    },
    /** Id of the signed-in user, and the domain of their email address. */
    me: { id: orgContext.me, domain: emailDomain(state.people[0]?.email ?? '') },
  }
}
