import { createServer, type Socket } from 'node:net'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { TRIES } from '../../src/shared/cloud/limits.ts'
import { DEFAULT_NOTIFICATION_PREFS as USUAL } from '../../src/shared/notifications/notification-types.ts'
import { createSmtpMailer, type Email } from '../engines/mail.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

/** A service that other devices can reach. Signing up therefore requires an invitation and the link in an email. */
let cloud: TestCloud
let letters: Email[] = []
beforeAll(async () => {
  cloud = await startTestCloud({ host: '0.0.0.0' })
  cloud.service.origin = cloud.service.origin.replace('0.0.0.0', '127.0.0.1')
  cloud.service.mail = { send: async (letter) => void letters.push(letter) }
})
afterAll(() => cloud.stop())

const query = { port: '4321', state: 's', challenge: 'c'.repeat(43) }
const signUp = (email: string, password = 'correct horse') =>
  cloud.call(null, 'POST /auth/sign-up', { query, body: { email, password, name: 'New' } })
const logIn = async (email: string, password: string) =>
  (await cloud.call(null, 'POST /auth/password', { query, body: { email, password } })).status

/** Waits for one email and returns the code in its link. */
async function nextCode(): Promise<string> {
  await expect.poll(() => letters.length).toBe(1)
  const [{ text }] = letters
  letters = []
  return /\/auth\/\w+\?code=(\w+)/.exec(text)?.[1] ?? ''
}

it('creates an account for an invited address only with the link in the email and the password of the sign-up', async () => {
  const key = await cloud.addFile()
  const email = 'invited@example.com'
  await cloud.call('owner', 'POST /files/:key/members', { params: { key }, body: { email, role: 'editor' } })
  await nextCode()

  // Another user signs up with the invited address, and the address's owner opens the link in the email.
  await signUp(email, 'a thief’s')
  const stolen = await nextCode()
  const confirm = (code: string, password: string) =>
    cloud.call(null, 'POST /auth/confirm', { body: { code, password } })
  expect((await cloud.call(null, 'GET /auth/confirm', { query: { code: stolen } })).text).toContain(email)
  expect((await confirm(stolen, 'correct horse')).status).toBe(403)
  expect(await logIn(email, 'a thief’s')).toBe(403)

  await signUp(email)
  const code = await nextCode()
  expect((await confirm(code, 'correct horse')).status).toBe(200)
  expect(await logIn(email, 'correct horse')).toBe(303)
  expect((await confirm(code, 'correct horse')).status).toBe(400)
  expect((await confirm(stolen, 'a thief’s')).status).toBe(409)
  const { members } = (await cloud.call('owner', 'GET /files/:key/members', { params: { key } })).json
  expect(members.find((member) => member.email === email)).toMatchObject({ pending: false, role: 'editor' })
})

it('responds the same whether or not an address has an account', async () => {
  const known = await signUp('owner@example.com')
  await expect.poll(() => letters.map(({ subject }) => subject)).toEqual(['You have a Mirelo account'])
  letters = []
  const unknown = await signUp('nobody@example.com')
  expect([known.status, known.text]).toEqual([unknown.status, unknown.text])
  const forgot = (email: string) => cloud.call(null, 'POST /auth/forgot', { query, body: { email } })
  const [first, second] = [await forgot('nobody@example.com'), await forgot('owner@example.com')]
  expect(first.text).toBe(second.text)
  // Only one email is sent, to the address that has an account.
  await nextCode()
})

it('changes a forgotten password once, and ends all sessions and access tokens', async () => {
  const token = { description: 'script', scopes: ['files:read' as const], expiresInDays: 90 as const }
  const made = await cloud.call('viewer', 'POST /me/tokens', { body: token })
  await cloud.call(null, 'POST /auth/forgot', { query, body: { email: 'Viewer@example.com' } })
  const code = await nextCode()
  const reset = (password: string) => cloud.call(null, 'POST /auth/reset', { body: { code, password } })
  expect((await cloud.call(null, 'GET /auth/reset', { query: { code } })).status).toBe(200)
  expect((await reset('short')).status).toBe(400)
  expect((await reset('a new password')).status).toBe(200)
  expect((await reset('another one, later')).status).toBe(400)
  expect((await cloud.call('viewer', 'GET /me')).json.code).toBe('logged_out')
  const headers = { 'x-vuzir-token': made.json.token }
  const key = await cloud.addFile()
  expect((await cloud.call(null, 'GET /v1/files/:key', { params: { key }, headers })).status).toBe(401)
  expect(await logIn('viewer@example.com', 'a new password')).toBe(303)
})

it('sends emails that users requested themselves, however many invitations they received', async () => {
  cloud.enableAttemptLimits(TRIES.emails.window)
  const email = 'popular@example.com'
  for (let i = 0; i <= TRIES.emails.each; i++) {
    const params = { key: await cloud.addFile() }
    const body = { email, role: 'viewer' as const }
    const { members } = (await cloud.call('owner', 'POST /files/:key/members', { params, body })).json
    // The response tells the inviter if no email is sent.
    expect(members.at(-1)).toMatchObject({ email, pending: true })
    expect(members.at(-1)?.noLetter).toBe(i < TRIES.emails.each ? undefined : true)
  }
  await expect.poll(() => letters.length).toBe(TRIES.emails.each)
  letters = []
  await signUp(email)
  await nextCode()
  cloud.service.faults.limits = false
})

