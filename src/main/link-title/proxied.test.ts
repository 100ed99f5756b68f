/*
 * Runs a site and a proxy on loopback ports and points this process's proxy variables at the
 * proxy. Both servers answer with the received `Host` header as the title, so a result shows which
 * name was requested. The proxy also records what it is asked for in `asked`; if its length stays
 * the same, a request was refused or went directly.
 */
import { createServer, type Server } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Resolver } from '../guarded-request.ts'
import { fetchForPlugin } from '../plugins/plugin-fetch.ts'
import { fetchLinkTitle } from './link-title.ts'

/** Simulates a device that reaches the internet only through a proxy, and therefore can't resolve any host name. */
const unknown: Resolver = async () => {
  throw new Error('ENOTFOUND')
}
const inside: Resolver = async () => [{ address: '10.0.0.7', family: 4 }]

let site: Server
let proxy: Server
const asked: (string | undefined)[] = []
/**
 * A copy, because the setup changes `process.env` itself.
 */
const before = { ...process.env }
const portOf = (server: Server) => (server.address() as AddressInfo).port
beforeAll(async () => {
  site = createServer((request, answer) => {
    answer.writeHead(200, { 'content-type': 'text/html' })
    answer.end(`<title>${request.headers.host}</title>`)
  })
  // This proxy connects every request to the same test site.
  proxy = createServer((request, answer) => {
    // A plain HTTP request to a proxy carries the full URL here, whereas `connect` below receives
    // only host and port.
    asked.push(request.url)
    answer.writeHead(200, { 'content-type': 'text/html' })
    answer.end(`<title>${request.headers.host}</title>`)
  })
  proxy.on('connect', ({ url }, client) => {
    asked.push(url)
    const there = connect(portOf(site), '127.0.0.1', () => {
      // The client waits for this answer before it uses the tunnel, so it has to precede the piped
      // bytes.
      client.write('HTTP/1.1 200 OK\r\n\r\n')
      there.pipe(client).pipe(there)
    })
    // Without a listener, an `error` event on the socket would become an uncaught exception.
    client.on('error', () => there.destroy())
  })
  for (const server of [site, proxy]) await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  for (const name of ['http_proxy', 'https_proxy']) process.env[name] = `http://127.0.0.1:${portOf(proxy)}`
  // the module with which a process sends its requests through the system's proxy
  await import('../../store/proxy.ts')
})
afterAll(() => {
  process.env = before
  for (const server of [site, proxy]) server.close()
})

/**
 * Turns a failure into its message, so the tests can compare either outcome as a string.
 */
const request = (url: string, resolver: Resolver, domains = ['http://api.test', 'http://wiki.test']) =>
  fetchForPlugin(domains, url, null, { ownPort: 1, resolver }).then(
    ({ body }) => new TextDecoder().decode(body),
    (error: Error) => error.message,
  )

test('requests of plugins and for link titles use the proxy, except to private addresses, which are rejected', async () => {
  const title = { schemes: ['http:'], resolver: unknown }
  expect(await fetchLinkTitle('http://docs.test/', title)).toEqual({ title: 'docs.test' })
  expect(await request('http://api.test/', unknown)).toBe('<title>api.test</title>')
  const before = asked.length
  // The two requests above must have reached the proxy, or the unchanged count below would prove
  // nothing.
  expect(before).toBeGreaterThan(1)
  expect(await fetchLinkTitle('http://wiki.test/', { ...title, resolver: inside })).toEqual({ title: null })
  // Refused for its literal address, before the resolver or the proxy is asked.
  expect(await fetchLinkTitle('http://10.0.0.7/', title)).toEqual({ title: null })
  expect(await request('http://wiki.test/', inside)).toMatch(/^Failed to fetch/)
  expect(asked).toHaveLength(before)
  // Requests to a local server that the plugin's manifest names don't use the proxy.
  const here = `http://127.0.0.1:${portOf(site)}`
  expect(await request(here, unknown, [here])).toContain('127.0.0.1')
  expect(asked).toHaveLength(before)
})
