import { afterAll, beforeAll, expect, it } from 'vitest'
import { TOKEN_SCOPES } from '../../src/shared/cloud/limits.ts'
import type { Route } from '../../src/shared/cloud/route.ts'
import { ROUTES, type RouteName } from '../../src/shared/cloud/routes.ts'
import type { NotificationPage } from '../../src/shared/notifications/notification-types.ts'
import { storeOrMergeNotification } from '../comments/notifications.ts'
import type { Email } from '../engines/mail.ts'
import { sendDueEmails } from '../jobs/notification-emails.ts'
import { hashSecret, randomCharacters } from '../secrets.ts'
import { addVerifiedDomain, createTestOrganisation } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
const letters: Email[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
  cloud.service.mail = { send: async (letter) => void letters.push(letter) }
})
afterAll(() => cloud.stop())

/** All routes about a single file, except the routes that can be used without logging in */
const FILE_ROUTES = (Object.keys(ROUTES) as RouteName[]).filter(
  (route) => /\/:key\b/.test(route) && ROUTES[route].who !== 'anybody',
)

/** Valid values for all requests, so that only missing access rights can cause an error */
const PARAMS = { sha1: '0'.repeat(40), hash: '0'.repeat(40), email: 'somebody@example.com', part: '1' }

const ANCHOR = { pageId: '0:1', x: 1, y: 2, nodeId: null, offset: null }
const EXPIRED = { link_access: 'viewer', link_expires_at: 1 }
const PROTOTYPE_ROUTES = [
  'GET /files/:key',
  'POST /files/:key/unlock',
  'GET /files/:key/snapshot',
  'GET /files/:key/frames',
  'GET /files/:key/blobs/:sha1',
  'POST /files/:key/blobs/sizes',
]

interface LostAccess {
  /** Creates a file and then takes the person's access away. */
  shut(): Promise<string>
  who: Person
  /**
   * The code or message of the error that the person gets. Files here have an expired link, because `link_expired` can
   * only come from the check of access rights. `not_found` could have other reasons.
   */
  hears: string
  stillOpen?: string[]
  /** Whether the list of files shared with the person still contains the file */
  listed?: true
  /**
   * The notifications about the file that the person still sees: the kind of each, and the file's name if it is shown
   */
  bell?: string[]
  /** Whether the person gets an email about a mention. It says who wrote, but never contains the comment's text. */
  written?: true
}

const inFolder = async (columns: Record<string, string | number> = {}) => {
  const place = await createTestOrganisation(cloud)
  const { org, project } = place
  return { ...place, key: await cloud.addFile({ org_id: org, folder_id: project, ...EXPIRED, ...columns }) }
}

