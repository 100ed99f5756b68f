import { rmSync } from 'node:fs'
import { chmod } from 'node:fs/promises'
import { join } from 'node:path'
import { writeWhole } from '../fonts/disk.ts'
import type { McpServer } from './server/server.ts'
import { stdioBridge } from './server/stdio-bridge.ts'

export const BRIDGE_NAME = 'quorix-mcp.mjs'

/** Tells programs of this user where the server is. Answers what takes that back. */
export async function announceServer(folder: string, { url, token }: McpServer): Promise<() => void> {
  const file = join(folder, 'server.json')
  await writeWhole(file, JSON.stringify({ url, token, pid: process.pid }))
  const bridge = join(folder, BRIDGE_NAME)
  await writeWhole(bridge, stdioBridge())
  await chmod(bridge, 0o700)
  // at once, as the application is ending: whoever listens there next must not be given the token
  return () => rmSync(file, { force: true })
}
