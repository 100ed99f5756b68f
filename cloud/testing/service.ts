import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import pg from 'pg'
import type { Answer, Body, Params, Query, RouteName } from '../../src/shared/cloud/routes.ts'
import { createSession } from '../accounts/sessions.ts'
import { createUser } from '../accounts/users.ts'
import { placeholders } from '../engines/db.ts'
import { parseBucketUrl } from '../engines/s3.ts'
import { hashSecret, randomCharacters } from '../secrets.ts'
import type { Settings } from '../settings.ts'
import { type RunningService, startService } from '../start.ts'

export const PEOPLE = ['owner', 'editor', 'viewer', 'stranger', 'guest', 'suspended'] as const
export type Person = (typeof PEOPLE)[number]

/**
 * Returns the URLs of the database and the object store that belong to a service's data folder, and creates the
 * database if needed. Returns null if the tests run without a database server. The service then stores everything in
 * its data folder.
 */
export async function ensureDatabaseForFolder(
  dataFolder: string,
): Promise<{ database: string; objects: string } | null> {
  const { MIRELO_TEST_DATABASE: database, MIRELO_TEST_OBJECTS: objects } = process.env
  if (!database || !objects) return null
  const name = `mirelo_${hashSecret(dataFolder).slice(0, 16)}`
  const admin = new pg.Client({ connectionString: `${database}/postgres` })
  await admin.connect()
  const { rowCount } = await admin.query('SELECT 1 FROM pg_database WHERE datname = $1', [name])
  if (rowCount === 0) await admin.query(`CREATE DATABASE ${name}`)
  await admin.end()
  return { database: `${database}/${name}`, objects: `${objects}/files/${name}` }
}

export interface TestRequest<R extends RouteName> {
  params?: Params<R>
  query?: Query<R>
  body?: Body<R>
  bytes?: Uint8Array<ArrayBuffer>
  pass?: string
  headers?: Record<string, string>
}

export interface TestResponse<R extends RouteName> {
  status: number
  headers: Headers
  /** The route's declared response, or the fields of an error */
  json: (Answer<R> extends undefined ? unknown : Answer<R>) & {
    code?: string
    error?: string
    field?: string
  }
  text: string
  bytes: Uint8Array<ArrayBuffer>
}

export interface TestCloud {
  service: RunningService
  /** The users with their access tokens. "suspended" has logged in before being suspended. */
  people: Record<Person, { id: string; email: string; token: string }>
  /** Sends a request as one of the users, or without a login if `who` is null. Redirects aren't followed. */
  call<R extends RouteName>(who: Person | null, route: R, sent?: TestRequest<R>): Promise<TestResponse<R>>
  /** Sends the same request as each user, in the order of `PEOPLE`. Returns the HTTP status codes. */
  statusForEveryUser<R extends RouteName>(
    route: R,
    sent?: TestRequest<R> | (() => TestRequest<R>),
  ): Promise<number[]>
  /**
   * Adds a file to the database. It belongs to "owner", "editor" can edit it, and "viewer" can view it. `columns`
   * contains values for the table `files`. Returns the file's key.
   */
  addFile(columns?: Record<string, string | number | null>): Promise<string>
  /** Moves a file to the trash and deletes it there. */
  deleteFile(who: Person, key: string): Promise<void>
  /** Simulates a damaged disk: deletes the stored object that a database row refers to, or leaves only `left` bytes. */
  damageStoredObject(table: string, where: string, arg: string, left?: number): Promise<void>
  /**
   * Turns on the limits for repeated attempts, which tests usually run without. Also sets the clock to the start of a
   * period of `window` ms, so that the period doesn't end during the test.
   */
  enableAttemptLimits(window: number): void
  stop(): Promise<void>
}

