/*
 * Checks who gets in, with which role, and how many requests of one user may run at once. The
 * first and last test go through HTTP routes, while the middle one calls accessOf directly with a
 * new file per case. They share one service, so the last test must put back the database function
 * that it replaces.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { accessOf } from '../access/access.ts'
import { hashSecret } from '../secrets.ts'
import { PEOPLE, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

it('accepts only requests with a valid session', async () => {
  // Expected statuses for the owner, editor, viewer, stranger, guest and suspended user
  expect(await cloud.statusForEveryUser('GET /me')).toEqual([200, 200, 200, 200, 200, 403])
  expect((await cloud.call(null, 'GET /me')).json.code).toBe('session_ended')
  expect((await cloud.call('suspended', 'GET /me')).json.code).toBe('account_suspended')
})

it('gives each user the highest role that applies to them', async () => {
  // Adds a file with these columns and returns the five results in the order of PEOPLE, separated
  // by spaces. A refusal appears as its error code.
  const judge = async (columns: Record<string, string | number>) => {
    const key = await cloud.addFile(columns)
    const roles = []
    for (const who of PEOPLE.slice(0, 5)) {
      const person = { id: cloud.people[who].id, guest: who === 'guest' }
      roles.push(
        await accessOf(cloud.service, person, key).then(
          ({ rights, locked }) => (locked ? 'locked' : rights.prototypeOnly ? 'prototype' : rights.role),
          (error) => error.code,
        ),
      )
    }
    return roles.join(' ')
  }
  const own = 'owner editor viewer'
  expect(await judge({})).toBe(`${own} not_found not_found`)
  expect(await judge({ link_access: 'viewer' })).toBe(`${own} viewer viewer`)
  // The link raises the viewer and the stranger to editor, but a guest gets no more than viewer.
  expect(await judge({ link_access: 'editor' })).toBe('owner editor editor editor viewer')
  expect(await judge({ proto_link_access: 'viewer' })).toBe(`${own} prototype prototype`)
  // Unlike above, the viewer stays a viewer: the password keeps the link from raising the role.
  expect(await judge({ link_access: 'editor', link_password: 'x' })).toBe(`${own} locked locked`)
  // 1 is a time just after the start of 1970, so the link has long expired. Members don't depend
  // on it.
  expect(await judge({ link_access: 'editor', link_expires_at: 1 })).toBe(`${own} link_expired link_expired`)
  expect(await judge({ deleted_at: 1 })).toBe('gone gone gone gone gone')
})

it('limits how many requests of one user run at the same time', async () => {
  const { db } = cloud.service
  const { all } = db
  const editor = hashSecret(cloud.people.editor.token)
  let goOn = () => {}
  // The executor runs at once, so `goOn` already resolves `held` when the requests start.
  const held = new Promise<void>((done) => {
    goOn = done
  })
  db.all = async (sql, args) => {
    // Holds queries whose first argument is the hash of the editor's token, which keeps the
    // editor's requests running.
    if (args?.[0] === editor) await held
    return all(sql, args)
  }
  const statuses: number[] = []
  const many = Array.from({ length: 70 }, async () => {
    statuses.push((await cloud.call('editor', 'GET /me')).status)
  })
  // 64 of the 70 requests hang, so the only answers yet are the 6 refusals.
  await expect.poll(() => statuses).toEqual(Array(6).fill(503))
  // The owner still gets through, because requests are counted per user.
  expect((await cloud.call('owner', 'GET /me')).status).toBe(200)
  goOn()
  await Promise.all(many)
  db.all = all
  expect(statuses.filter((status) => status === 200)).toHaveLength(64)
})
