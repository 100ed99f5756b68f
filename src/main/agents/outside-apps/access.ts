import { createHmac } from 'node:crypto'
import { isObject } from '../../../shared/json.ts'
import type { McpServer } from '../server/mcp-server.ts'
import type { ServerFile } from '../server-file.ts'
import { APPS, type ConnectCommand } from './apps.ts'
import { findApp } from './settings-files.ts'

type StoredAgentSettings = Record<string, unknown>

const revocationCount = ({ revoked }: StoredAgentSettings, app: string): number =>
  isObject(revoked) && Object.hasOwn(revoked, app) ? Number(revoked[app]) || 0 : 0

/**
 * Returns the settings after a program was disconnected. They count how often that has happened, which changes the
 * program's token.
 */
export const withRevocationCounted = (stored: StoredAgentSettings, appId: string): StoredAgentSettings => {
  const app = findApp(appId).id
  const revoked = { ...(isObject(stored.revoked) && stored.revoked), [app]: revocationCount(stored, app) + 1 }
  return { ...stored, revoked }
}

/**
 * Returns the name under which a connected program looks up its token. It changes each time the program is
 * disconnected.
 */
const tokenNameOf = (app: string, stored: StoredAgentSettings): string =>
  `${app} ${revocationCount(stored, app)}`

/**
 * Gives each program that can be connected its own token, so that one can be disconnected while the others keep access.
 * The tokens are computed from the server's token and the number of disconnections, so no further secret has to be
 * stored. Returns the tokens by name.
 */
export function registerAppTokens(server: McpServer, stored: StoredAgentSettings): Record<string, string> {
  const tokens: Record<string, string> = {}
  for (const { id } of APPS) {
    const pass = tokenNameOf(id, stored)
    tokens[pass] = createHmac('sha256', server.token).update(pass).digest('base64url')
    server.setAppToken(id, tokens[pass])
  }
  return tokens
}

/**
 * Returns the command that connects another program to our server. It contains neither URL nor token, because the
 * program would send them to whatever uses the port while this application is closed. Instead it starts our bridge
 * script, which looks them up each time.
 */
export function createConnectCommand(
  { bridge, file }: ServerFile,
  appId: string,
  stored: StoredAgentSettings,
  { platform, execPath } = process,
): ConnectCommand {
  const args = [file, tokenNameOf(findApp(appId).id, stored)]
  // on other systems the script's first line contains the path of our Node.js, which may change with an update
  return platform === 'win32' ? { command: execPath, args: [bridge, ...args] } : { command: bridge, args }
}

/** Returns the tokens that give a program access: its own one and the shared one. */
export const validTokensOf = (server: McpServer | null, id: string): string[] =>
  server ? [server.tokenOfApp(findApp(id).id), server.token] : []
