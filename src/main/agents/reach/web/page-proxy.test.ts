import { createServer, get, type IncomingMessage, request, type Server } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { PageProxy } from './page-proxy.ts'

const ONE = '93.184.216.34'
let site: Server
let proxy: PageProxy
let at: URL
let looked: string[]
let reached: string[]
let way: URL | null
/** The IP addresses that each lookup of a host name returns, one list per lookup. The last list is repeated. */
const NAMES: Record<string, string[][]> = {
  'site.example': [[ONE]],
  'rebind.example': [[ONE], ['127.0.0.1']],
  'both.example': [[ONE, '10.0.0.1']],
}

beforeEach(async () => {
  looked = []
  reached = []
  way = null
  site = createServer((asked, answer) =>
    answer.end(asked.url === '/large' ? 'x'.repeat(3_000_000) : `seen ${asked.url}`),
  )
  await new Promise<void>((done) => site.listen(0, '127.0.0.1', done))
  const { port } = site.address() as AddressInfo
  proxy = new PageProxy({
    allowedHosts: ['localhost:5173'],
    ownPorts: () => [],
    mostBytes: 2_000_000,
    proxy: () => way,
    async resolver(host) {
      const answers = NAMES[host] ?? [['127.0.0.1']]
      const found = answers[Math.min(looked.filter((name) => name === host).length, answers.length - 1)]!
      looked.push(host)
      return found.map((address) => ({ address, family: 4 }))
    },
    connectTo({ address }, to) {
      reached.push(`${address}:${to}`)
      return connect(port, '127.0.0.1')
    },
  })
  at = await proxy.start()
})
afterEach(() => {
  proxy.close()
  site.close()
  site.closeAllConnections()
})

test('connects through the device’s own proxy if it needs one', async () => {
  const asked: string[] = []
  const note = ({ method, url, headers }: IncomingMessage) =>
    asked.push(`${method} ${url} ${headers['proxy-authorization']}`)
  const next = createServer((request, answer) => {
    note(request)
    answer.end('by proxy')
  })
  next.on('connect', (request, client) => {
    note(request)
    const server = connect((site.address() as AddressInfo).port, '127.0.0.1', () => {
      client.write('HTTP/1.1 200 OK\r\n\r\n')
      client.pipe(server).pipe(client)
    })
    for (const socket of [client, server]) socket.on('error', () => {})
  })
  await new Promise<void>((done) => next.listen(0, '127.0.0.1', done))
  way = new URL(`http://ada:key@127.0.0.1:${(next.address() as AddressInfo).port}`)
  expect(await load('http://site.example/a')).toBe('by proxy')
  expect(await tunnel('site.example:443')).toBe('seen /in')
  expect(await load('http://10.0.0.1/')).toBe('403')
  const key = `Basic ${btoa('ada:key')}`
  expect(asked).toEqual([`GET http://site.example/a ${key}`, `CONNECT site.example:443 ${key}`])
  next.close()
  next.closeAllConnections()
})

/** Options of a request that the browser sends through the proxy. */
const said = (by = at) => ({
  host: by.hostname,
  port: by.port,
  agent: false,
  headers: { 'proxy-authorization': `Basic ${btoa(`${by.username}:${by.password}`)}` },
})
const load = (url: string, by?: URL) =>
  new Promise<string>((done) => {
    const asked = get({ ...said(by), path: url }, (answer) => {
      let text = ''
      answer.on('data', (chunk) => {
        text += chunk
      })
      answer.on('error', () => done('cut off'))
      answer.on('end', () => done(answer.statusCode === 200 ? text : String(answer.statusCode)))
    })
    asked.on('error', () => done('cut off'))
  })
const tunnel = (target: string, by?: URL) =>
  new Promise<string>((done) => {
    const asked = request({ ...said(by), method: 'CONNECT', path: target })
    asked.on('connect', (answer, socket) => {
      if (answer.statusCode !== 200) return done(String(answer.statusCode))
      socket.end('GET /in HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n')
      socket.on('data', (chunk) => done(String(chunk).split('\r\n\r\n')[1]!))
    })
    asked.on('error', () => done('cut off'))
    asked.end()
  })

test('connects to public and allowed hosts, at the address that was checked', async () => {
  expect(await load('http://site.example/a?b')).toBe('seen /a?b')
  expect(await tunnel('site.example:443')).toBe('seen /in')
  expect(await load('http://localhost:5173/')).toBe('seen /')
  expect(reached).toEqual([`${ONE}:80`, `${ONE}:443`, '127.0.0.1:5173'])
  expect(proxy.bytes).toBeGreaterThan(20)
})

test('refuses requests without the right password', async () => {
  const stranger = new URL(at)
  stranger.password = 'x'.repeat(at.password.length)
  expect(await load('http://site.example/', stranger)).toBe('407')
  expect(await tunnel('site.example:443', stranger)).toBe('407')
  expect([looked, reached]).toEqual([[], []])
})

test('refuses local addresses in every notation, also if a second lookup returns one', async () => {
  const places = [
    '127.0.0.1:80',
    '[::1]:80',
    '2130706433:80',
    'localhost:80',
    'both.example:80',
    'printer:80',
    '10.1:80',
  ]
  for (const place of places) {
    expect([place, await load(`http://${place}/`)]).toEqual([place, '403'])
    expect([place, await tunnel(place)]).toEqual([place, '403'])
  }
  expect(await load('/straight')).toBe('403')
  expect(await load('http://rebind.example/')).toBe('seen /')
  expect(await load('http://rebind.example/')).toBe('403')
  expect(reached).toEqual([`${ONE}:80`])
  expect(proxy.refused.get('rebind.example')).toMatch('resolves to a local or private address')
})

test('stops loading a page that is too large', async () => {
  expect(await load('http://site.example/large')).toBe('cut off')
  expect(proxy.stopReason).toBe('the page is larger than 2 MB')
  expect(await load('http://site.example/')).toBe('403')
})
