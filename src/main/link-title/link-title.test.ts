/*
 * Tests title lookup from the inside out. The parsing functions first get literal strings and
 * hand-made streams, so their limits show without a network. Then `fetchLinkTitle` runs with a
 * fake `fetcher`, whose call count shows which URLs were refused before sending. Last comes a real
 * server on the loopback address, which records the `Host` header of what arrives.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test, vi } from 'vitest'
import type { Resolver } from '../guarded-request.ts'
import { fetchLinkTitle, type LinkTitleOptions } from './link-title.ts'
import { decodePage, parseTitle, readUntilTitle } from './parse-title.ts'

// Entities are replaced in a single pass, so an escaped ampersand entity is decoded once, not
// twice. The lone surrogate D800 becomes U+FFFD, while an unknown name stays as written.
test.each([
  ['<TITLE lang="en">\n A &amp;amp; B\n</title >', 'A &amp; B'],
  ['<title>&#x41;&#66;&#xD800; &Ouml;deme &ccedil;i&unknown;</title>', 'AB\ufffd Ödeme çi&unknown;'],
  ['<title>  </title>', null],
  ['<titles>a</titles>', null],
  [`<title>${'x'.repeat(400)}</title>`, 'x'.repeat(300)],
])('%s', (html, title) => {
  expect(parseTitle(html)).toBe(title)
})

test('quickly rejects a page that is designed to slow down the search', () => {
  // Each input has 7 × 70,000 = 490,000 characters, just under the 512 KiB that a fetch reads. The
  // first has no `>` at all, the second no closing tag.
  expect(parseTitle('<title '.repeat(70_000))).toBeNull()
  expect(parseTitle('<title>'.repeat(70_000))).toBeNull()
})

test('decodes a page’s own character set, and reads only up to the end of its title', async () => {
  // Byte DE is Ş in ISO-8859-9 but Þ in Latin-1. `nonsense` makes `TextDecoder` throw, so the meta
  // tag decides.
  const turkish = Buffer.from('<meta charset="iso-8859-9"><title>\xde</title>', 'latin1')
  expect(decodePage(turkish, 'text/html; charset=nonsense')).toContain('Ş')
  const stream = new ReadableStream({
    pull: (controller) => controller.enqueue(Buffer.from('<title>a</ti')),
  })
  // The stream never ends or completes the tag: 12-byte chunks fill 12, 24, then 30 bytes, the
  // third cut to 6.
  expect(await readUntilTitle(new Response(stream), 30)).toHaveLength(30)
  const chunks = ['<title>a</ti', 'tle>', 'never']
  const parts = new ReadableStream({ pull: (controller) => controller.enqueue(Buffer.from(chunks.shift()!)) })
  expect(decodePage(await readUntilTitle(new Response(parts), 999), '')).toBe('<title>a</title>')
})

const page = (title: string, init: ResponseInit = {}) =>
  new Response(`<title>${title}</title>`, { headers: { 'content-type': 'text/html' }, ...init })
const moved = (location: string) => new Response(null, { status: 302, headers: { location } })

test('sends no requests to private addresses, not even after a redirect', async () => {
  const fetcher = vi.fn(async (url: URL) =>
    url.pathname === '/in' ? moved('https://10.0.0.1/') : page('Docs'),
  )
  const ask = (url: unknown, more: LinkTitleOptions = {}) =>
    fetchLinkTitle(url, { fetcher, ...more }).then(({ title }) => title)
  expect(await ask('https://a.test/')).toBe('Docs')
  expect(await ask('https://a.test/in')).toBeNull()
  // One request for the first URL and one for `/in`; the redirect's target is refused before it is
  // fetched.
  expect(fetcher).toHaveBeenCalledTimes(2)
  const refused = ['http://a.test/', 'https://me@a.test/', `https://a.test/${'x'.repeat(2048)}`, 'no link', 7]
  for (const url of [...refused, 'https://localhost/', 'https://[::1]/']) expect(await ask(url)).toBeNull()
  const resolver: Resolver = async () => [
    { address: '8.8.8.8', family: 4 },
    { address: '10.0.0.1', family: 4 },
  ]
  // One private address among the answers is enough to refuse the host. Passing a resolver turns
  // this check on even with a `fetcher`.
  expect(await ask('https://a.test/', { resolver })).toBeNull()
  expect(fetcher).toHaveBeenCalledTimes(2)
  // Each answer leads to `/again`, so the loop gives up after six requests.
  expect(await ask('https://a.test/', { fetcher: async () => moved('/again') })).toBeNull()
  expect(await ask('https://a.test/', { fetcher: async () => page('Lost', { status: 404 }) })).toBeNull()
})

test('connects to the IP address that was checked', async () => {
  const hosts: unknown[] = []
  const server = createServer((request, answer) => {
    hosts.push(request.headers.host)
    answer.writeHead(request.url === '/' ? 200 : Number(request.url!.slice(1)), {
      'content-type': 'text/html',
    })
    answer.end('<title>Here</title>')
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  const resolver: Resolver = async () => [{ address: '127.0.0.1', family: 4 }]
  const url = `http://docs.test:${port}/`
  const options = { schemes: ['http:'], resolver, allowLocal: true }
  expect(await fetchLinkTitle(url, options)).toEqual({ title: 'Here' })
  expect(await fetchLinkTitle(url, { ...options, allowLocal: false })).toEqual({ title: null })
  // The single entry shows that the call without `allowLocal` sent nothing, and that the header
  // keeps the name although the connection goes to the resolver's address.
  expect(hosts).toEqual([`docs.test:${port}`])
  // a status code for which no `Response` can be created must not end the process
  for (const status of [205, 999])
    expect(await fetchLinkTitle(`${url}${status}`, options)).toEqual({ title: null })
  server.close()
})
