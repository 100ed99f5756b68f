/*
 * Runs a whole `FontService` on a temporary folder, with a local HTTP server in the place of
 * Google and of the server for shared fonts. Before a test, the folder, the server and the list of
 * requests are new and `answers` is empty; the test adds the answers it needs before the call that
 * asks for them. Services made by `start` are collected, so that they can be stopped before the
 * server closes and the folder is deleted. The test of late catalogues uses its own `fetch` and
 * fake timers instead of the server.
 */
import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createTestFont, createTestFontFile } from '../../shared/fonts/fixture.ts'
import { createMirrorUrls } from '../../shared/fonts/google.ts'
import { FontService, type FontServiceOptions } from './font-service.ts'
import type { FontSession } from './shared-fonts.ts'

let base: string
let server: Server
let address: string
/** Functions that create the responses of the test server, by path. Other paths get status 404. */
let answers: Map<string, (request: IncomingMessage, body: Buffer) => string | Uint8Array | number>
/**
 * Method and decoded path of each request that reached the server. An unchanged length shows that
 * a call was answered from disk.
 */
let asked: string[]
const services: FontService[] = []

beforeEach(async () => {
  base = mkdtempSync(join(tmpdir(), 'fonts-'))
  answers = new Map()
  asked = []
  server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    // Decoding lets tests write their keys as plain text, such as "/downloads?family=Open Face".
    const path = decodeURIComponent(request.url ?? '')
    asked.push(`${request.method} ${path}`)
    // The key ends at the first "&", so "/subset?family=Vary&text=Vary" is answered by
    // "/subset?family=Vary". A number is sent as a status without a body.
    const answer = answers.get(path.split('&')[0] as string)?.(request, Buffer.concat(chunks)) ?? 404
    if (typeof answer === 'number') response.writeHead(answer).end()
    else response.end(answer)
  })
  // Port 0 makes the system choose a free port, so the address is known only after the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(async () => {
  for (const service of services.splice(0)) service.stop()
  // `close` waits for open connections, and `fetch` may keep some open for reuse.
  server.closeAllConnections()
  await new Promise((resolve) => server.close(resolve))
  rmSync(base, { recursive: true, force: true })
})

const folder = () => join(base, 'system')
/**
 * Services started in the same test share one data folder, so a second one finds what the first
 * stored. Passing `folders` keeps the fonts of the device out of the results, and the short
 * `quietMs` keeps the waiting for the watcher short.
 */
const start = (options: Partial<FontServiceOptions> = {}) => {
  const service = new FontService({
    userData: join(base, 'data'),
    google: createMirrorUrls(address),
    folders: [{ path: folder(), source: 'system' }],
    quietMs: 30,
    ...options,
  })
  services.push(service)
  return service
}
const install = (name: string, bytes: Uint8Array, below = '') => {
  mkdirSync(join(folder(), below), { recursive: true })
  writeFileSync(join(folder(), below, name), bytes)
}
const families = async (service: FontService) => (await service.index()).faces.map((face) => face.family)
/**
 * Builds a catalogue response. Its first line isn't JSON, so the parser has to remove that line
 * before it reads the rest.
 */
const google = (...families: object[]) => `)]}'\n${JSON.stringify({ familyMetadataList: families })}`

