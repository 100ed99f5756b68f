import { rmSync } from 'node:fs'
import { chmod } from 'node:fs/promises'
import { join } from 'node:path'
import { writeWhole } from '../fonts/disk.ts'
import { PrivateFile } from './private-file.ts'
import { stdioBridge } from './server/stdio-bridge.ts'

const BRIDGE_NAME = 'quorix-mcp.mjs'

export interface Announced {
  url: string
  /** For people's own agents. */
  token: string
  /** Those of connected programs, by the names that they were given. */
  apps: Record<string, string>
}

/** Where programs of this user learn how to reach the server. */
export class Discovery {
  readonly file: string
  /** For agents that can only start a command, and for connected programs. */
  readonly bridge: string
  readonly #content: PrivateFile
  #left = false

  constructor(folder: string) {
    this.file = join(folder, 'server.json')
    this.bridge = join(folder, BRIDGE_NAME)
    this.#content = new PrivateFile(this.file)
  }

  async writeBridge(): Promise<void> {
    await writeWhole(this.bridge, stdioBridge())
    await chmod(this.bridge, 0o700)
  }

  async announce(server: Announced): Promise<void> {
    await this.#content.change(() => ({ ...server, pid: process.pid }))
    if (this.#left) this.leave()
  }

  /** At once, as the application is ending: whoever listens there next must not be given the token. */
  leave(): void {
    this.#left = true
    rmSync(this.file, { force: true })
  }
}