it('reports for every kind of invitation that no email can be sent', async () => {
  const { service } = cloud
  const { mail } = service
  const key = await cloud.addFile()
  const org = (await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })).json.org.id
  const inOrg = { params: { org }, body: { name: 'Design' } }
  const team = (await cloud.call('owner', 'POST /orgs/:org/teams', inOrg)).json.team.id
  const inTeam = { params: { team }, body: { name: 'Posters' } }
  const project = (await cloud.call('owner', 'POST /teams/:team/projects', inTeam)).json.project.id
  const body = { ...USUAL, email: { ...USUAL.email, invites: 'none' } }
  expect((await cloud.call('stranger', 'PUT /notifications/prefs', { body })).status).toBe(200)

  const role = 'viewer' as const
  const invite = async (name: string) => {
    const email = (place: string) => `${place}-${name}@example.com`
    const toFile = (email: string) =>
      cloud.call('owner', 'POST /files/:key/members', { params: { key }, body: { email, role } })
    const answers = [
      await toFile(email('file')),
      await toFile('stranger@example.com'),
      await cloud.call('owner', 'PUT /files/:key/prototype-members', {
        params: { key },
        body: { email: email('prototype') },
      }),
      await cloud.call('owner', 'PUT /teams/:team/members', {
        params: { team },
        body: { email: email('team'), role },
      }),
      await cloud.call('owner', 'PUT /projects/:project/members', {
        params: { project },
        body: { email: email('folder'), role },
      }),
      await cloud.call('owner', 'POST /orgs/:org/admin/people', {
        params: { org },
        body: { emails: [email('console')], role: 'member' },
      }),
    ]
    await cloud.call('owner', 'DELETE /files/:key/members/:email', {
      params: { key, email: 'stranger@example.com' },
    })
    expect(answers.map(({ status }) => status)).toEqual(Array(6).fill(200))
    return answers.map(({ text }) => text.match(/"noLetter":true/g)?.length ?? 0)
  }
  expect(await invite('up')).toEqual(Array(6).fill(0))
  service.mail = { ...mail, isDown: () => true }
  expect(await invite('down')).toEqual(Array(6).fill(1))
  service.mail = mail
  await expect.poll(() => letters.length).toBe(10)
  expect(letters.map(({ to }) => to)).not.toContain('stranger@example.com')
  letters = []
})

it('removes line breaks and control characters from names in emails', async () => {
  const key = await cloud.addFile({ name: 'Plan\r\n\r\nSet-up code: \u001b[2J1234' })
  const body = { email: 'next@example.com', role: 'viewer' as const }
  await cloud.call('owner', 'POST /files/:key/members', { params: { key }, body })
  await expect.poll(() => letters.length).toBe(1)
  const [{ subject, text }] = letters
  letters = []
  expect(subject).toBe('owner shared “Plan Set-up code: [2J1234” with you')
  expect(text.split('\n')[0]).toBe('owner shared the file “Plan Set-up code: [2J1234” with you in Mirelo.')
})

it('sends emails through a mail server, with few connections at a time', async () => {
  let heard = ''
  const open = new Set<Socket>()
  let most = 0
  const server = createServer((socket) => {
    open.add(socket)
    most = Math.max(most, open.size)
    socket.on('close', () => open.delete(socket))
    let reading = false
    let letter = ''
    socket.write('220 test\r\n')
    socket.on('data', (bytes) => {
      const text = bytes.toString()
      heard += text
      letter += text
      if (reading && !letter.endsWith('\r\n.\r\n')) return
      const answer = reading ? '250 kept' : /^DATA/i.test(text) ? '354 go on' : '250 AUTH PLAIN'
      reading = answer.startsWith('354')
      socket.write(/^AUTH/i.test(text) ? '235 welcome\r\n' : `${answer}\r\n`)
    })
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as { port: number }
  const mail = createSmtpMailer(`smtp://me%40example.com:pass@127.0.0.1:${port}`)
  const letter = { subject: 'Çizim', text: 'Merhaba', html: '<p>Merhaba</p>' }
  const people = Array.from({ length: 20 }, (_, i) => `ada${i}@example.com`)
  await Promise.all(people.map((to) => mail.send({ to, ...letter })))
  // The limit is lower, but earlier connections may still be closing.
  expect(most).toBeLessThan(7)
  // Two addresses in one string are refused. Otherwise emails to the second one wouldn't count for its limit.
  await expect(mail.send({ to: 'eve,ben@example.com', ...letter })).rejects.toThrow()
  expect(mail.isDown?.()).toBe(false)
  server.close()
  await expect(mail.send({ to: 'late@example.com', ...letter })).rejects.toThrow()
  expect(mail.isDown?.()).toBe(true)
  expect(heard).toContain(`AUTH PLAIN ${Buffer.from('\0me@example.com\0pass').toString('base64')}`)
  for (const to of people) expect(heard).toContain(`RCPT TO:<${to}>`)
  expect(heard).not.toContain('<ben@example.com>')
  expect(heard).toContain('From: Mirelo <me@example.com>')
})