test('lists and reads installed fonts; a font copied into a folder appears and is announced once', async () => {
  install('b.ttf', createTestFont('Beta'))
  install('a.otf', createTestFont('Alpha', 'Bold', 700), 'below')
  // The content is a valid font, so only the file's extension can keep it out of the list.
  install('notes.txt', createTestFont('Not a font file'))
  install('broken.ttf', new Uint8Array(40))
  // Neither this folder nor its parent exists yet. It is created further down, while the service
  // is already watching.
  const later = join(base, 'home/fonts')
  const service = start({
    folders: [
      { path: folder(), source: 'system' },
      { path: later, source: 'user' },
    ],
  })
  expect(await families(service)).toEqual(['Alpha', 'Beta'])
  const [alpha] = (await service.index()).faces
  expect(await service.read(alpha?.id ?? '')).toEqual(createTestFont('Alpha', 'Bold', 700))
  // An ID without the prefix "g:" or "s:" is looked up among the installed fonts. An unknown one
  // makes the service build its index before it gives up.
  await expect(service.read('f0-0')).rejects.toThrow('fonts: no face f0-0')

  const heard = vi.fn()
  service.onChanged = heard
  service.startWatching()
  install('c.ttf', createTestFont('Gamma'))
  await vi.waitFor(async () => expect(await families(service)).toEqual(['Alpha', 'Beta', 'Gamma']))
  const { added, failed } = await service.uploaded.add([
    join(folder(), 'b.ttf'),
    join(folder(), 'broken.ttf'),
  ])
  expect([added, failed]).toEqual([1, ['broken.ttf']])
  // One announcement is for the copied Gamma and one for the upload. The index must carry the
  // version that was announced last.
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(2))
  expect((await service.index()).version).toBe(heard.mock.lastCall?.[0])
  expect(await families(service)).toEqual(['Alpha', 'Beta', 'Beta', 'Gamma'])
  // A scan that finds the same fonts has the same signature as the current index, so nothing is
  // announced.
  await service.rescan()
  expect(heard).toHaveBeenCalledTimes(2)

  // replace a font by a new version with the same name
  const before = (await service.index()).faces.find((face) => face.family === 'Gamma')
  // The bytes are the same as before, so only the time of writing can reveal the replacement. The
  // ID stays, because path and index do, and `written` is the one field that differs.
  install('c.ttf', createTestFont('Gamma'))
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(3))
  const after = (await service.index()).faces.find((face) => face.family === 'Gamma')
  expect(after).toEqual({ ...before, written: expect.any(Number) })
  expect(after).not.toEqual(before)

  // add a font in a subfolder, and one in a folder that didn't exist when watching began
  install('d.ttf', createTestFont('Delta'), 'below')
  mkdirSync(later, { recursive: true })
  writeFileSync(join(later, 'e.ttf'), createTestFont('Epsilon'))
  await vi.waitFor(async () =>
    expect(await families(service)).toEqual(['Alpha', 'Beta', 'Beta', 'Delta', 'Epsilon', 'Gamma']),
  )
  // The upload is a copy of b.ttf, so removing it leaves the other Beta in the system folder.
  const [uploaded] = await service.uploaded.list()
  await service.uploaded.remove(uploaded?.id ?? '')
  await vi.waitFor(async () =>
    expect(await families(service)).toEqual(['Alpha', 'Beta', 'Delta', 'Epsilon', 'Gamma']),
  )
})

test('a second start parses only changed files', async () => {
  install('a.ttf', createTestFont('Alpha'))
  install('b.ttf', createTestFont('Beta'))
  const path = join(folder(), 'a.ttf')
  utimesSync(path, 1000, 1000)
  await start().index()
  // The content changes, but size and time stay the same. The new name would appear only if the file were parsed again.
  writeFileSync(path, createTestFont('Alphb'))
  utimesSync(path, 1000, 1000)
  // Here neither the length of the name nor the time of writing is held still, so this file is
  // parsed again.
  install('b.ttf', createTestFont('Better'))
  expect(await families(start())).toEqual(['Alpha', 'Better'])
})

