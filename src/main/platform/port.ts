/**
 * The port on which the application serves its pages to the browser. It is opened before the server is ready; until
 * then, requests wait.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'

export const DOMAIN = 'mirelo.localhost'

export interface LoopbackPort {
  readonly number: number
  readonly servers: readonly http.Server[]
  /** Sets the function that responds to all requests, including requests that are already waiting */
  serve(answer: http.RequestListener): void
}

/** Returns the URL for a page's host name, such as "app" or "e1". */
export const urlOfHost = (name: string, port: number) => `http://${name}.${DOMAIN}:${port}/`

/**
 * Opens the same port as in the last run if it is free, and another one otherwise. The browser's cache of compiled
 * scripts depends on the URL, which includes the port.
 */
export async function openPort(userDataFolder: string): Promise<LoopbackPort> {
  const waiting: Parameters<http.RequestListener>[] = []
  let answer: http.RequestListener = (...asked) => void waiting.push(asked)
  const file = join(userDataFolder, 'port')
  const last = readLastPort(file)
  const { port, servers } = await listenOnLoopback((request, response) => answer(request, response), last)
  if (port !== last) {
    try {
      writeFileSync(file, String(port))
    } catch (error) {
      // The disk may be full. The application must start nevertheless, so that users can open their files.
      console.warn("[port] its number couldn't be kept:", error)
    }
  }
  return {
    number: port,
    servers,
    serve(next) {
      answer = next
      for (const asked of waiting.splice(0)) next(...asked)
    },
  }
}

function readLastPort(file: string): number {
  try {
    const port = Number(readFileSync(file, 'utf8'))
    return Number.isInteger(port) && port > 1023 && port < 65536 ? port : 0
  } catch {
    return 0
  }
}

/**
 * Listens on both loopback addresses, 127.0.0.1 and ::1. The browser tries ::1 first. If another program were listening
 * there, it would receive the requests.
 */
async function listenOnLoopback(handler: http.RequestListener, preferredPort: number) {
  for (let port = preferredPort; ; port = 0) {
    const servers: http.Server[] = []
    try {
      for (const host of ['127.0.0.1', '::1']) {
        const server = http.createServer(handler)
        await new Promise<void>((done, fail) =>
          server.once('error', fail).listen({ port, host, ipv6Only: host === '::1' }, done),
        )
        servers.push(server)
        port = (server.address() as AddressInfo).port
      }
      return { port, servers }
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      // This device doesn't support IPv6.
      if (servers.length > 0 && (code === 'EADDRNOTAVAIL' || code === 'EAFNOSUPPORT'))
        return { port, servers }
      for (const server of servers) server.close()
      if (code !== 'EADDRINUSE' && code !== 'EACCES') throw error
    }
  }
}
