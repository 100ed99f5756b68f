/*
 * Writes a small web build to a temporary folder, starts a test cloud on it and checks over HTTP
 * what the service sends, redirects and refuses. The first half requests the page, a script and
 * paths that must stay closed, the second half follows file links and reads the invitation emails
 * from the service's data folder. The order matters at the start: the settings are read once
 * without `index.html` to see them rejected, and the cloud starts only when the page exists.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { readSettings } from '../settings.ts'
import { startTestCloud } from '../testing/service.ts'

it('opens links in the web build, if one is configured', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-web-'))
  const web = join(folder, 'pages')
  await mkdir(join(web, 'assets'), { recursive: true })
  // This file lies beside the served folder, not in it. If the service decoded `/..%2fsecret` and
  // joined it to the folder, it would end up exactly here.
  await writeFile(join(folder, 'secret'), 'secret')
  await writeFile(join(web, '.hidden'), 'hidden')
  await writeFile(join(web, 'assets', 'boot-1.js'), 'boot()')
  const env = { MIRELO_CLOUD_WEB: web }
  expect(() => readSettings(env)).toThrow('no index.html')
  await writeFile(join(web, 'index.html'), 'the application')
  const cloud = await startTestCloud({ web: readSettings(env).web })

  // Redirects aren't followed, so that a test sees the redirect itself. The second value is then
  // its target, and for other answers the content type.
  const get = async (path: string) => {
    const got = await fetch(cloud.service.origin + path, { redirect: 'manual' })
    return [got.status, got.headers.get('location') ?? got.headers.get('content-type'), await got.text()]
  }
  // The text comes back unchanged because it has no `<html` tag in which the server could put its
  // attribute.
  expect(await get('/?editor&file=x')).toEqual([200, 'text/html; charset=utf-8', 'the application'])
  expect(await get('/assets/boot-1.js')).toEqual([200, 'text/javascript; charset=utf-8', 'boot()'])
  // `fetch` asks for gzip by default and unpacks the body itself, so only the header shows that
  // the script was compressed.
  const script = await fetch(`${cloud.service.origin}/assets/boot-1.js`)
  expect(script.headers.get('content-encoding')).toBe('gzip')
  const plain = { headers: { 'accept-encoding': 'identity' } }
  expect(await (await fetch(`${cloud.service.origin}/assets/boot-1.js`, plain)).text()).toBe('boot()')
  // Same port, but another name for this device. The redirect has to keep the whole query, or the
  // user would lose the file they wanted to open.
  const typed = cloud.service.origin.replace('127.0.0.1', 'localhost')
  const led = await fetch(`${typed}/?editor&file=x`, { redirect: 'manual' })
  expect(led.headers.get('location')).toBe(`${cloud.service.origin}/?editor&file=x`)
  // The reasons differ: a name that begins with a dot or contains `%` doesn't match the allowed
  // pattern, `/assets` is a folder, and `/me/none` is neither a route nor a file.
  for (const path of ['/.hidden', '/..%2fsecret', '/assets/%2e%2e/%2e%2e/secret', '/assets', '/me/none'])
    expect((await get(path))[0], path).toBe(404)
  // `/me` is a route, so the web build leaves it alone and the route itself answers that nobody is
  // logged in.
  expect((await get('/me'))[0]).toBe(401)
  // The link opens the editor page even if it gives no access to the editor, because the user may have more rights
  // after logging in.
  const file = await cloud.addFile({ proto_link_access: 'viewer' })
  expect((await get(`/f/${file}?node-id=1-2`))[1]).toBe(`/?editor&file=${file}&node-id=1-2`)
  expect((await get(`/f/${file}?m=proto`))[1]).toBe(`/?present&file=${file}&m=proto`)
  const expired = await cloud.addFile({ link_access: 'viewer', link_expires_at: 1 })
  expect((await get(`/f/${expired}`))[1]).toBe(`/?editor&file=${expired}`)

  // Links in emails open the web build, too. The emails don't contain the file's key, because the recipient's address
  // isn't confirmed yet.
  const invited = { email: 'zoe@example.com', role: 'viewer' } as const
  await cloud.call('owner', 'POST /files/:key/members', { params: { key: file }, body: invited })
  const { org } = (await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })).json
  const { team } = (
    await cloud.call('owner', 'POST /orgs/:org/teams', { params: { org: org.id }, body: { name: 'Brand' } })
  ).json
  await cloud.call('owner', 'PUT /teams/:team/members', { params: { team: team.id }, body: invited })
  const { origin, settings } = cloud.service
  // Retried until both emails are there, one for the file and one for the team. The order of the
  // folder's entries isn't fixed, so the texts are joined and searched as one.
  const letters = await vi.waitFor(async () => {
    const mail = join(settings.data, 'mail')
    const names = (await readdir(mail)).filter((name) => name.endsWith('.txt'))
    expect(names.length).toBe(2)
    return (await Promise.all(names.map((name) => readFile(join(mail, name), 'utf8')))).join('\n')
  })
  expect(letters).toContain(`Open in Mirelo: ${origin}/?place=shared`)
  expect(letters).not.toContain(file)
  expect(letters).toContain('owner invited you to “Brand” of the organization “Studio” in Mirelo.')
  expect(letters).toContain(`Open in Mirelo: ${origin}/?org=${org.id}&team=${team.id}`)
  await cloud.stop()
  await rm(folder, { recursive: true })
})
