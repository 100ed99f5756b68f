/*
 * Checks the routes that record and report library usage against a running test service, from the
 * raw events to the figures, the CSV and the access rules. The setup creates one organisation in
 * which "editor" publishes a library and "viewer" owns a file that uses it. The tests share this
 * service and its database and must run in order: the first stores the events and fills in "at",
 * and the second expects those same counts next to the instances that it reports itself. The last
 * one adds a library record of its own.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { packFrames } from '../../src/shared/cloud/frames.ts'
import { generateRoomKey } from '../../src/shared/cloud/keys.ts'
import { DAY, firstDayOfWeek, formatUtcDay } from '../../src/shared/library-usage/calendar.ts'
import { parseCsv } from '../../src/shared/library-usage/csv.ts'
import type { AssetType, UsageAction } from '../../src/shared/library-usage/usage.ts'
import { sayYes } from '../testing/organisation.ts'
import { PEOPLE, type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let org: string
/** Two files. "editor" publishes the first as a library, and "viewer" uses it in the second. */
const files: string[] = []
let library: string

/**
 * Gives the same key for the same name, so a test can address an asset, variant or collection by
 * its name without keeping the generated key.
 */
const hash = (value: string) => createHash('sha1').update(value).digest('hex')
const asset = (name: string, kind: 'COMPONENT' | 'COMPONENT_SET' | 'STYLE' | 'VARIABLE', more = {}) => ({
  key: hash(name),
  versionHash: hash(`${name}1`),
  kind,
  name,
  description: '',
  guid: '1:2',
  dependencies: [],
  thumbnail: null,
  ...more,
})
/**
 * The name "=Card" starts with an equals sign for the CSV check further down. "Small" and "Large"
 * exist only as variants of "Button", so the published library counts two components, not four.
 */
const assets = [
  asset('=Card', 'COMPONENT'),
  asset('Button', 'COMPONENT_SET', {
    variants: ['Small', 'Large'].map((name) => ({ key: hash(name), name })),
  }),
  asset('Brand', 'STYLE'),
  asset('accent', 'VARIABLE', { collectionKey: hash('Theme') }),
]

beforeAll(async () => {
  cloud = await startTestCloud()
  org = (await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })).json.org.id
  const people = ['editor', 'viewer'] as const
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params: { org },
    body: { emails: people.map((who) => cloud.people[who].email), role: 'member', seat: 'full' },
  })
  await sayYes(cloud, org)
  // The people are handled one after the other, because the position in "files" tells them apart
  // later: 0 is the editor's file, 1 the viewer's.
  for (const who of people) {
    const made = await cloud.call(who, 'POST /orgs/:org/teams', {
      params: { org },
      body: { name: `${who}s` },
    })
    const { id } = made.json.team
    // Without access through the organisation, the editor can't edit the viewer's file despite
    // being a member. The hidden team also keeps its name out of the editor's figures.
    const access = { orgAccess: 'none', visibility: who === 'viewer' ? 'hidden' : 'visible' } as const
    expect((await cloud.call(who, 'PATCH /teams/:team', { params: { team: id }, body: access })).status).toBe(
      200,
    )
    const folder = await cloud.call(who, 'POST /teams/:team/projects', {
      params: { team: id },
      body: { name: 'Work' },
    })
    // The client chooses the file's key and sends it in the body, so the test can keep it without
    // reading the response.
    const key = generateRoomKey('file', (bytes) => crypto.getRandomValues(bytes))
    const params = { project: folder.json.project.id }
    await cloud.call(who, 'POST /projects/:project/files', { params, body: { key, name: `${who}'s` } })
    files.push(key)
  }
  library = files[0]
  const frames = assets.map(({ key, versionHash }) => ({
    head: { type: 'payload', key, versionHash },
    bytes: new Uint8Array(1),
  }))
  await cloud.call('editor', 'POST /libraries/:key/bundle', {
    params: { key: library },
    bytes: packFrames(frames) as Uint8Array<ArrayBuffer>,
  })
  // The index becomes part of the mode's ID: "Light" is 1:0 and "Dark" is 1:1. The usage report
  // below refers to 1:1.
  const modes = ['Light', 'Dark'].map((name, i) => ({ id: `1:${i}`, name }))
  const published = await cloud.call('editor', 'POST /libraries/:key/versions', {
    params: { key: library },
    body: {
      baseVersion: 0,
      description: '',
      scope: 'org',
      assets,
      collections: [{ collectionKey: hash('Theme'), name: 'Theme', modes }],
    },
  })
  // Stops here with the service's own error if publishing failed. Otherwise, the tests would fail
  // later with empty figures.
  expect(published.json.error).toBeUndefined()
})
afterAll(() => cloud.stop())

