/*
 * Runs `fetchForPlugin` against a real HTTP server on this computer, with a resolver that maps
 * every host name to 127.0.0.1. This shows which entries in the allowed domains open the local
 * network, also after a redirect, and that the application's own port stays closed.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { fetchForPlugin } from './plugin-fetch.ts'

let server: Server
let port: number
beforeAll(async () => {
  server = createServer((request, response) => {
    // "/to?" followed by an encoded URL answers with a redirect to that URL. Every other path
    // answers "hello".
    const to = request.url?.startsWith('/to?') && decodeURIComponent(request.url.slice(4))
    response.writeHead(to ? 302 : 200, to ? { Location: to } : {}).end('hello')
  })
  // Port 0 lets the system choose a free port, which replaces PORT in the domains and paths below.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  port = (server.address() as AddressInfo).port
})
afterAll(() => void server.close())

const ask = async (domains: string[], host: string, path = '/', ownPort = 1) => {
  const fill = (text: string) => text.replaceAll('PORT', String(port))
  const resolver = async () => [{ address: '127.0.0.1', family: 4 }]
  const options = { ownPort, resolver }
  const url = `http://${host}:${port}${fill(path)}`
  // Success and failure both become text, so the table can compare them. The rest of the URL is
  // cut from messages because the port differs in each run.
  return fetchForPlugin(domains.map(fill), url, null, options).then(
    ({ body }) => new TextDecoder().decode(body),
    (error: Error) => error.message.replace(/:\/\/.*? /, ' '),
  )
}
const REFUSED = "Failed to fetch: http isn't in the plugin's allowed domains (networkAccess in its manifest)"

test.each([
  // A host name that resolves to the local network isn't enough. The manifest must also list the IP address.
  [['http://api.example:PORT'], 'api.example', '/', REFUSED],
  [['http://api.example:PORT', 'http://127.0.0.1:PORT'], 'api.example', '/', 'hello'],
  [['http://localhost:PORT'], 'localhost', '/', 'hello'],
  [['http://127.0.0.1:PORT'], '127.0.0.1', '/', 'hello'],
  [['http://127.0.0.1:PORT'], '127.0.0.1', '/to?http%3A%2F%2Fapi.example%3APORT%2F', REFUSED],
  [['http://127.0.0.1:PORT'], '127.0.0.1', '/to?%2Fagain', 'hello'],
  [['*'], '127.0.0.1', '/', REFUSED],
])('a plugin with the allowed domains %j requests %s%s: %s', async (domains, host, path, answer) => {
  expect(await ask(domains, host, path)).toBe(answer)
})

test('rejects requests to the application’s own server', async () => {
  // The same domain and host succeed in the table above, so only `ownPort` makes the difference
  // here.
  expect(await ask(['http://localhost:PORT'], 'localhost', '/', port)).toBe(REFUSED)
})