test('Google fonts come from the repository or else the download list, and invalid files are never kept', async () => {
  // Weight 450 isn't offered as a style. Open Face loses one style by that, and Odd disappears
  // because it has no other. The styles of a variable family share one ID, since they come from
  // the same file.
  answers.set('/catalog', () =>
    google(
      { family: 'Open Face', category: 'Serif', popularity: 2, fonts: { 400: {}, '700i': {}, 450: {} } },
      {
        family: 'Vary',
        axes: [{ tag: 'wght', min: 100, max: 900, defaultValue: 400 }],
        fonts: { 400: {}, 700: {} },
      },
      { family: 'Odd', fonts: { 450: {} } },
    ),
  )
  const service = start()
  const list = (await service.index()).google
  expect(list.map((f) => f.styles.map((s) => `${s.id} ${s.style}`))).toEqual([
    ['g:400:Open Face Regular', 'g:700i:Open Face Bold Italic'],
    ['g:v:Vary Regular', 'g:v:Vary Bold'],
  ])

  answers.set(
    '/repository/ofl/vary/METADATA.pb',
    () => 'name: "Vary"\nfonts {\n  style: "normal"\n  weight: 400\n  filename: "Vary[wght].ttf"\n}\n',
  )
  answers.set('/repository/ofl/vary/Vary[wght].ttf', () => createTestFont('Vary'))
  expect(await service.read('g:v:Vary')).toEqual(createTestFont('Vary'))
  // The second read must find both the list of the family's files and the font itself on disk,
  // without a single request.
  const before = asked.length
  await service.read('g:v:Vary')
  expect(asked.length).toBe(before)

  // Neither entry can provide a file: the first name contains a path, and the server has no answer
  // for the second. Both reads of Open Face therefore go on to the download list.
  answers.set('/repository/apache/openface/METADATA.pb', () =>
    ['../../escape.ttf', 'Open-Bold.ttf']
      .map((name) => `fonts {\n  style: "normal"\n  weight: 700\n  filename: "${name}"\n}`)
      .join('\n'),
  )
  answers.set('/downloads?family=Open Face', () =>
    JSON.stringify({
      manifest: {
        fileRefs: [
          { filename: 'static/OpenFace-Regular.ttf', url: `${address}/broken` },
          { filename: 'static/OpenFace-BoldItalic.ttf', url: `${address}/bold-italic` },
        ],
      },
    }),
  )
  // The status is 200, so only a look at the bytes shows that this isn't a font.
  answers.set('/broken', () => '<html>sign in</html>')
  answers.set('/bold-italic', () => createTestFont('Open Face', 'Bold Italic', 700))
  expect(await service.read('g:700i:Open Face')).toEqual(createTestFont('Open Face', 'Bold Italic', 700))
  await expect(service.read('g:400:Open Face')).rejects.toThrow('google fonts: no file for Open Face Regular')
  await expect(service.read('g:400:../..')).rejects.toThrow('google fonts: bad id')
  expect(readdirSync(join(base, 'data/fonts/google/openface/list'))).toEqual(['OpenFace-BoldItalic.ttf'])
  // This is where the first name in the metadata would lead: "../../escape.ttf", seen from
  // data/fonts/google/openface.
  expect(existsSync(join(base, 'data/fonts/escape.ttf'))).toBe(false)

  answers.set(
    '/subset?family=Vary',
    () => `@font-face { src: url(${address}/bold-italic) format('truetype') }`,
  )
  expect((await service.google.loadPreviewFont('Vary', 'Vary')).length).toBeGreaterThan(100)
})

// On the slow line the first request takes 1200 ms, longer than the second that the index waits
// for the catalogue. On the offline device the requests at the start and after one minute fail,
// and the third, after two minutes, succeeds.
test.each([
  ['slow connection', (asked: number) => new Promise<void>((resolve) => setTimeout(resolve, asked * 1200))],
  [
    'device that was offline',
    async (asked: number) => {
      if (asked < 3) throw new Error('offline')
    },
  ],
])('announces the Google catalogue when it arrives late on a %s', async (_, line) => {
  // Only these two functions are replaced, so file access goes on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  let asked = 0
  const service = start({
    fetch: async () => {
      await line(++asked)
      return new Response(google({ family: 'Late', fonts: { 400: {} } }))
    },
  })
  const heard = vi.fn()
  service.onChanged = heard
  const index = service.index()
  // The catalogue is looked for on disk first, so the request isn't out yet when `index` returns
  // its promise.
  await vi.waitFor(() => expect(asked).toBe(1))
  await vi.advanceTimersByTimeAsync(1100)
  expect((await index).google).toEqual([])
  // Each retry is scheduled after the previous request has failed, so the clock moves on in steps
  // of a minute. Three of them cover both retries.
  for (let minute = 0; minute < 3; minute++) await vi.advanceTimersByTimeAsync(60_000)
  // A downloaded catalogue is written to disk before it is announced, and that takes real time.
  vi.useRealTimers()
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(1))
  expect((await service.index()).google.map((each) => each.family)).toEqual(['Late'])
})