const today = () => formatUtcDay(cloud.service.now())
/**
 * Builds a valid event of today in the viewer's file. "more" is spread last, so that a test can
 * replace a single field, such as the day, to make an event that must be dropped.
 */
const row = (name: string, type: AssetType, action: UsageAction, count: number, more = {}) => ({
  day: today(),
  file: files[1],
  library,
  asset: hash(name),
  type,
  action,
  count,
  ...more,
})
const tell = (who: Person, events: ReturnType<typeof row>[], id?: string) =>
  cloud.call(who, 'POST /analytics/library-events', { body: { events, ...(id && { id }) } })
/**
 * The key is still unknown when this line runs, because the library is only created in
 * "beforeAll". The first test sets it, and the later ones reuse the object.
 */
const at = { params: {} as { key: string } }
const period = { type: 'component', range: '30' } as const

it('counts each reported use of a library once, and only in files that the user can edit', async () => {
  at.params.key = library
  // Seven days back is always in the previous calendar week, so this insertion counts towards the
  // 30 days but not towards this week.
  const lastWeek = formatUtcDay(cloud.service.now() - 7 * DAY)
  const first = [
    row('=Card', 'component', 'insert', 5),
    row('=Card', 'component', 'detach', 1),
    row('Small', 'component', 'insert', 2),
    row('Large', 'component', 'insert', 1, { day: lastWeek }),
    row('Brand', 'style', 'insert', 1),
    row('Brand', 'style', 'insert', 9, { day: '2001-01-01' }),
    row('Brand', 'style', 'insert', 9, { library: 'another-library' }),
  ]
  // Iterating over the string sends the batch five times, once for each letter. The shared ID must
  // make the service count it only once: "=Card" stays at 5, not 25.
  for (const _ of 'twice') await tell('viewer', first, 'batch')
  // Neither of these two senders can edit the viewer's file, so their events must change nothing,
  // though the requests themselves aren't checked for an error.
  await tell('stranger', first, 'batch')
  await tell('editor', first)

  const { json } = await cloud.call('editor', 'GET /libraries/:key/analytics/actions', {
    ...at,
    query: period,
  })
  // "Button" has no events of its own. Its 3 insertions are the 2 of "Small" plus the 1 of
  // "Large". "Brand" is missing because only components were requested.
  const rows = json.rows.map((each) => [each.name, each.insertions, each.detachments])
  expect(rows).toEqual([
    ['=Card', 5, 1],
    ['Button', 3, 0],
    ['Small', 2, 0],
    ['Large', 1, 0],
  ])
  const weeks = Object.fromEntries(json.series.map(({ week, insertions }) => [week, insertions]))
  // 5 of "=Card" and 2 of "Small" make 7. The 1 of "Large" belongs to the week before, but is part
  // of the team's 8 below.
  expect(weeks[firstDayOfWeek(today())]).toBe(7)
  // The team is hidden, so the editor, who isn't in it, doesn't see its name.
  expect(json.topTeams).toEqual([{ teamId: null, teamName: '', insertions: 8, share: 1 }])
  const own = await cloud.call('owner', 'GET /libraries/:key/analytics/actions', { ...at, query: period })
  expect(own.json.topTeams).toMatchObject([{ teamName: 'viewers' }])
})

