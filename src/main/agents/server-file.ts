import { rmSync } from 'node:fs'
import { chmod } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileAtomically } from '../fonts/file-access.ts'
import { PrivateFile } from './private-file.ts'
import { createStdioBridgeScript } from './server/stdio-bridge.ts'

const BRIDGE_NAME = 'quorix-mcp.mjs'

export interface ServerAccess {
  url: string
  /** Access token for agents that the user has set up. */
  token: string
  /** Tokens of the connected programs. The keys are the names with which the programs look up their tokens. */
  apps: Record<string, string>
}

/** Publishes the URL and tokens of the agents' server in a file that only this user's programs can read. */
export class ServerFile {
  readonly file: string
  /**
   * Path of a script that connects to the server. Connected programs start it, as do agents that can only start a
   * command.
   */
  readonly bridge: string
  readonly #content: PrivateFile
  #left = false

  constructor(folder: string) {
    this.file = join(folder, 'server.json')
    this.bridge = join(folder, BRIDGE_NAME)
    this.#content = new PrivateFile(this.file)
  }

  async writeBridge(): Promise<void> {
    await writeFileAtomically(this.bridge, createStdioBridgeScript())
    await chmod(this.bridge, 0o700)
  }

  async publish(server: ServerAccess): Promise<void> {
    await this.#content.change(() => ({ ...server, pid: process.pid }))
    if (this.#left) this.remove()
  }

  /**
   * Deletes the file at once when the application ends. Otherwise programs would send their tokens to the next program
   * that uses the port.
   */
  remove(): void {
    this.#left = true
    rmSync(this.file, { force: true })
  }
}
