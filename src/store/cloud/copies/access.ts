import type { FileInfo } from '../../../shared/cloud/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isStoreError, StoreError } from '../../../shared/store/index.ts'
import { eachOf } from '../../each-of.ts'
import type { Log } from '../../log.ts'
import type { Time } from '../link-host.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { closesFile, refusalCode } from '../refusals.ts'

export interface AccessHost {
  /** The file is gone from the cloud: its link goes too. */
  gone(fileKey: string): Promise<void>
  /** Of people's own drafts the service's list says what became of them. */
  isDraft(fileKey: string): boolean
  time: Time
  log: Log
}

/** Nothing lets the person in any more, or only a link that is over. */
const LOST: ReadonlySet<unknown> = new Set(['not_found', 'link_expired'])
/** Copies that are asked about at once while people wait for other things. */
const AT_ONCE = 4
/** ms until they are: news come in bursts. */
const CHECK_DELAY = 1000

/** Passwords of links: who may come in, and what a changed one closes. */
export class Access {
  #isChecking = false

  constructor(
    private readonly links: CloudLinks,
    private readonly host: AccessHost,
  ) {}

  #info(key: string): Promise<FileInfo> {
    return this.links.client.call('GET /files/:key', { params: { key } })
  }

  /** What opens under a link, unlocked where it has a password. */
  async enter(key: string, password?: string): Promise<FileInfo> {
    const { passes } = this.links.client
    let info = await this.#info(key).catch((error) => {
      if (isStoreError(error) && error.code === 'not-found')
        throw new StoreError('not-found', t("This file isn't shared with you, or the link is off"))
      throw error
    })
    const mainPass = info.branch && passes.get(info.branch.mainKey)
    if (info.needsPassword && !password && mainPass) {
      passes.set(key, mainPass)
      info = await this.#info(key).catch(() => info)
      if (info.needsPassword) passes.delete(key)
    }
    if (info.needsPassword && !password && (await this.#goesOnFromGuest(key))) info = await this.#info(key)
    if (info.needsPassword) {
      await this.unlock(key, password)
      // the name stays unsaid before
      info = await this.#info(key)
    }
    return info
  }

  async #goesOnFromGuest(key: string): Promise<boolean> {
    const { client } = this.links
    const guestPass = client.guest?.passes[key]
    if (!guestPass) return false
    const body = { guestToken: client.guest!.token, guestPass }
    const answer = await client.call('POST /files/:key/unlock', { params: { key }, body }).catch(() => null)
    if (answer) this.#keep(key, answer.pass)
    return answer !== null
  }

  async unlock(key: string, password: string | undefined): Promise<void> {
    const { client } = this.links
    const refuse = (text: string, more: object) =>
      new StoreError('forbidden', text, { passwordRequired: true, ...more })
    if (!password) throw refuse(t('This file is password protected'), {})
    const params = { key }
    const { pass } = await client
      .call('POST /files/:key/unlock', { params, body: { password } })
      .catch((error) => {
        throw refusalCode(error) === 'password_wrong'
          ? refuse(t('Incorrect password'), { wrong: true })
          : error
      })
    if (pass) this.#keep(key, pass)
    else client.passes.delete(key)
  }

  #keep(key: string, pass: string): void {
    const { client } = this.links
    client.passes.set(key, pass)
    client.onPass()
  }

  /** The password of a file that waits for it. */
  async unlockFile(fileKey: string, password: string): Promise<void> {
    const record = this.links.record(fileKey)
    if (!record) throw new StoreError('invalid', t("This file isn't shared"))
    await this.unlock(record.key, password)
    this.links.unlock(fileKey)
  }

  /** The room refused a copy. True when it is for more than a moment: then the copy doesn't knock again by itself. */
  async check(fileKey: string): Promise<boolean> {
    const { links } = this
    const { session } = links.client
    const record = links.record(fileKey)
    if (!record || !links.isOwn(record)) return false
    // what the service says to whoever logged in meanwhile is said of them
    const isOver = () => links.client.session !== session
    try {
      const { needsPassword } = await this.#info(record.key)
      if (!needsPassword || isOver()) return false
      links.client.passes.delete(record.key)
      if (record.invited) await links.lose(fileKey, null)
      else links.lock(fileKey)
      return true
    } catch (error) {
      return !isOver() && this.#heed(fileKey, error)
    }
  }

  async #heed(fileKey: string, error: unknown): Promise<boolean> {
    const { links } = this
    const code = refusalCode(error)
    if (code === 'gone') {
      links.part(fileKey)
      await this.host.gone(fileKey)
      return true
    }
    if (LOST.has(code)) {
      await links.lose(fileKey)
      return true
    }
    if (!closesFile(code)) return false
    const { gate } = (error as StoreError).detail as { gate?: unknown }
    await links.refuse(fileKey, { code: code!, gate })
    return true
  }

  /** Nobody says of copies that aren't in their rooms that access to them ended meanwhile. */
  checkSoon(): void {
    const { time, log } = this.host
    if (this.#isChecking) return
    this.#isChecking = true
    time.after(CHECK_DELAY, () => {
      this.#isChecking = false
      this.checkOthers().catch((error) => log('warn', 'which copies may stay is unknown', error))
    })
  }

  async checkOthers(): Promise<void> {
    const { links, host } = this
    const { session } = links.client
    // somebody else's copies look lost to a service that hasn't said yet who is here
    await links.introduced
    if (links.userId === null) return
    const isUnheard = ([fileKey, record]: [string, LinkRecord]) =>
      links.isOwn(record) && !record.pendingUpload && !links.live(fileKey) && !links.isClosed(fileKey)
    const copies = (await links.records()).filter((copy) => isUnheard(copy) && !host.isDraft(copy[0]))
    await eachOf(copies, AT_ONCE, async ([fileKey, record]) => {
      if (links.client.session !== session || !isUnheard([fileKey, record])) return
      try {
        const { needsPassword } = await this.#info(record.key)
        // whoever knows the password is asked for it when they open the file
        if (needsPassword && record.invited && links.client.session === session)
          await links.lose(fileKey, null)
      } catch (error) {
        if (links.client.session === session) await this.#heed(fileKey, error)
      }
    })
  }
}