it('reports which assets and variable modes files use at the moment', async () => {
  const used = (name: string, type: AssetType, instances: number) => ({
    library,
    asset: hash(name),
    type,
    instances,
  })
  // Sends the complete list of what the file uses now. A later call replaces the earlier one
  // instead of adding to it.
  const put = (assets: ReturnType<typeof used>[]) =>
    cloud.call('viewer', 'PUT /files/:key/library-usage', {
      params: { key: files[1] },
      body: {
        assets,
        modes: [{ library, collection: hash('Theme'), mode: '1:1', instances: 3 }],
        hash: hash('list'),
      },
    })
  await put([used('Brand', 'style', 8)])
  // Replaces the report above, so the 8 instances of "Brand" must be gone. "Button" and its
  // variant "Small" both report 2, and the set must show 2, not 4.
  await put([used('=Card', 'component', 4), used('Small', 'component', 2), used('Button', 'component', 2)])
  const overview = await cloud.call('editor', 'GET /libraries/:key/analytics/overview', at)
  // An external program with the organisation's token gets the same figures.
  const [{ org_id: org }] = await cloud.service.db.all<{ org_id: string }>(
    'SELECT org_id FROM files WHERE key = $1',
    [library],
  )
  const [admin] = await cloud.service.db.all<{ user_id: string }>(
    "SELECT user_id FROM org_people WHERE org_id = $1 AND role = 'admin'",
    [org],
  )
  const who = PEOPLE.find((name) => cloud.people[name].id === admin.user_id)!
  const made = await cloud.call(who, 'POST /orgs/:org/admin/plan-tokens', {
    params: { org },
    body: { description: 'Figures', expiresInDays: 1, scopes: ['org:library_analytics_read'] },
  })
  const headers = { 'x-vuzir-token': made.json.token }
  const read = (key: string) =>
    cloud.call(null, 'GET /v1/library_analytics/:key', { headers, params: { key } })
  expect((await read(library)).json).toEqual(overview.json)
  expect((await read(await cloud.addFile())).status).toBe(404)
  // The 8 insertions are the 7 component insertions of this week and the 1 of the style "Brand",
  // all stored by the first test.
  expect(overview.json).toMatchObject({
    teamsUsing: 1,
    counts: { components: 2, styles: 1, variables: 1 },
    thisWeek: { insertions: 8, detachments: 1 },
    throughDay: today(),
  })
  // Assets without any instances stay in the list with zeros, including "Brand" from the replaced
  // report.
  expect(overview.json.rows.map(({ name, instances, filesUsing }) => [name, instances, filesUsing])).toEqual([
    ['=Card', 4, 1],
    ['Button', 2, 1],
    ['Small', 2, 1],
    ['Large', 0, 0],
    ['Brand', 0, 0],
    ['accent', 0, 0],
  ])
  const modes = await cloud.call('editor', 'GET /libraries/:key/analytics/modes', at)
  expect(modes.json.modes).toMatchObject([
    { collectionName: 'Theme', modeName: 'Dark', instances: 3, files: 1 },
  ])
  const button = { params: { key: library, asset: hash('Button') } }
  const usage = await cloud.call('editor', 'GET /libraries/:key/analytics/usage/:asset', button)
  expect(usage.json).toMatchObject({ asset: { insertions: 3 }, teams: [{ instances: 2, files: 1 }] })

  const csv = await cloud.call('editor', 'GET /libraries/:key/analytics/csv', { ...at, query: period })
  // The apostrophe before "=Card" makes spreadsheet programs treat the name as text instead of a
  // formula.
  expect(parseCsv(csv.text).slice(0, 3)).toMatchObject([
    { component_name: "'=Card", insertions: '5', detachments: '1', instances: '4', teams_using: '1' },
    { component_name: 'Button' },
    { component_name: 'Small', component_set_key: hash('Button'), component_set_name: 'Button' },
  ])
  const all = await cloud.call('owner', 'GET /orgs/:org/libraries/analytics', { params: { org }, query: {} })
  // Both teams count towards "teams", but only "editors" has published a library.
  expect(all.json).toMatchObject({
    libraries: [{ key: library, teamName: 'editors', components: 2, insertsLastWeek: 8 }],
    totals: { teams: 2, teamsWithLibraries: 1, libraries: 1 },
  })
})

it('shows a library’s usage only to users who can publish it', async () => {
  // Expected status for owner, editor, viewer, stranger, guest and suspended user
  const publishers = [200, 200, 404, 404, 401, 403]
  expect(await cloud.statusForEveryUser('GET /libraries/:key/analytics/overview', at)).toEqual(publishers)
  expect(
    await cloud.statusForEveryUser('GET /libraries/:key/analytics/csv', { ...at, query: period }),
  ).toEqual(publishers)
  // This list requires only membership in the organisation, so the viewer gets 200 here, unlike
  // for the library's own figures.
  expect(
    await cloud.statusForEveryUser('GET /orgs/:org/libraries/analytics', { params: { org }, query: {} }),
  ).toEqual([200, 200, 200, 404, 401, 403])
})

it('compares a library only with others that the user can see', async () => {
  // The viewer's file was never published, so its library record is written straight into the
  // database. With the scope "team", the editor can't see it.
  const beside = files[1]!
  const { db } = cloud.service
  await db.all(
    `INSERT INTO libraries (key, status, scope, latest, first_at, last_at, counts, moved_in, collections)
     VALUES ($1, 'published', 'team', 1, 0, 0, '{}', '[]', '[]')`,
    [beside],
  )
  const compared = async () => {
    const query = { type: 'component' as const, range: '30' as const, compare: beside }
    const { json } = await cloud.call('editor', 'GET /libraries/:key/analytics/actions', {
      params: { key: library },
      query,
    })
    return [json.series.length > 0, json.compare !== undefined]
  }
  // A library that the editor can't see doesn't make the request fail. The series is still
  // returned, and only the comparison is left out, until the scope becomes "org".
  expect(await compared()).toEqual([true, false])
  await db.all("UPDATE libraries SET scope = 'org' WHERE key = $1", [beside])
  expect(await compared()).toEqual([true, true])
})
