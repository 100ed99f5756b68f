import { afterAll, beforeAll, expect, it } from 'vitest'
import { accessOf } from '../access/access.ts'
import { PEOPLE, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

it('asks every route who may', async () => {
  //                                                     owner editor viewer stranger guest suspended
  expect(await cloud.asEverybody('GET /me')).toEqual([200, 200, 200, 200, 200, 403])
  expect((await cloud.call(null, 'GET /me')).json.code).toBe('session_ended')
  expect((await cloud.call('suspended', 'GET /me')).json.code).toBe('account_suspended')
})

it('judges each person by the highest grant that counts', async () => {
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
  expect(await judge({ link_access: 'editor' })).toBe('owner editor editor editor viewer')
  expect(await judge({ proto_link_access: 'viewer' })).toBe(`${own} prototype prototype`)
  expect(await judge({ link_access: 'editor', link_password: 'x' })).toBe(`${own} locked locked`)
  expect(await judge({ link_access: 'editor', link_expires_at: 1 })).toBe(`${own} link_expired link_expired`)
  expect(await judge({ deleted_at: 1 })).toBe('gone gone gone gone gone')
})

it('answers so many calls of one caller at a time, and others meanwhile', async () => {
  cloud.service.faults.delay = 300
  const many = Array.from({ length: 70 }, () => cloud.call('editor', 'GET /me'))
  const other = await cloud.call('owner', 'GET /me')
  const statuses = (await Promise.all(many)).map(({ status }) => status)
  cloud.service.faults.delay = 0
  expect([other.status, statuses.filter((status) => status === 503).length]).toEqual([200, 6])
  expect((await cloud.call('editor', 'GET /me')).status).toBe(200)
})