test('lists the shared fonts of the signed-in account only, and verifies their files', async () => {
  const bytes = createTestFont('House')
  const sha1 = createHash('sha1').update(bytes).digest('hex')
  const face = { id: 'h1', family: 'House', style: 'Regular', sha1, format: 'ttf', orgId: 'o1', teamId: null }
  // The service asks for the session through a function, so assigning this variable switches the
  // account of a running service.
  let session: FontSession | null = { server: address, token: 'one', userId: 'u1' }
  answers.set('/me/fonts', (request) => {
    if (request.headers.authorization !== 'Bearer one') return 401
    // The second entry has an ID that contains a path and lacks most fields. It must be dropped
    // without spoiling the rest of the list.
    return JSON.stringify({ version: '1', faces: [face, { id: '../x', family: 'Bad' }] })
  })
  answers.set(`/fonts/${sha1}`, () => bytes)
  const service = start({ session: () => session })
  expect(await service.shared.refresh()).toBe(true)
  expect((await service.shared.list()).map((each) => each.family)).toEqual(['House'])
  expect(await service.read('s:h1')).toEqual(bytes)

  // A font file that isn't listed any more is deleted. The list and other files in the folder stay.
  const kept = join(base, 'data/fonts/shared')
  // The copy has a name of the same form as a font file, but no listed face refers to it. The name
  // "notes" doesn't have that form, so cleaning up must pass it by.
  copyFileSync(join(kept, `${sha1}.ttf`), join(kept, `${'0'.repeat(40)}.ttf`))
  writeFileSync(join(kept, 'notes'), '')
  await service.shared.refresh()
  expect(readdirSync(kept).sort()).toEqual([`${sha1}.ttf`, 'list.json', 'notes'].sort())

  session = { server: address, token: 'two', userId: 'u2' }
  expect(await service.shared.list()).toEqual([])
  await expect(service.read('s:h1')).rejects.toThrow('shared fonts: no face h1')
  // User and token are those of the stored list, but the server differs. A list belongs to both
  // server and user, so it isn't shown here.
  session = { server: 'http://127.0.0.1:1', token: 'one', userId: 'u1' }
  expect(await start({ session: () => session }).shared.list()).toEqual([])
})

test('uploads each picked font once, and reports failures for each file', async () => {
  const session = { server: address, token: 'one', userId: 'u1' }
  const scope = { type: 'team', orgId: 'o1', teamId: 't1' } as const
  answers.set('/me/fonts', () => '{"faces":[]}')
  // Conflicts are reported only if the request names team t1, so the expected conflicts also prove
  // that the scope was sent.
  answers.set('/orgs/o1/fonts/check', (_, body) => {
    const { families, teamId } = JSON.parse(body.toString())
    return JSON.stringify({
      conflicts: teamId === 't1' ? families.map((family: string) => ({ family, existing: 1 })) : [],
    })
  })
  // The answer repeats the file name from the header and the size of the body, which shows what
  // was really uploaded. Without the query the same address answers 409.
  answers.set('/orgs/o1/teams/t1/fonts?onConflict=replace', (request, body) =>
    JSON.stringify({ replaced: [{ name: request.headers['x-font-file-name'], size: body.length }] }),
  )
  answers.set('/orgs/o1/teams/t1/fonts', () => 409)
  const file = (name: string, content: Uint8Array) => {
    writeFileSync(join(base, name), content)
    return join(base, name)
  }
  const many = createTestFontFile(
    ...['A', 'B'].map((name) => ({
      names: [[3, 1, 1033, 1, name]] as [number, number, number, number, string][],
    })),
  )
  const { shared } = start({ session: () => session })
  // Three files pass and three fail, for different reasons: a collection, a valid font with the
  // wrong extension, and the right extension without a font inside.
  const picked = await shared.prepareUpload(scope, [
    file('one ü.ttf', createTestFont('One')),
    file('two.ttf', createTestFont('Two')),
    file('three.ttf', createTestFont('Three')),
    file('collection.ttf', many),
    file('text.txt', createTestFont('X')),
    file('text.otf', new TextEncoder().encode('no font here')),
  ])
  expect(picked.failed.map(({ reason }) => reason)).toEqual([
    "Font collections (.TTC) can't be uploaded",
    'Only .TTF and .OTF files can be uploaded',
    'Not a font file',
  ])
  expect(picked.conflicts.map((c: { family: string }) => c.family)).toEqual(['One', 'Two', 'Three'])
  // The file changes between picking and uploading, so its token must no longer be accepted, even
  // with the choice to replace.
  file('two.ttf', createTestFont('Twa'))
  const [one, two, three] = picked.candidates.map(({ token }) => token) as [string, string, string]
  // Three has no choice for its conflict, so it is sent without the query and gets 409. The second
  // use of `one` finds its token spent, and its failure has no file name because nothing is known
  // about it any more.
  const result = await shared.upload(scope, [one, two, three, one], { One: 'replace', Two: 'replace' })
  // The name arrives percent-encoded, as a header can't carry every character: "one ü.ttf" becomes
  // "one%20%C3%BC.ttf".
  expect(result.replaced).toEqual([{ name: 'one%20%C3%BC.ttf', size: createTestFont('One').length }])
  expect(result.failed).toEqual([
    { fileName: 'two.ttf', reason: 'The file changed since it was picked. Pick it again.' },
    {
      fileName: 'three.ttf',
      reason: 'A font with this name was uploaded meanwhile. Upload it again to choose.',
    },
    { fileName: '', reason: 'The file was picked too long ago. Pick it again.' },
  ])
})
