/** Generates the people, teams, workspaces and requests of the test organisation. */
import { DAY } from '../../../shared/cloud/orgs/org-context.ts'
import type {
  GuestRequest,
  OrgBillingGroup,
  OrgGroup,
  OrgPerson,
  OrgSettings,
  OrgTeam,
  OrgWorkspace,
  PersonRef,
  Seat,
  SeatRequest,
} from '../../../shared/cloud/orgs/records.ts'
import { NEW_SETTINGS } from '../../../shared/cloud/orgs/settings.ts'

/**
 * Both lists have 30 entries. The person at index 30 starts a second round: the first name is
 * again Deniz, but the last name moves on by 7, which gives Deniz Weber. Because 7 and 30 share no
 * factor, full names repeat only after 900 people.
 */
const FIRST_NAMES =
  'Deniz,Maya,Tomás,Ayşe,Noah,Lin,Amara,Jonas,Elif,Priya,Lucas,Zeynep,Hana,Omar,Freya,Mert,Chloé,Kenji,Sofia,Emre,Ines,Milan,Nora,Can,Leila,Hugo,Selin,Aino,Mateo,Defne'.split(
    ',',
  )
const LAST_NAMES =
  'Aydın,Lindqvist,Ferreira,Yıldız,Okafor,Chen,Diallo,Weber,Kaya,Raman,Moreau,Demir,Sato,Haddad,Nilsen,Çelik,Laurent,Mori,Rossi,Şahin,Costa,Novak,Berg,Arslan,Karimi,Martin,Öztürk,Virtanen,García,Koç'.split(
    ',',
  )
const SEATS: readonly Seat[] = ['full', 'full', 'dev', 'collab', 'full', 'view', 'dev']

/**
 * Creates a random number generator with values from 0 to just below 1. The same seed always gives the same numbers.
 */
export function createRandom(seed: number): () => number {
  // Turns the seed into an unsigned 32-bit integer, the range in which the state stays from here
  // on.
  let state = seed >>> 0
  return () => {
    // `Math.imul` keeps the exact low 32 bits of the product, which a normal multiplication of
    // such large numbers would round. `>>> 0` wraps the sum back into the unsigned range.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return state / 2 ** 32
  }
}

/**
 * NFD splits a letter such as "ş" into "s" and a mark, and the marks are then dropped. The dotless
 * "ı" doesn't split, so it is replaced by hand before `\W+` would turn it into a dot. "Ayşe
 * Yıldız" becomes "ayse.yildiz".
 */
const slug = (name: string) =>
  name.normalize('NFD').replace(/\p{M}/gu, '').replaceAll('ı', 'i').replace(/\W+/g, '.').toLowerCase()

/**
 * The fixed seed gives the same people on each run. Numbers are drawn in order, two for a pending
 * person and three for the others, so a larger `count` leaves the earlier people unchanged, while
 * an additional `random()` call shifts the values that follow it.
 */
export function seedPeople(now: number, count: number): OrgPerson[] {
  const random = createRandom(7)
  return Array.from({ length: count }, (_, at) => {
    const round = Math.floor(at / FIRST_NAMES.length)
    const name = `${FIRST_NAMES[at % FIRST_NAMES.length]} ${LAST_NAMES[(at + round * 7) % LAST_NAMES.length]}`
    // Makes u11, u22, u33 and so on guests.
    const guest = at % 11 === 10
    const pending = at % 17 === 16
    // Days since the last activity: below 20 for most people, but up to 200 for u9, u18 and each
    // ninth person after them, so that the list also has inactive people.
    const active = random() * (at % 9 === 8 ? 200 : 20)
    const email = `${slug(name)}${round > 0 ? round + 1 : ''}@${guest ? 'partner.test' : 'studio.test'}`
    // Ids start at u1, and the other seed functions refer to people by these ids. A pending person
    // has no name, activity or teams, but the address is still built from the generated name.
    // Guests belong to no workspace or billing group. Guests with an even index, such as u11, also
    // get an end date; for the others the spread of `false` adds nothing.
    return {
      id: `u${at + 1}`,
      email,
      name: pending ? null : name,
      picture: null,
      role: at === 0 || at === 3 ? 'admin' : guest ? 'guest' : 'member',
      seat: guest ? 'view' : (SEATS[at % SEATS.length] as Seat),
      workspaceId: guest ? null : ([null, 'ws-design', 'ws-eng', 'ws-design', 'ws-brand'][at % 5] ?? null),
      billingGroupId: guest ? null : ([null, 'bg-product', 'bg-brand'][at % 3] ?? null),
      lastActiveAt: pending ? null : Math.round(now - active * DAY),
      joinedAt: Math.round(now - (20 + random() * 460) * DAY),
      pending,
      teams: pending ? 0 : 1 + Math.floor(random() * 5),
      twoFactor: !pending && at % 4 !== 2,
      ...(guest && at % 2 === 0 && { guestExpiresAt: now + 45 * DAY }),
    }
  })
}

