import { mkdirSync, realpathSync, rmSync, statSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { type AccountSession, parseAccountUser } from '../../shared/account/session.ts'
import { type FolderIdentity, isSameFolder } from '../../shared/folder-identity.ts'
import type { DataFolder } from '../data-folder.ts'
import { decryptSecret, encryptSecret, type SecretOptions } from '../secrets.ts'
import { AccountList } from './account-list.ts'

const FILE = 'accounts.json'
/** File name in earlier versions, which supported only one account. */
const OLD_FILE = 'account.json'

type Entry = Record<string, unknown>

/**
 * Stores the signed-in accounts between starts, with tokens encrypted by the system's key store. An entry is only valid
 * in the data folder in which it was written. In a copy of that folder users log in again, so that two copies never
 * share a session.
 */
export class AccountsFile {
  /** Entries whose tokens couldn't be decrypted. They are kept, because the key store may only be locked for now. */
  #undecryptedEntries: Entry[] = []
  /**
   * Accounts at other servers. They stay in the file, in case the application connects to one of those servers again.
   */
  #elsewhere: Entry[] = []
  /**
   * Encrypted tokens by their decrypted text. They are reused, because the key store may ask the user for access each
   * time it encrypts.
   */
  readonly #encryptedTokens = new Map<string, string>()
  #queue: Promise<void> = Promise.resolve()
  #saveCount = 0
  /** Whether a session couldn't be stored. The next start then explains why the user is logged out. */
  notKept = false

  constructor(
    private readonly folder: DataFolder,
    private readonly server: string,
    private readonly sealing: SecretOptions,
  ) {}

  async read(now = Date.now()): Promise<AccountList> {
    const saved = this.folder.readJson(FILE) ?? this.folder.readJson(OLD_FILE)
    const { accounts, current, token } = (saved ?? {}) as Entry
    const all: unknown[] = Array.isArray(accounts) ? accounts : token === undefined ? [] : [saved]
    const here = identifyFolder(this.folder)
    const entries = all.filter((entry) => !isFromOtherFolder(entry, here))
    this.notKept = (saved as Entry | null)?.notKept === true
    this.#elsewhere = []
    const sessions = await Promise.all(entries.map((entry) => this.#open(entry, now)))
    return new AccountList(
      sessions.filter((session) => session !== null),
      typeof current === 'string' ? current : null,
    )
  }

  async #open(value: unknown, now: number): Promise<AccountSession | null> {
    const entry = (value ?? {}) as Entry
    const { server, expiresAt } = entry
    const user = parseAccountUser(entry.user)
    const isOurs =
      typeof server === 'string' && withoutTrailingSlash(server) === withoutTrailingSlash(this.server)
    if (typeof expiresAt !== 'number' || expiresAt <= now || !user) return null
    if (!isOurs) {
      if (typeof server === 'string') this.#elsewhere.push(entry)
      return null
    }
    const token = await decryptSecret(entry.token, this.sealing)
    if (token) {
      if (typeof entry.token === 'string' && entry.token.startsWith('enc:'))
        this.#encryptedTokens.set(token, entry.token)
      return { server: this.server, token, expiresAt, user }
    }
    if (typeof entry.token === 'string') this.#undecryptedEntries.push(entry)
    return null
  }

  /**
   * Removes a user's entries that couldn't be decrypted. Called when the user has logged in again or out. Without
   * `userId`, removes all such entries.
   */
  removeUndecryptedEntries(userId?: string): void {
    this.#undecryptedEntries = this.#undecryptedEntries.filter(
      ({ user }) => userId !== undefined && parseAccountUser(user)?.id !== userId,
    )
  }

  /**
   * Writes the file at once, so that removed accounts don't come back at the next start. New sessions are added when
   * the key store has encrypted their tokens, which takes longer if it asks the user for access.
   */
  save(list: AccountList): Promise<void> {
    const asked = ++this.#saveCount
    const sessions = list.all()
    const current = list.current?.user.id ?? null
    const open = sessions.filter(({ token }) => !this.#encryptedTokens.has(token))
    if (open.length === 0) this.notKept = false
    this.#write(sessions, current)
    if (open.length === 0) return this.#queue
    this.#queue = this.#queue.then(async () => {
      for (const { token } of open) {
        if (asked !== this.#saveCount) return
        await this.#encryptToken(token).catch(warnNotStored)
      }
      // a later call of `save` writes the newer state
      if (asked !== this.#saveCount) return
      this.notKept = open.some(({ token }) => !this.#encryptedTokens.has(token))
      this.#write(sessions, current)
    })
    return this.#queue
  }

  #write(sessions: readonly AccountSession[], current: string | null): void {
    const sealed = sessions.flatMap(({ token, ...rest }): Entry[] => {
      const known = this.#encryptedTokens.get(token)
      return known ? [{ ...rest, token: known }] : []
    })
    const here = identifyFolder(this.folder)
    const own = [...sealed, ...this.#undecryptedEntries, ...this.#elsewhere]
    // keep the entries that a copy of this folder has added: another program may synchronise the file between both
    // folders
    const { accounts: saved } = (this.folder.readJson(FILE) ?? {}) as Entry
    const ofCopies = (Array.isArray(saved) ? saved : []).filter(
      (entry) => isFromOtherFolder(entry, here) && entry.expiresAt > Date.now(),
    )
    const accounts = [...own.map((entry) => ({ ...entry, ...(here && { place: here }) })), ...ofCopies]
    try {
      const { notKept } = this
      if (accounts.length > 0 || notKept)
        this.folder.writeJson(FILE, { version: 1, current, accounts, ...(notKept && { notKept }) }, 0o600)
      else this.#remove(FILE)
      if (sealed.length === sessions.length) this.#remove(OLD_FILE)
    } catch (error) {
      warnNotStored(error as Error)
    }
  }

  async #encryptToken(token: string): Promise<string> {
    const known = this.#encryptedTokens.get(token)
    if (known) return known
    const sealed = await encryptSecret(token, this.sealing)
    this.#encryptedTokens.set(token, sealed)
    return sealed
  }

  #remove(name: string): void {
    rmSync(join(this.folder.path, name), { force: true })
  }
}

/**
 * Returns data that distinguishes this folder from copies of it. Null if the folder can't be created or read; then
 * nothing can be stored in it either.
 */
function identifyFolder({ path }: DataFolder): FolderIdentity | null {
  try {
    mkdirSync(path, { recursive: true })
    const { ino, birthtimeMs: born } = statSync(path)
    return { computer: hostname(), path: realpathSync(path), ino, born }
  } catch {
    return null
  }
}

/**
 * Whether an entry was written in another folder, of which this one is a copy. Entries of earlier versions don't say
 * where they were written, and count as written here.
 */
function isFromOtherFolder(entry: unknown, here: FolderIdentity | null): boolean {
  const { place } = (entry ?? {}) as { place?: FolderIdentity }
  return here !== null && typeof place === 'object' && place !== null && !isSameFolder(place, here)
}

const warnNotStored = ({ message }: Error) => console.warn("[account] a session wasn't kept:", message)

const withoutTrailingSlash = (address: string) => address.replace(/\/+$/, '')
