import { createServer, type IncomingMessage } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import { proxyFor } from '../../shared/cloud/proxies.ts'
import { openSocket } from './connect.ts'

const asked: string[] = []
const service = createServer((_, response) => response.end('the service'))
const proxy = createServer()
const listen = (server: typeof proxy) =>
  new Promise<number>((done) =>
    server.listen(0, '127.0.0.1', () => done((server.address() as AddressInfo).port)),
  )
beforeAll(async () => {
  const port = await listen(service)
  const rooms = new WebSocketServer({ server: service })
  rooms.on('connection', (socket) => socket.on('message', (data) => socket.send(String(data))))
  proxy.on('connect', ({ url, headers }: IncomingMessage, near) => {
    asked.push(`${url} ${headers['proxy-authorization'] ?? ''}`)
    // only the proxy knows the address of the host cloud.test
    const far = connect(port, '127.0.0.1', () => near.write('HTTP/1.1 200 OK\r\n\r\n'))
    far.pipe(near).pipe(far)
  })
  vi.stubEnv('HTTP_PROXY', `http://ada:secret@127.0.0.1:${await listen(proxy)}`)
  vi.stubEnv('NO_PROXY', 'localhost, .inside.test')
})
afterAll(() => {
  vi.unstubAllEnvs()
  for (const server of [service, proxy]) server.close().closeAllConnections()
})

test('uses a proxy except for excluded hosts', () => {
  const { host } = proxyFor(new URL('http://cloud.test'))!
  expect(host).toMatch(/^127/)
  for (const direct of ['http://a.inside.test', 'http://localhost:80', 'https://cloud.test'])
    expect(proxyFor(new URL(direct)), direct).toBe(null)
})

test('WebSockets and requests go through the proxy', async () => {
  const heard = await new Promise((done) => {
    const socket = openSocket('ws://cloud.test/room', {
      open: () => socket.send('hello'),
      message: done,
      close: done,
    })
  })
  expect(heard).toBe('hello')
  await import('../proxy.ts')
  expect(await (await fetch('http://cloud.test/me')).text()).toBe('the service')
  expect(asked).toEqual(Array(2).fill('cloud.test:80 Basic YWRhOnNlY3JldA=='))
})