export const toPersonRef = ({ id, email, name, picture, role }: OrgPerson): PersonRef => ({
  id,
  email,
  name,
  picture,
  role,
})

/**
 * Uses its own generator, so changes to how people are generated don't shift the figures of the
 * teams.
 */
export function seedTeams(now: number, orgId: string, people: readonly OrgPerson[]): OrgTeam[] {
  const random = createRandom(11)
  // Returns a whole number from `from` to `from + count - 1`: `upTo(3, 20)` gives 3 to 22.
  const upTo = (from: number, count: number) => from + Math.floor(count * random())
  // The ranges keep a team plausible: it has at most 3 admins and at least 3 members, and it was
  // created at least 100 days ago but edited within the last 50. `extra` comes last and so wins
  // over the generated values. The owner's name is null if the owner is pending or isn't in
  // `people`.
  const team = (
    id: string,
    name: string,
    workspaceId: string | null,
    ownerId: string,
    extra: Partial<OrgTeam> = {},
  ): OrgTeam => ({
    id,
    orgId,
    name,
    workspaceId,
    ownerId,
    icon: null,
    visibility: 'visible',
    orgAccess: 'none',
    workspaceAccess: workspaceId ? 'viewer' : 'none',
    me: null,
    memberCount: upTo(3, 20),
    projectCount: upTo(1, 9),
    description: '',
    createdAt: now - upTo(100, 500) * DAY,
    deletedAt: null,
    ownerName: people.find((person) => person.id === ownerId)?.name ?? null,
    adminCount: upTo(1, 3),
    fileCount: upTo(4, 80),
    lastEditedAt: Math.round(now - random() * 50 * DAY),
    ...extra,
  })
  return [
    team('t1', 'Design Systems', 'ws-design', 'u1', { orgAccess: 'viewer' }),
    team('t2', 'Mobile', 'ws-design', 'u4'),
    team('t3', 'Web Platform', 'ws-eng', 'u9'),
    team('t4', 'Marketing', 'ws-brand', 'u13', { orgAccess: 'editor' }),
    team('t5', 'Acquisitions', null, 'u1', { visibility: 'hidden' }),
    team('t6', 'Data', 'ws-eng', 'u7'),
    team('t7', 'Research', 'ws-design', 'u12'),
    team('t8', 'Website 2024', 'ws-brand', 'u13', { deletedAt: now - 12 * DAY }),
  ]
}

