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
 * Returns the settings with the program's count of disconnections increased by one. The program's token is computed
 * from this count, so its old token becomes invalid.
 */
export const withRevocationCounted = (stored: StoredAgentSettings, appId: string): StoredAgentSettings => {
  const app = findApp(appId).id
  const revoked = { ...(isObject(stored.revoked) && stored.revoked), [app]: revocationCount(stored, app) + 1 }
  return { ...stored, revoked }
}

/**
 * Returns the name under which a connected program looks up its token. The name changes each time the program is
 * disconnected, so that its old settings no longer lead to a token.
 */
const tokenNameOf = (app: string, stored: StoredAgentSettings): string =>
  `${app} ${revocationCount(stored, app)}`

/**
 * Creates a separate token for each program that can be connected, so that the user can disconnect one program while
 * the others keep access. The tokens are computed from the server's token and the number of disconnections, so no
 * further secret has to be stored. Returns the tokens by name.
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
 * Returns the command that connects another program to our server. It contains neither URL nor token, because while
 * this application is closed, the program would send the token to any other server on the same port. Instead it starts
 * our bridge script, which looks both up each time.
 */
export function createConnectCommand(
  { bridge, file }: ServerFile,
  appId: string,
  stored: StoredAgentSettings,
  { platform, execPath } = process,
): ConnectCommand {
  const args = [file, tokenNameOf(findApp(appId).id, stored)]
  // Windows can't start the script directly. Other systems can, and find Node.js through the script's first line. An
  // update may move Node.js, so its path isn't written here.
  return platform === 'win32' ? { command: execPath, args: [bridge, ...args] } : { command: bridge, args }
}

/** Returns the tokens that give a program access: the program's token and the shared token. */
export const validTokensOf = (server: McpServer | null, id: string): string[] =>
  server ? [server.tokenOfApp(findApp(id).id), server.token] : []