const lostAccessCases: Record<string, LostAccess> = {
  'plays the prototype': {
    who: 'stranger',
    hears: "You don't have access",
    stillOpen: PROTOTYPE_ROUTES,
    listed: true,
    bell: ['mention', 'invite Plan'],
    written: true,
    async shut() {
      const key = await cloud.addFile()
      const body = { email: 'stranger@example.com' }
      await cloud.call('owner', 'PUT /files/:key/prototype-members', { params: { key }, body })
      return key
    },
  },
  'lacks the link’s password': {
    who: 'stranger',
    hears: 'This file is password protected',
    stillOpen: ['GET /files/:key', 'POST /files/:key/unlock'],
    bell: ['mention'],
    written: true,
    async shut() {
      const key = await cloud.addFile({ link_access: 'editor' })
      const body = { linkPassword: 'right' }
      await cloud.call('owner', 'PATCH /files/:key/link', { params: { key }, body })
      return key
    },
  },
  'was taken out of the file': {
    who: 'editor',
    hears: 'link_expired',
    async shut() {
      const key = await cloud.addFile(EXPIRED)
      const params = { key, email: 'editor@example.com' }
      await cloud.call('owner', 'DELETE /files/:key/members/:email', { params })
      return key
    },
  },
  'was removed from the organisation': {
    who: 'viewer',
    hears: 'link_expired',
    async shut() {
      const { org, key } = await inFolder()
      const body = { userIds: [cloud.people.viewer.id] }
      await cloud.call('owner', 'POST /orgs/:org/admin/people/remove', { params: { org }, body })
      return key
    },
  },
  'sits outside the allowed network': {
    who: 'editor',
    hears: 'ip_restricted',
    bell: ['mention'],
    written: true,
    async shut() {
      const { org, key } = await inFolder()
      const params = { org }
      await cloud.call('owner', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
      await addVerifiedDomain(cloud, org, `${org}.example`)
      const body = { enabled: true, ranges: ['203.0.113.0/24'] }
      await cloud.call('owner', 'PUT /orgs/:org/admin/ip-allowlist', { params, body })
      return key
    },
  },
  'was a guest until yesterday': {
    who: 'stranger',
    hears: 'guest_expired',
    async shut() {
      const { org, key } = await inFolder()
      await cloud.service.db.all('UPDATE org_people SET expires_at = 1 WHERE org_id = $1 AND user_id = $2', [
        org,
        cloud.people.stranger.id,
      ])
      return key
    },
  },
}

/** Creates an access token, which external programs use instead of a session. */
async function createAccessToken(who: Person): Promise<string> {
  const { service } = cloud
  const token = randomCharacters(24)
  await service.db.all(
    `INSERT INTO api_tokens (hash, id, user_id, description, scopes, created_at, expires_at)
     VALUES ($1, $2, $3, '', $4, 0, $5)`,
    [
      hashSecret(token),
      randomCharacters(8),
      cloud.people[who].id,
      JSON.stringify(TOKEN_SCOPES),
      service.now() + 60_000,
    ],
  )
  return token
}

it.each(Object.entries(lostAccessCases))(
  'denies a user who %s access to a file, on all routes',
  async (_, shutOut) => {
    const { who, hears, stillOpen = [], listed = false, bell = [], written = false } = shutOut
    const key = await shutOut.shut()
    const token = await createAccessToken(who)
    const open: string[] = []
    for (const name of FILE_ROUTES) {
      const route: Route = ROUTES[name]
      const ids = Object.fromEntries([...name.matchAll(/:(\w+)/g)].map(([, id]) => [id, 'somebodys']))
      const { json } = await cloud.call(who, name, {
        params: { ...ids, ...PARAMS, key },
        ...(!name.startsWith('GET') && { body: {} }),
        ...(route.scope && { headers: { authorization: `Bearer ${token}` } }),
      } as object)
      if ((json.code ?? json.error) !== hears) open.push(name)
    }
    expect(open.sort()).toEqual(stillOpen.toSorted())
    const { files } = (await cloud.call(who, 'GET /me/shared')).json
    expect(files.some((file) => file.key === key)).toBe(listed)
    const libraries = await cloud.call(who, 'GET /libraries', { query: { file: key } })
    expect(libraries.json.code ?? libraries.json.error).toBe(hears)

    // The person is mentioned in one comment from before they lost access, and in one from after it.
    const { owner, [who]: person } = cloud.people
    const { db } = cloud.service
    const body = {
      id: `c_${randomCharacters(8)}`,
      threadId: null,
      message: 'Secret',
      mentions: [person.id],
      anchor: ANCHOR,
    }
    const now = cloud.service.now()
    const news = { userId: person.id, kind: 'mention', actorId: owner.id, fileKey: key, threadId: body.id }
    await db.tx((t) => storeOrMergeNotification(t, { ...news, letterAt: now }, now))
    await cloud.call('owner', 'POST /files/:key/comments', { params: { key }, body })
    letters.length = 0
    await sendDueEmails(cloud.service)
    expect(letters.some(({ text }) => text.includes('Secret'))).toBe(false)
    expect(letters.some(({ to, text }) => to === person.email && text.includes(key))).toBe(written)
    const { items } = (await cloud.call(who, 'GET /notifications')).json as NotificationPage
    const told = items.filter(({ fileKey }) => fileKey === key)
    expect(told.map(({ kind, fileName }) => [kind, fileName].filter(Boolean).join(' '))).toEqual(bell)
  },
)
