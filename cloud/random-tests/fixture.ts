import { execFile } from 'node:child_process'
import { cp, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect } from 'vitest'
import { createTestDevice } from '../../src/store/cloud/test-device.ts'
import type { createTestUser } from '../testing/newcomer.ts'

type Account = Awaited<ReturnType<typeof createTestUser>>
type Opened = Awaited<ReturnType<typeof createTestDevice>>

/** A simulated computer of one user, which can lose its connection and start again. */
export class TestComputer {
  at!: Opened
  isOffline = false
  /** Whether the user hasn't signed in on this computer yet */
  isLoggedOut = false
  /** Copies of the computer's folder, the oldest first */
  readonly backups: string[] = []
  #token = ''

  constructor(
    readonly name: string,
    readonly account: Account,
    readonly origin: string,
  ) {}

  async start(dataFolder?: string) {
    this.#token ||= await this.account.login()
    this.at = await createTestDevice(this.origin, { live: true, folder: dataFolder })
    this.at.net.isDown = this.isOffline
    if (this.isLoggedOut) return
    const signing = this.#signIn()
    // Without a connection, signing in doesn't finish, so wait only a moment.
    if (this.isOffline)
      await Promise.race([signing.catch(() => {}), new Promise((done) => setTimeout(done, 50))])
    else await signing
  }

  async #signIn() {
    await this.at.setSession({ server: this.origin, token: this.#token, userId: this.account.id })
    await this.at.drafts.sync()
  }

  async logIn() {
    if (!this.isLoggedOut) return
    this.isLoggedOut = false
    await this.logInAgain()
  }

  async logInAgain() {
    this.#token = await this.account.login()
    await this.#signIn()
  }

  async restart() {
    await this.start(await this.at.quit())
  }

  /**
   * Copies the computer's folder while the program is running. Waits until all changes are sent, because other tests
   * cover incomplete backups.
   */
  async backUp() {
    if (!this.isOffline) await this.waitForUploads()
    const copy = await mkdtemp(join(tmpdir(), 'mirelo-backup-'))
    // ignore errors: files that are replaced during the copying are only missing in the copy
    await promisify(execFile)('cp', ['-r', `${this.at.store.documents.store.parts.dirs.root}/.`, copy]).catch(
      () => {},
    )
    this.backups.push(copy)
  }

  /** Copies a backup over the computer's folder, which is emptied before if `clearFolderFirst` is set. */
  async restore(backupFolder: string, clearFolderFirst: boolean) {
    await this.waitForUploads()
    const folder = await this.at.quit()
    if (clearFolderFirst)
      for (const name of await readdir(folder)) await rm(join(folder, name), { recursive: true })
    await cp(backupFolder, folder, { recursive: true })
    await this.start(folder)
  }

  /** Waits until the service has received all changes of this computer. */
  async waitForUploads() {
    if (!this.isLoggedOut) await expect.poll(() => this.#hasUnsent()).toBe(false)
  }

  async #hasUnsent(): Promise<boolean> {
    const { links, store, drafts } = this.at
    await drafts.sync()
    for (const { fileKey, cloud } of store.ws.files.values()) {
      const { pendingCreate, onlyHere } = (cloud ?? {}) as { pendingCreate?: true; onlyHere?: true }
      if (onlyHere) continue
      const isRegistered = this.cloudKeyOf(fileKey) && !pendingCreate
      if (!isRegistered || (await links.hasUnsentChanges(fileKey))) return true
    }
    return false
  }

  async end() {
    await this.at?.end().catch(() => {})
    for (const backup of this.backups) await rm(backup, { recursive: true })
  }

  disconnect() {
    this.isOffline = true
    this.at.net.cut()
  }

  async reconnect() {
    this.isOffline = false
    this.at.net.isDown = false
    this.at.links.reconnectOfflineFiles()
    await this.at.drafts.sync()
  }

  /** Returns a file's key at the service. */
  cloudKeyOf(fileKey: string): string | null {
    const { cloud, space } = this.at.store.ws.files.get(fileKey) ?? {}
    const place = cloud as { key?: string } | null | undefined
    return this.at.links.record(fileKey)?.key ?? place?.key ?? space?.key ?? null
  }

  /**
   * Returns the names of a file's layers. Opens the file first, because a draft's document may be only in the cloud.
   */
  async layers(fileKey: string): Promise<string[]> {
    await this.at.api.files.open(fileKey, { mode: 'view' })
    return (await this.at.layers(fileKey)).sort() as string[]
  }
}
