import { createHmac } from 'node:crypto'
import { isObject } from '../../../shared/json.ts'
import type { Discovery } from '../discovery.ts'
import type { McpServer } from '../server/server.ts'
import { APPS, type Command } from './apps.ts'
import { appOf } from './files.ts'

type Stored = Record<string, unknown>

const timesRevoked = ({ revoked }: Stored, app: string): number =>
  isObject(revoked) && Object.hasOwn(revoked, app) ? Number(revoked[app]) || 0 : 0

/** "Disconnect", for the settings. */
export const withRevoked = (stored: Stored, id: string): Stored => {
  const app = appOf(id).id
  const revoked = { ...(isObject(stored.revoked) && stored.revoked), [app]: timesRevoked(stored, app) + 1 }
  return { ...stored, revoked }
}

/** Under which a connected program's token is found. It becomes another one when the program is shut out. */
const passOf = (app: string, stored: Stored): string => `${app} ${timesRevoked(stored, app)}`

/**
 * Each connected program has a token of its own, so that one can be shut out while the others stay. It follows from the
 * server's and from how often the program was shut out: there is no further secret to keep. Answers the tokens by their
 * names.
 */
export function admitApps(server: McpServer, stored: Stored): Record<string, string> {
  const tokens: Record<string, string> = {}
  for (const { id } of APPS) {
    const pass = passOf(id, stored)
    tokens[pass] = createHmac('sha256', server.token).update(pass).digest('base64url')
    server.admitApp(id, tokens[pass])
  }
  return tokens
}

/**
 * What "Connect" writes: no address and no token, which would go to whoever listens there while we don't, but our
 * bridge. It finds both out each time.
 */
export function commandOf(
  { bridge, file }: Discovery,
  app: string,
  stored: Stored,
  { platform, execPath } = process,
): Command {
  const args = [file, passOf(appOf(app).id, stored)]
  // elsewhere its first line names our Node.js, which may move with an update
  return platform === 'win32' ? { command: execPath, args: [bridge, ...args] } : { command: bridge, args }
}

/** Those that let a program in: its own, and the one that others share. */
export const tokensOf = (server: McpServer | null, id: string): string[] =>
  server ? [server.tokenOfApp(appOf(id).id), server.token] : []