export function seedWorkspaces(now: number, people: readonly OrgPerson[]) {
  // The result follows the order of `people`, not of `ids`, and ids that nobody has are left out
  // without an error.
  const refs = (...ids: string[]) => people.filter(({ id }) => ids.includes(id)).map(toPersonRef)
  const workspace = (id: string, name: string, admins: PersonRef[], age: number): OrgWorkspace => ({
    id,
    name,
    admins,
    hidden: false,
    defaultTeamIds: [],
    memberCount: 0,
    teamCount: 0,
    createdAt: now - age * DAY,
    sharing: null,
  })
  // These ids are the ones that `seedPeople` and `seedTeams` assign, so they must change together.
  const workspaces = [
    { ...workspace('ws-design', 'Product Design', refs('u1', 'u4'), 420), defaultTeamIds: ['t1'] },
    workspace('ws-eng', 'Engineering', refs('u9'), 400),
    {
      ...workspace('ws-brand', 'Brand', refs('u13'), 210),
      hidden: true,
      sharing: { publicLinks: false, linkExpiryMaxHours: 48 },
    },
  ]
  const billingGroups: OrgBillingGroup[] = [
    { id: 'bg-product', name: 'Product', admins: refs('u1'), memberCount: 0 },
    { id: 'bg-brand', name: 'Brand and marketing', admins: refs('u13'), memberCount: 0 },
  ]
  // Counts the members that were found, so the number agrees with the list even if `people` is too
  // short to contain some of the ids.
  const group = (id: string, name: string, description: string, members: PersonRef[]): OrgGroup => ({
    id,
    name,
    description,
    members,
    memberCount: members.length,
    createdBy: 'u1',
    external: false,
    canManage: true,
  })
  const groups = [
    group('grp1', 'Design leads', 'Reviews every release', refs('u1', 'u4', 'u12')),
    group('grp2', 'Accessibility', '', refs('u7', 'u9', 'u18', 'u19')),
  ]
  return { workspaces, billingGroups, groups }
}

export function seedRequests(now: number, people: readonly OrgPerson[]) {
  // Falls back to an address made from the id if `people` doesn't contain the person, so requests
  // work with a small organisation too.
  const personOf = (id: string) => {
    const person = people.find((one) => one.id === id)
    return { name: person?.name ?? null, email: person?.email ?? `${id}@studio.test`, picture: null }
  }
  // `as const` keeps the state a literal type. As a plain string it wouldn't fit `SeatRequest`.
  const seat = (id: string, userId: string, asked: SeatRequest['seat'], note: string, age: number) => ({
    id,
    userId,
    person: personOf(userId),
    seat: asked,
    note,
    createdAt: now - age * DAY,
    state: 'pending' as const,
    answeredAt: null,
    answeredBy: null,
  })
  // The last one was asked for 30 days ago and answered a day later; the others are still pending.
  const seatRequests: SeatRequest[] = [
    seat('sr1', 'u6', 'full', 'I take over the checkout flow from Monday.', 0),
    seat('sr2', 'u13', 'dev', 'Need to inspect the new tokens.', 1),
    seat('sr3', 'u20', 'full', '', 3),
    seat('sr4', 'u25', 'collab', 'For the workshop next week', 5),
    seat('sr5', 'u27', 'full', 'My contract changed to full-time.', 6),
    seat('sr6', 'u18', 'dev', '', 9),
    {
      ...seat('sr7', 'u12', 'full', 'Research templates', 30),
      state: 'approved',
      answeredAt: now - 29 * DAY,
      answeredBy: 'u1',
    },
  ]
  const guest = (
    id: string,
    email: string,
    resource: GuestRequest['resource'],
    by: string,
    age: number,
  ): GuestRequest => ({
    id,
    email,
    resource,
    role: id === 'gr1' ? 'editor' : 'viewer',
    invitedBy: personOf(by),
    state: 'pending',
    createdAt: now - age * DAY,
  })
  const guestRequests = [
    guest('gr1', 'joana@fieldnotes.test', { type: 'file', name: 'Checkout, round 3' }, 'u4', 1),
    guest('gr2', 'print@northpress.test', { type: 'project', name: 'Spring campaign' }, 'u13', 2),
    guest('gr3', 'kai@harbor.test', { type: 'team', name: 'Research' }, 'u12', 8),
  ]
  return { seatRequests, guestRequests }
}

/**
 * The spread comes first, so the fields below it replace the defaults and the rest follows
 * `NEW_SETTINGS`.
 */
export const SEED_SETTINGS: OrgSettings = {
  ...NEW_SETTINGS,
  defaultSeat: 'view',
  pluginApproval: 'approved',
  widgetRequests: false,
  aiCreditLimit: 4250,
}
