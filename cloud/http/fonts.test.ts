/*
 * Exercises uploading, listing, downloading, replacing and deleting shared fonts through the
 * routes of one test cloud. The setup runs once and the tests share its organisation, so what one
 * test leaves behind is there in the next. The third test ends by expecting only 'House', which
 * the first test uploaded, and this holds because the second test deletes its 'Both' family from
 * the organisation. The tests therefore depend on their order.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createTestFont, createTestFontFile } from '../../src/shared/fonts/fixture.ts'
import { deleteExpiredData } from '../jobs/clean-up.ts'
import { sayYes } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let org: string
let team: string
beforeAll(async () => {
  cloud = await startTestCloud()
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  org = json.org.id
  const invite = (who: Person, role: 'member' | 'guest') =>
    cloud.call('owner', 'POST /orgs/:org/admin/people', {
      params: { org },
      body: { emails: [`${who}@example.com`], role },
    })
  await invite('editor', 'member')
  await invite('viewer', 'member')
  await sayYes(cloud, org)
  const made = await cloud.call('owner', 'POST /orgs/:org/teams', {
    params: { org },
    body: { name: 'Brand' },
  })
  team = made.json.team.id
  // Organisation members lose access to the team by this. The viewer then can't see or upload
  // 'Poster', while the editor gets in through the team membership added next.
  await cloud.call('owner', 'PATCH /teams/:team', { params: { team }, body: { orgAccess: 'none' } })
  await cloud.call('owner', 'PUT /teams/:team/members', {
    params: { team },
    body: { email: 'editor@example.com', role: 'editor' },
  })
})
afterAll(() => cloud.stop())

/**
 * The upload route decodes the file name with decodeURIComponent, and the first test expects
 * 'Güzel.ttf' back. A licence value other than 'confirmed' is refused before the user's rights are
 * checked.
 */
const HEADERS = {
  'content-type': 'font/ttf',
  'x-font-licence': 'confirmed',
  'x-font-file-name': encodeURIComponent('Güzel.ttf'),
}
/**
 * Copying the bytes gives a `subarray` view a buffer of its own length, so the shortened font in
 * the last test is sent as just 40 bytes.
 */
const inOrg = (who: Person, bytes: Uint8Array, query: { onConflict?: 'replace' } = {}, headers = HEADERS) =>
  cloud.call(who, 'PUT /orgs/:org/fonts', { params: { org }, bytes: new Uint8Array(bytes), query, headers })
const inTeam = (who: Person, bytes: Uint8Array) =>
  cloud.call(who, 'PUT /orgs/:org/teams/:team/fonts', {
    params: { org, team },
    bytes: new Uint8Array(bytes),
    headers: HEADERS,
  })
const usable = async (who: Person) => {
  const { json } = await cloud.call(who, 'GET /me/fonts')
  return json.faces.map(({ family, style }) => `${family} ${style}`).sort()
}

it('shares fonts within an organisation or team, and lets only managers change them', async () => {
  expect((await inOrg('editor', createTestFont('House'))).status).toBe(403)
  expect((await inOrg('stranger', createTestFont('House'))).status).toBe(404)
  expect((await inTeam('viewer', createTestFont('Poster'))).status).toBe(403)
  expect(
    (await inOrg('owner', createTestFont('House'), {}, { ...HEADERS, 'x-font-licence': '' })).json.field,
  ).toBe('x-font-licence')
  expect((await inOrg('owner', createTestFont('House'))).status).toBe(200)
  expect((await inTeam('editor', createTestFont('Poster', 'Bold', 700))).status).toBe(200)

  expect(await usable('editor')).toEqual(['House Regular', 'Poster Bold'])
  expect(await usable('viewer')).toEqual(['House Regular'])
  expect(await usable('stranger')).toEqual([])

  const { json } = await cloud.call('editor', 'GET /orgs/:org/teams/:team/fonts', { params: { org, team } })
  const [poster] = json.faces
  expect(poster).toMatchObject({
    postscriptName: 'Poster-Bold',
    weight: 700,
    format: 'ttf',
    fileName: 'Güzel.ttf',
    teamId: team,
    uploadedBy: { id: cloud.people.editor.id },
  })
  const bytes = (who: Person) => cloud.call(who, 'GET /fonts/:sha1', { params: { sha1: poster.sha1 } })
  expect((await bytes('editor')).bytes).toEqual(new Uint8Array(createTestFont('Poster', 'Bold', 700)))
  // No font with this hash is shared with the viewer, so the answer is 404 and not 403.
  expect((await bytes('viewer')).status).toBe(404)
  // The font's row outlives the damage: downloads now fail, but the deletion below still finds the
  // font by its id.
  await cloud.damageStoredObject('fonts', 'id = $1', poster.id)
  expect((await bytes('editor')).status).toBe(404)

  const params = { org, font: poster.id }
  expect((await cloud.call('viewer', 'DELETE /orgs/:org/fonts/:font', { params })).status).toBe(403)
  // The editor manages only the team but may use this organisation route, because it looks up the
  // font's team and checks the rights there. It returns what is left in that team, so the list is
  // empty although 'House' still exists.
  expect((await cloud.call('editor', 'DELETE /orgs/:org/fonts/:font', { params })).json.faces).toEqual([])
  expect(await usable('editor')).toEqual(['House Regular'])
})

