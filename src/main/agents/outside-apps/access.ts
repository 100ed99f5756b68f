import { createHmac } from 'node:crypto'
import { isObject } from '../../../shared/json.ts'
import type { PrivateFile } from '../private-file.ts'
import type { McpServer } from '../server/server.ts'
import { APPS, type Endpoint } from './apps.ts'
import { appOf } from './files.ts'

type Stored = Record<string, unknown>

const timesRevoked = ({ revoked }: Stored, app: string): number =>
  isObject(revoked) && Object.hasOwn(revoked, app) ? Number(revoked[app]) || 0 : 0

/**
 * Each connected program has a token of its own, so that one can be shut out while the others stay. It follows from the
 * server's and from how often the program was shut out: there is no further secret to keep.
 */
const tokenOf = (server: McpServer, app: string, stored: Stored): string =>
  createHmac('sha256', server.token)
    .update(`${app} ${timesRevoked(stored, app)}`)
    .digest('base64url')

export function admitApps(server: McpServer, stored: Stored): void {
  for (const { id } of APPS) server.admitApp(id, tokenOf(server, id, stored))
}

/** What the program still runs with is refused from now on. */
export async function revokeApp(id: string, server: McpServer | null, settings: PrivateFile): Promise<void> {
  const app = appOf(id).id
  const stored = await settings.change((now) => ({
    ...now,
    revoked: { ...(isObject(now.revoked) && now.revoked), [app]: timesRevoked(now, app) + 1 },
  }))
  if (!server) return
  server.admitApp(app, tokenOf(server, app, stored))
  server.announce()
}

/** Where a program finds the server; null while there is none. */
export const endpointOf = (server: McpServer | null, id: string): Endpoint | null =>
  server?.url ? { url: server.url, token: server.tokenOfApp(appOf(id).id) } : null

/** All that lets a program in: its owner may have given it the token that others share. */
export const endpointsOf = (server: McpServer | null, id: string): Endpoint[] => {
  const own = endpointOf(server, id)
  return own ? [own, { ...own, token: server!.token }] : []
}
