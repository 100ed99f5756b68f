import type { FileInfo } from '../../../shared/cloud/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isStoreError, StoreError } from '../../../shared/store/index.ts'
import { forEachLimited } from '../../for-each-limited.ts'
import type { Log } from '../../log.ts'
import type { TimeSource } from '../link-host.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { closesFile, refusalCode } from '../refusals.ts'

export interface AccessHost {
  /** Called when the file was deleted at the service. */
  gone(fileKey: string): Promise<void>
  /**
   * Whether a file is one of the user's drafts. These aren't checked here, because the service's list of drafts already
   * shows which ones are gone.
   */
  isDraft(fileKey: string): boolean
  time: TimeSource
  log: Log
}

/** Error codes that mean that the user has no access to a file any more. */
const NO_ACCESS_CODES: ReadonlySet<unknown> = new Set(['not_found', 'link_expired'])
/**
 * Maximum number of files whose access is checked at the same time, so that requests for which the user is waiting
 * aren't delayed.
 */
const MAX_PARALLEL_CHECKS = 4
/**
 * Time between a notification and the check of all files, in ms. Several notifications often arrive together and then
 * cause only one check.
 */
const CHECK_DELAY = 1000

/**
 * Opens files whose link has a password, and checks whether the user still has access to the shared files on this
 * device.
 */
export class Access {
  #isChecking = false

  constructor(
    private readonly links: CloudLinks,
    private readonly host: AccessHost,
  ) {}

  #info(key: string): Promise<FileInfo> {
    return this.links.client.call('GET /files/:key', { params: { key } })
  }

  /**
   * Returns the details of a shared file. If its link has a password, the file is unlocked first. Throws if the user
   * has no access or the password is missing or wrong.
   */
  async unlockAndLoadInfo(roomKey: string, password?: string): Promise<FileInfo> {
    const { passes } = this.links.client
    let info = await this.#info(roomKey).catch((error) => {
      if (isStoreError(error) && error.code === 'not-found')
        throw new StoreError('not-found', t("This file isn't shared with you, or the link is off"))
      throw error
    })
    const mainPass = info.branch && passes.get(info.branch.mainKey)
    if (info.needsPassword && !password && mainPass) {
      passes.set(roomKey, mainPass)
      info = await this.#info(roomKey).catch(() => info)
      if (info.needsPassword) passes.delete(roomKey)
    }
    if (info.needsPassword && !password && (await this.#unlockWithGuestPass(roomKey)))
      info = await this.#info(roomKey)
    if (info.needsPassword) {
      await this.unlock(roomKey, password)
      // the file's name is only returned to those who know the password
      info = await this.#info(roomKey)
    }
    return info
  }

  /**
   * If the user unlocked the file as a guest before logging in, unlocks it for the account, too. Returns false if that
   * isn't possible.
   */
  async #unlockWithGuestPass(key: string): Promise<boolean> {
    const { client } = this.links
    const guestPass = client.formerGuest?.passes[key]
    if (!guestPass) return false
    const body = { guestToken: client.formerGuest!.token, guestPass }
    const answer = await client.call('POST /files/:key/unlock', { params: { key }, body }).catch(() => null)
    if (answer) this.#storePass(key, answer.pass)
    return answer !== null
  }

  /** Sends the password of a file's link to the service. The token that it returns opens the file from then on. */
  async unlock(roomKey: string, password: string | undefined): Promise<void> {
    const { client } = this.links
    const refuse = (text: string, more: object) =>
      new StoreError('forbidden', text, { passwordRequired: true, ...more })
    if (!password) throw refuse(t('This file is password protected'), {})
    const params = { key: roomKey }
    const { pass } = await client
      .call('POST /files/:key/unlock', { params, body: { password } })
      .catch((error) => {
        throw refusalCode(error) === 'password_wrong'
          ? refuse(t('Incorrect password'), { wrong: true })
          : error
      })
    if (pass) this.#storePass(roomKey, pass)
    else client.passes.delete(roomKey)
  }

  #storePass(key: string, pass: string): void {
    const { client } = this.links
    client.passes.set(key, pass)
    client.onPassAdded()
  }

  /** Unlocks a local file whose link has got a new password. */
  async unlockAndReconnect(fileKey: string, password: string): Promise<void> {
    const record = this.links.record(fileKey)
    if (!record) throw new StoreError('invalid', t("This file isn't shared"))
    await this.unlock(record.key, password)
    this.links.reconnectAfterUnlock(fileKey)
  }

  /**
   * Called when the service refused a file's connection. If the user has lost access, closes the file and returns true.
   * The file then isn't connected again automatically.
   */
  async closeIfInaccessible(fileKey: string): Promise<boolean> {
    const { links } = this
    const { session } = links.client
    const record = links.record(fileKey)
    if (!record || !links.belongsToUser(record)) return false
    // if another account has logged in since the request, the response doesn't concern that account
    const isOver = () => links.client.session !== session
    try {
      const { needsPassword } = await this.#info(record.key)
      if (!needsPassword || isOver()) return false
      links.client.passes.delete(record.key)
      if (record.invited) await links.handleLostAccess(fileKey, null)
      else links.closeUntilPassword(fileKey)
      return true
    } catch (error) {
      return !isOver() && this.#handleRefusal(fileKey, error)
    }
  }

  /**
   * Closes a file or removes its link to the service, depending on why the service refused access. Returns false if the
   * error has nothing to do with the user's access.
   */
  async #handleRefusal(fileKey: string, error: unknown): Promise<boolean> {
    const { links } = this
    const code = refusalCode(error)
    if (code === 'gone') {
      links.disconnect(fileKey)
      await this.host.gone(fileKey)
      return true
    }
    if (NO_ACCESS_CODES.has(code)) {
      await links.handleLostAccess(fileKey)
      return true
    }
    if (!closesFile(code)) return false
    const { gate } = (error as StoreError).detail as { gate?: unknown }
    await links.handleRefusal(fileKey, { code: code!, gate })
    return true
  }

  /**
   * Schedules a check of the user's access to all shared files that aren't connected. The service doesn't notify this
   * device when the user loses access to such a file.
   */
  scheduleAccessCheck(): void {
    const { time, log } = this.host
    if (this.#isChecking) return
    this.#isChecking = true
    time.after(CHECK_DELAY, () => {
      this.#isChecking = false
      this.closeInaccessibleFiles().catch((error) => log('warn', 'which copies may stay is unknown', error))
    })
  }

  async closeInaccessibleFiles(): Promise<void> {
    const { links, host } = this
    const { session } = links.client
    // until the service has said which account is signed in, other accounts' files would seem lost
    await links.deviceRegistered
    if (links.userId === null) return
    const isUnheard = ([fileKey, record]: [string, LinkRecord]) =>
      links.belongsToUser(record) &&
      !record.pendingUpload &&
      !links.connectionOf(fileKey) &&
      !links.isClosed(fileKey)
    const copies = (await links.records()).filter((copy) => isUnheard(copy) && !host.isDraft(copy[0]))
    await forEachLimited(copies, MAX_PARALLEL_CHECKS, async ([fileKey, record]) => {
      if (links.client.session !== session || !isUnheard([fileKey, record])) return
      try {
        const { needsPassword } = await this.#info(record.key)
        // A member of the file who now needs a password isn't a member any more. A user who only had the link can still
        // enter the new password when opening the file.
        if (needsPassword && record.invited && links.client.session === session)
          await links.handleLostAccess(fileKey, null)
      } catch (error) {
        if (links.client.session === session) await this.#handleRefusal(fileKey, error)
      }
    })
  }
}
