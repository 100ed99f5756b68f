import { mkdirSync, realpathSync, rmSync, statSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { type AccountSession, accountUser } from '../../shared/account/session.ts'
import { type FolderPlace, isSamePlace } from '../../shared/folder-place.ts'
import type { DataFolder } from '../files.ts'
import { type SealOptions, sealAsync, unsealAsync } from '../secrets.ts'
import { AccountList } from './account-list.ts'

const FILE = 'accounts.json'
/** Of versions that knew one account. */
const OLD_FILE = 'account.json'

type Entry = Record<string, unknown>

/**
 * The signed-in accounts between two starts, their tokens sealed by the system's key store. Each belongs to the folder that
 * it was written in: whoever works with a copy logs in anew, so that each computer can be logged out alone.
 */
export class AccountsFile {
  /** Entries whose tokens didn't open: the key store may be locked for now, and opens them at another start. */
  #unopened: Entry[] = []
  /** Entries of other servers, for a start with their address. */
  #elsewhere: Entry[] = []
  /** Sealed forms by token: the key store may ask the person each time. */
  readonly #sealed = new Map<string, string>()
  #line: Promise<void> = Promise.resolve()
  #asked = 0
  /** A session couldn't be kept: whoever starts again is told why they are logged out. */
  notKept = false

  constructor(
    private readonly folder: DataFolder,
    private readonly server: string,
    private readonly sealing: SealOptions,
  ) {}

  async read(now = Date.now()): Promise<AccountList> {
    const saved = this.folder.readJson(FILE) ?? this.folder.readJson(OLD_FILE)
    const { accounts, current, token } = (saved ?? {}) as Entry
    const all: unknown[] = Array.isArray(accounts) ? accounts : token === undefined ? [] : [saved]
    const here = placeOf(this.folder)
    const entries = all.filter((entry) => !isOfCopy(entry, here))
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
    const user = accountUser(entry.user)
    const isOurs = typeof server === 'string' && withoutSlash(server) === withoutSlash(this.server)
    if (typeof expiresAt !== 'number' || expiresAt <= now || !user) return null
    if (!isOurs) {
      if (typeof server === 'string') this.#elsewhere.push(entry)
      return null
    }
    const token = await unsealAsync(entry.token, this.sealing)
    if (token) {
      if (typeof entry.token === 'string' && entry.token.startsWith('enc:'))
        this.#sealed.set(token, entry.token)
      return { server: this.server, token, expiresAt, user }
    }
    if (typeof entry.token === 'string') this.#unopened.push(entry)
    return null
  }

  /** A person signs out, or in anew: what is left of their earlier session goes. All of them without an id. */
  forget(userId?: string): void {
    this.#unopened = this.#unopened.filter(
      ({ user }) => userId !== undefined && accountUser(user)?.id !== userId,
    )
  }

  /**
   * At once, so that nobody who left comes back at the next start. The key store may ask first: sessions that it hasn't
   * sealed follow when it has.
   */
  save(list: AccountList): Promise<void> {
    const asked = ++this.#asked
    const sessions = list.all()
    const current = list.current?.user.id ?? null
    const open = sessions.filter(({ token }) => !this.#sealed.has(token))
    if (open.length === 0) this.notKept = false
    this.#write(sessions, current)
    if (open.length === 0) return this.#line
    this.#line = this.#line.then(async () => {
      for (const { token } of open) {
        if (asked !== this.#asked) return
        await this.#seal(token).catch(notKept)
      }
      // only the newest state is written
      if (asked !== this.#asked) return
      this.notKept = open.some(({ token }) => !this.#sealed.has(token))
      this.#write(sessions, current)
    })
    return this.#line
  }

  #write(sessions: readonly AccountSession[], current: string | null): void {
    const sealed = sessions.flatMap(({ token, ...rest }): Entry[] => {
      const known = this.#sealed.get(token)
      return known ? [{ ...rest, token: known }] : []
    })
    const here = placeOf(this.folder)
    const own = [...sealed, ...this.#unopened, ...this.#elsewhere]
    // where a program keeps two folders in step, the other one may have logged in meanwhile
    const { accounts: saved } = (this.folder.readJson(FILE) ?? {}) as Entry
    const ofCopies = (Array.isArray(saved) ? saved : []).filter(
      (entry) => isOfCopy(entry, here) && entry.expiresAt > Date.now(),
    )
    const accounts = [...own.map((entry) => ({ ...entry, ...(here && { place: here }) })), ...ofCopies]
    try {
      const { notKept } = this
      if (accounts.length > 0 || notKept)
        this.folder.write(FILE, { version: 1, current, accounts, ...(notKept && { notKept }) }, 0o600)
      else this.#remove(FILE)
      if (sealed.length === sessions.length) this.#remove(OLD_FILE)
    } catch (error) {
      notKept(error as Error)
    }
  }

  async #seal(token: string): Promise<string> {
    const known = this.#sealed.get(token)
    if (known) return known
    const sealed = await sealAsync(token, this.sealing)
    this.#sealed.set(token, sealed)
    return sealed
  }

  #remove(name: string): void {
    rmSync(join(this.folder.path, name), { force: true })
  }
}

/** Null where the folder can't be had: then nothing is kept there, either. */
function placeOf({ path }: DataFolder): FolderPlace | null {
  try {
    mkdirSync(path, { recursive: true })
    const { ino, birthtimeMs: born } = statSync(path)
    return { computer: hostname(), path: realpathSync(path), ino, born }
  } catch {
    return null
  }
}

/** Entries of earlier builds don't say where they were written. */
function isOfCopy(entry: unknown, here: FolderPlace | null): boolean {
  const { place } = (entry ?? {}) as { place?: FolderPlace }
  return here !== null && typeof place === 'object' && place !== null && !isSamePlace(place, here)
}

const notKept = ({ message }: Error) => console.warn("[account] a session wasn't kept:", message)

const withoutSlash = (address: string) => address.replace(/\/+$/, '')
