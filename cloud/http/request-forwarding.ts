import { request as callFar, type IncomingMessage } from 'node:http'
import { connect } from 'node:net'
import type { Duplex } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { Refusal } from '../refusal.ts'
import type { ProcessRegistry } from '../rooms/service-processes.ts'
import type { Vault } from '../secrets.ts'

/**
 * Header that a process of the service adds when it forwards a request to another process. Contains the request's
 * original method, URL and IP address, with a signature.
 */
const FORWARDED_REQUEST_HEADER = 'x-mirelo-peer'
/** How long the signature of a forwarded request is valid, in ms */
const SIGNATURE_LIFETIME_MS = 30_000

interface OriginalRequest {
  method: string
  url: string
  ip: string
}

/**
 * Forwards requests between the processes of the service. Every process accepts requests, but those about an open file
 * are handled by the process that owns the file's room (its live session). They are forwarded unchanged, with the
 * client's IP address in a signed header.
 */
export interface RequestForwarder {
  /** Returns the original request's data if another process has forwarded it, otherwise null. */
  originOf(request: IncomingMessage): OriginalRequest | null
  /**
   * Forwards a request to the process that owns the room `key`. Returns false if this process should handle the request
   * itself.
   */
  call(request: FastifyRequest, reply: FastifyReply, key: string): Promise<boolean>
  /** Forwards a request to open a WebSocket. Returns false if this process should handle it itself. */
  forwardWebSocket(
    request: IncomingMessage,
    near: Duplex,
    head: Buffer,
    key: string,
    ip: string,
  ): Promise<boolean>
}

/** Forwards nothing, for a service that consists of a single process. */
export const noForwarding: RequestForwarder = {
  originOf: () => null,
  call: async () => false,
  forwardWebSocket: async () => false,
}

export function createRequestForwarder(processRegistry: ProcessRegistry, vault: Vault): RequestForwarder {
  /** The connections of forwarded requests, each with the address of the process that handles it */
  const open = new Map<{ destroy(): unknown }, string>()
  // A process that hangs doesn't close its connections. Close them here as soon as other processes may take over its
  // rooms, so that the clients connect again.
  processRegistry.onCheck(() => {
    for (const [line, address] of open) if (!processRegistry.isAlive(address)) line.destroy()
  })

  const targetOf = async (request: IncomingMessage, key: string) =>
    originOf(request) ? null : processRegistry.otherRoomOwner(key)

  function originOf({ headers, method = '', url = '' }: IncomingMessage): OriginalRequest | null {
    const text = headers[FORWARDED_REQUEST_HEADER]
    const said =
      typeof text === 'string' ? vault.check<OriginalRequest>('peer', text, processRegistry.clock()) : null
    return said?.method === method && said.url === url ? said : null
  }
  const signRequest = ({ method = '', url = '' }: IncomingMessage, ip: string) =>
    vault.sign(
      'peer',
      { method, url, ip } satisfies OriginalRequest,
      processRegistry.clock() + SIGNATURE_LIFETIME_MS,
    )

  return {
    originOf,
    async call(request, reply, key) {
      const { raw, ip } = request
      const address = await targetOf(raw, key)
      if (!address) return false
      const far = callFar(`http://${address}${raw.url}`, {
        method: raw.method,
        headers: { ...raw.headers, [FORWARDED_REQUEST_HEADER]: signRequest(raw, ip) },
      })
      open.set(far, address)
      far.on('close', () => open.delete(far))
      const answer = await new Promise<IncomingMessage>((done, failed) => {
        far.on('response', done)
        far.on('error', failed)
        raw.on('error', () => far.destroy())
        raw.pipe(far)
      }).catch(() => {
        throw new Refusal('busy', 'The server is busy. Try again in a moment.')
      })
      reply.hijack()
      reply.raw.on('close', () => far.destroy())
      reply.raw.writeHead(answer.statusCode ?? 502, answer.rawHeaders)
      answer.on('error', () => reply.raw.destroy())
      answer.pipe(reply.raw)
      return true
    },
    async forwardWebSocket(request, near, head, key, ip) {
      const address = await targetOf(request, key)
      if (!address) return false
      const { hostname, port } = new URL(`http://${address}`)
      const far = connect(Number(port), hostname.replace(/^\[|\]$/g, ''))
      const lines = [`${request.method} ${request.url} HTTP/1.1`]
      for (let at = 0; at < request.rawHeaders.length; at += 2)
        if (request.rawHeaders[at]!.toLowerCase() !== FORWARDED_REQUEST_HEADER)
          lines.push(`${request.rawHeaders[at]}: ${request.rawHeaders[at + 1]}`)
      far.write(`${lines.join('\r\n')}\r\n${FORWARDED_REQUEST_HEADER}: ${signRequest(request, ip)}\r\n\r\n`)
      far.write(head)
      open.set(far, address)
      const end = () => {
        open.delete(far)
        far.destroy()
        near.destroy()
      }
      for (const each of [near, far]) each.on('error', end).on('close', end)
      near.pipe(far)
      far.pipe(near)
      return true
    },
  }
}
