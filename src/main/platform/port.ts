/** The one loopback port. It is taken before anybody can answer on it: requests wait until somebody does. */
import { readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'

export const DOMAIN = 'mirelo.localhost'

export interface LoopbackPort {
  readonly number: number
  readonly servers: readonly http.Server[]
  /** Answers the requests that wait, and all later ones. */
  serve(answer: http.RequestListener): void
}

/** The page document of a host name ("app", "e1"). */
export const addressOf = (name: string, port: number) => `http://${name}.${DOMAIN}:${port}/`

/** Takes the port of the last run where it is free: there the browser finds its compiled scripts. */
export async function takePort(userData: string): Promise<LoopbackPort> {
  const waiting: Parameters<http.RequestListener>[] = []
  let answer: http.RequestListener = (...asked) => void waiting.push(asked)
  const file = join(userData, 'port')
  const last = lastPort(file)
  const { port, servers } = await listenBoth((request, response) => answer(request, response), last)
  if (port !== last) {
    try {
      writeFileSync(file, String(port))
    } catch (error) {
      // on a full disk people still have to get at their files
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

function lastPort(file: string): number {
  try {
    const port = Number(readFileSync(file, 'utf8'))
    return Number.isInteger(port) && port > 1023 && port < 65536 ? port : 0
  } catch {
    return 0
  }
}

/**
 * Listens on both loopback addresses: the browser asks ::1 first, and a foreign program there would get
 * the requests.
 */
async function listenBoth(handler: http.RequestListener, wanted: number) {
  for (let port = wanted; ; port = 0) {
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
      // a machine without IPv6
      if (servers.length > 0 && (code === 'EADDRNOTAVAIL' || code === 'EAFNOSUPPORT'))
        return { port, servers }
      for (const server of servers) server.close()
      if (code !== 'EADDRINUSE' && code !== 'EACCES') throw error
    }
  }
}
