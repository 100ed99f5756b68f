import { request as callFar, type IncomingMessage } from 'node:http'
import { connect } from 'node:net'
import type { Duplex } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { Refusal } from '../refusal.ts'
import type { Nodes } from '../rooms/nodes.ts'
import type { Vault } from '../secrets.ts'

/** How one process of the service tells another whose call it passes on. */
const HEADER = 'x-mirelo-peer'
/** ms that its word is good for. */
const GOOD_FOR = 30_000

interface Origin {
  method: string
  url: string
  ip: string
}

/**
 * Any process takes any call; those that concern an open room go on to the one that has it. It gets them as they came,
 * with the caller's address beside.
 */
export interface Passing {
  /** Who really calls; null for a call that came here first. */
  originOf(request: IncomingMessage): Origin | null
  /** False where the call is to be answered here. */
  call(request: FastifyRequest, reply: FastifyReply, key: string): Promise<boolean>
  /** The same for a socket that isn't open yet. */
  socket(request: IncomingMessage, near: Duplex, head: Buffer, key: string, ip: string): Promise<boolean>
}

export const noPassing: Passing = {
  originOf: () => null,
  call: async () => false,
  socket: async () => false,
}

export function openPassing(nodes: Nodes, vault: Vault): Passing {
  /** What goes through here, each with the place where it goes. */
  const open = new Map<{ destroy(): unknown }, string>()
  // a process that stands still keeps its connections: they end with its right to the rooms
  nodes.onLook(() => {
    for (const [line, address] of open) if (!nodes.lives(address)) line.destroy()
  })

  const targetOf = async (request: IncomingMessage, key: string) =>
    originOf(request) ? null : nodes.ownerOf(key)

  function originOf({ headers, method = '', url = '' }: IncomingMessage): Origin | null {
    const text = headers[HEADER]
    const said = typeof text === 'string' ? vault.check<Origin>('peer', text, nodes.clock()) : null
    return said?.method === method && said.url === url ? said : null
  }
  const signed = ({ method = '', url = '' }: IncomingMessage, ip: string) =>
    vault.sign('peer', { method, url, ip } satisfies Origin, nodes.clock() + GOOD_FOR)

  return {
    originOf,
    async call(request, reply, key) {
      const { raw, ip } = request
      const address = await targetOf(raw, key)
      if (!address) return false
      const far = callFar(`http://${address}${raw.url}`, {
        method: raw.method,
        headers: { ...raw.headers, [HEADER]: signed(raw, ip) },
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
    async socket(request, near, head, key, ip) {
      const address = await targetOf(request, key)
      if (!address) return false
      const { hostname, port } = new URL(`http://${address}`)
      const far = connect(Number(port), hostname.replace(/^\[|\]$/g, ''))
      const lines = [`${request.method} ${request.url} HTTP/1.1`]
      for (let at = 0; at < request.rawHeaders.length; at += 2)
        if (request.rawHeaders[at]!.toLowerCase() !== HEADER)
          lines.push(`${request.rawHeaders[at]}: ${request.rawHeaders[at + 1]}`)
      far.write(`${lines.join('\r\n')}\r\n${HEADER}: ${signed(request, ip)}\r\n\r\n`)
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