it('returns a font if any of the organisations that share it gives the user access', async () => {
  const font = new Uint8Array(createTestFont('Both'))
  const strict = (await cloud.call('owner', 'POST /orgs', { body: { name: 'Strict' } })).json.org.id
  const upload = (org: string) =>
    cloud.call('owner', 'PUT /orgs/:org/fonts', { params: { org }, bytes: font, headers: HEADERS })
  expect((await upload(strict)).status).toBe(200)
  const policy = { id: 'p', title: 'Rules', text: '', audience: 'everyone', cadence: 'once' }
  await cloud.service.db.all('UPDATE orgs SET gates = $1 WHERE id = $2', [
    JSON.stringify({ policies: [policy], allowed: null, guestTwoFactor: false }),
    strict,
  ])
  const sha1 = createHash('sha1').update(font).digest('hex')
  const status = async () => (await cloud.call('owner', 'GET /fonts/:sha1', { params: { sha1 } })).status
  // Only 'Strict' shares the font so far, and the owner hasn't met its policy. The route finds no
  // organisation without an unmet condition, falls back to the first font and refuses. Once the
  // other organisation shares the same bytes, the route picks that one.
  expect(await status()).toBe(403)
  expect((await upload(org)).status).toBe(200)
  expect(await status()).toBe(200)
  const query = { family: 'Both' }
  await cloud.call('owner', 'DELETE /orgs/:org/fonts', { params: { org }, query })
})

it('adds the files of a font family one by one, and replaces an existing style only on request', async () => {
  const check = async () => {
    const body = { families: ['kit', 'Other'] }
    return (await cloud.call('owner', 'POST /orgs/:org/fonts/check', { params: { org }, body })).json
      .conflicts
  }
  expect(await check()).toEqual([])
  for (const [style, weight] of [
    ['Regular', 400],
    ['Bold', 700],
  ] as const)
    expect((await inOrg('owner', createTestFont('Kit', style, weight))).status).toBe(200)
  // The answer repeats the spelling of the request, 'kit', although the fonts are called 'Kit'.
  // 'Other' has no styles, so it is left out.
  expect(await check()).toEqual([{ family: 'kit', existing: 2 }])

  // The style name is still 'Bold', so weight 710 conflicts with the stored 700 instead of adding
  // a third style.
  const other = createTestFont('Kit', 'Bold', 710)
  const refused = await inOrg('owner', other)
  expect([refused.status, refused.json.code]).toEqual([409, 'family_exists'])
  const { json } = await inOrg('owner', other, { onConflict: 'replace' })
  expect([json.uploaded.length, json.replaced.length]).toEqual([1, 1])
  const { faces } = (await cloud.call('editor', 'GET /orgs/:org/fonts', { params: { org } })).json
  const kit = faces.filter(({ family }) => family === 'Kit')
  // The weights aren't sorted here, so this also checks the order of the list. Below, `kit[1]`
  // relies on it to be the new Bold font.
  expect(kit.map(({ weight }) => weight)).toEqual([400, 710])

  // The clean-up job keeps fonts that are in use.
  cloud.service.faults.ahead += 48 * 3_600_000
  // The raised `ahead` isn't put back, so the next test runs with it too.
  await deleteExpiredData(cloud.service)
  const left = await cloud.call('owner', 'GET /fonts/:sha1', { params: { sha1: kit[1].sha1 } })
  expect(left.bytes).toEqual(new Uint8Array(other))
  const query = { family: 'KIT' }
  const removed = await cloud.call('owner', 'DELETE /orgs/:org/fonts', { params: { org }, query })
  expect(removed.json.faces.map(({ family }) => family)).toEqual(['House'])
})

it('accepts only valid font files', async () => {
  const names = (family: string): [number, number, number, number, string][] => [[3, 1, 1033, 1, family]]
  // A collection has its own message. Plain text, a font cut off after 40 bytes and a family name
  // of 301 characters share the other one.
  const cases: [string, Uint8Array][] = [
    ['Font collections', createTestFontFile({ names: names('A') }, { names: names('B') })],
    ['Not a font', new TextEncoder().encode('#!/bin/sh')],
    ['Not a font', createTestFont('House').subarray(0, 40)],
    ['Not a font', createTestFont('L'.repeat(301))],
  ]
  for (const [sentence, bytes] of cases) {
    const { status, json } = await inOrg('owner', bytes)
    expect([status, json.error]).toEqual([400, expect.stringContaining(sentence)])
  }
  // With a limit of 1, even a small valid font is too large. The limit is removed afterwards
  // because the whole cloud shares it.
  cloud.service.faults.quota.storage_bytes = 1
  expect((await inOrg('owner', createTestFont('More'))).json.code).toBe('quota_exceeded')
  delete cloud.service.faults.quota.storage_bytes
})