/** Starts a real service for a test, with a free port, its own data folder and the users in `PEOPLE`. */
export async function startTestCloud(settings: Partial<Settings> = {}): Promise<TestCloud> {
  const data = settings.data ?? (await mkdtemp(join(tmpdir(), 'mirelo-cloud-')))
  const engines = await ensureDatabaseForFolder(data)
  const service = await startService({
    host: '127.0.0.1',
    port: 0,
    origin: null,
    returns: [],
    data,
    database: engines?.database ?? null,
    objects: engines ? parseBucketUrl(engines.objects) : null,
    objectsEu: null,
    peer: null,
    proxies: [],
    key: null,
    smtp: null,
    oidc: null,
    web: null,
    ice: [],
    dns: [],
    local: false,
    dev: true,
    printLine: (line) => line.includes('failed:') && console.error(line),
    ...settings,
  })
  const { db } = service
  // Don't run background jobs, such as sending emails and webhooks. Tests run them explicitly when they need them.
  service.nodes.runsBackgroundJobs = () => false

  const people = {} as TestCloud['people']
  for (const who of PEOPLE) {
    const email = `${who}@example.com`
    const guest = who === 'guest'
    const id = guest
      ? `guest-${randomCharacters(8)}`
      : (await createUser(service, db, { email, name: who, provider: 'dev', confirmed: true })).id
    const { token } = await createSession(service, db, { userId: id, guest, client: 'test', ip: '127.0.0.1' })
    people[who] = { id, email, token }
  }
  await db.all('UPDATE users SET suspended_at = $1 WHERE id = $2', [service.now(), people.suspended.id])

  const cloud: TestCloud = {
    service,
    people,
    async call(who, route, sent = {}) {
      const [method, pattern] = route.split(' ')
      const params = (sent.params ?? {}) as Record<string, string>
      const path = pattern.replace(/:(\w+)/g, (_, name) => encodeURIComponent(params[name]))
      const query = new URLSearchParams((sent.query ?? {}) as Record<string, string>)
      const isForm = /^\/(auth|saml)\//.test(path) && !['/auth/token', '/auth/guest'].includes(path)
      const type = sent.bytes ? 'octet-stream' : isForm ? 'x-www-form-urlencoded' : 'json'
      const body =
        sent.bytes ??
        (sent.body &&
          (isForm
            ? String(new URLSearchParams(sent.body as Record<string, string>))
            : JSON.stringify(sent.body)))
      const answer = await fetch(`${service.origin}${path}?${query}`, {
        method,
        redirect: 'manual',
        body,
        headers: {
          ...(body === undefined ? {} : { 'content-type': `application/${type}` }),
          ...(who ? { authorization: `Bearer ${people[who].token}` } : {}),
          ...(sent.pass ? { 'x-file-pass': sent.pass } : {}),
          ...sent.headers,
        },
      })
      const bytes = new Uint8Array(await answer.arrayBuffer())
      const text = new TextDecoder().decode(bytes)
      const isJson = answer.headers.get('content-type')?.startsWith('application/json')
      return {
        status: answer.status,
        headers: answer.headers,
        json: isJson ? JSON.parse(text) : {},
        text,
        bytes,
      }
    },
    async statusForEveryUser(route, sent) {
      const statuses: number[] = []
      for (const who of PEOPLE)
        statuses.push((await cloud.call(who, route, typeof sent === 'function' ? sent() : sent)).status)
      return statuses
    },
    async addFile(columns = {}) {
      const key = `file-${randomCharacters(22)}`
      const now = service.now()
      const row = {
        key,
        owner_id: people.owner.id,
        family: key,
        name: 'Plan',
        editor_type: 'design',
        created_at: now,
        updated_at: now,
        ...columns,
      }
      const values = Object.values(row)
      await db.all(
        `INSERT INTO files (${Object.keys(row).join(', ')}) VALUES ${placeholders(values.length)}`,
        values,
      )
      for (const role of ['editor', 'viewer'] as const)
        await db.all(
          'INSERT INTO members (file_key, email, user_id, role, created_at) VALUES ($1, $2, $3, $4, $5)',
          [key, people[role].email, people[role].id, role, now],
        )
      return key
    },
    async deleteFile(who, key) {
      for (const route of ['POST /files/:key/trash', 'DELETE /files/:key'] as const)
        await cloud.call(who, route, { params: { key } })
    },
    async damageStoredObject(table, where, arg, left = 0) {
      const [{ object }] = await db.all<{ object: string }>(`SELECT object FROM ${table} WHERE ${where}`, [
        arg,
      ])
      await service.objects.drop(object)
      if (left > 0) await service.objects.put(object, Readable.from([Buffer.alloc(left)]), left)
    },
    enableAttemptLimits(window) {
      service.faults.limits = true
      service.faults.ahead += window - (service.now() % window)
    },
    async stop() {
      await service.stop()
      if (!settings.data) await rm(data, { recursive: true, force: true })
    },
  }
  return cloud
}
