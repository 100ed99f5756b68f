import { ACTIVITY_KINDS, type ActivityKind } from '../../../shared/cloud/activity.ts'
import type {
  EditRequest,
  FileInfo,
  FileMember,
  FileReport,
  TeamPerson,
} from '../../../shared/cloud/records.ts'
import type { FromRoom } from '../../../shared/cloud/room.ts'
import type { Answer } from '../../../shared/cloud/routes.ts'
import { t } from '../../../shared/i18n/index.ts'
import { StoreError } from '../../../shared/store/index.ts'
import type { Log } from '../../log.ts'
import type { TimeSource } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'
import type { LinkPatch } from './check-arguments.ts'

/** How long a response is reused for the same request, in ms. */
const REUSE_MS = 10_000

interface Read {
  answer: Promise<unknown>
  /** When the response arrived. Null while the request is running. */
  at: number | null
}

/** Sends requests about who may open a shared file, their rights and the settings of its link. */
export class AccessCalls {
  readonly #responses = new Map<string, Read>()
  #session: unknown = null

  constructor(
    private readonly links: CloudLinks,
    private readonly time: TimeSource,
    private readonly log: Log,
  ) {}

  #params(fileKey: string): { key: string } {
    const record = this.links.record(fileKey)
    if (!record) throw new StoreError('invalid', t("This file isn't shared"))
    return { key: record.key }
  }

  /**
   * Runs a request only once if several parts of a page need the same data at about the same time. With `isFresh`,
   * always sends a new request.
   */
  #shared<T>(id: string, isFresh: boolean, load: () => Promise<T>): Promise<T> {
    const { session } = this.links.client
    // another account may get other responses
    if (session !== this.#session) this.#responses.clear()
    this.#session = session
    const known = this.#responses.get(id)
    if (known && !isFresh && (known.at === null || this.time.now() - known.at < REUSE_MS))
      return known.answer as Promise<T>
    const answer = load()
    const read: Read = { answer, at: null }
    this.#responses.set(id, read)
    answer.then(
      () => {
        read.at = this.time.now()
      },
      () => {
        if (this.#responses.get(id) === read) this.#responses.delete(id)
      },
    )
    return answer
  }

  async info(fileKey: string): Promise<FileInfo> {
    return this.links.client.call('GET /files/:key', { params: this.#params(fileKey) })
  }

  async changeLink(fileKey: string, body: LinkPatch): Promise<FileInfo> {
    return this.links.client.call('PATCH /files/:key/link', { params: this.#params(fileKey), body })
  }

  /** Returns the people who were invited to a file by name. */
  async loadMembers(fileKey: string, skipCache = false): Promise<FileMember[]> {
    if (this.links.isGuest) return []
    const params = this.#params(fileKey)
    const load = () => this.links.client.call('GET /files/:key/members', { params })
    return (await this.#shared(`members:${fileKey}`, skipCache, load)).members
  }

  /** Returns all users who have access to a file, including users who have access through their team. */
  async loadPeopleWithAccess(fileKey: string): Promise<FileMember[]> {
    if (this.links.isGuest) return []
    const params = this.#params(fileKey)
    const load = () => this.links.client.call('GET /files/:key/people', { params })
    return (await this.#shared(`people:${fileKey}`, false, load)).members
  }

  async invite(fileKey: string, email: string, role: 'viewer' | 'editor'): Promise<FileMember[]> {
    const params = this.#params(fileKey)
    const { members } = await this.links.client.call('POST /files/:key/members', {
      params,
      body: { email, role },
    })
    this.#responses.delete(`members:${fileKey}`)
    return members
  }

  async removeMember(fileKey: string, email: string): Promise<FileMember[]> {
    const params = { ...this.#params(fileKey), email }
    const { members } = await this.links.client.call('DELETE /files/:key/members/:email', { params })
    this.#responses.delete(`members:${fileKey}`)
    return members
  }

  /** Returns the open requests for permission to edit a file. */
  async loadEditRequests(fileKey: string, skipCache = false): Promise<EditRequest[]> {
    const params = this.#params(fileKey)
    const load = () => this.links.client.call('GET /files/:key/requests', { params })
    const { requests } = await this.#shared(`requests:${fileKey}`, skipCache, load)
    this.links.setEditRequestCount(fileKey, requests.length)
    return requests
  }

  async answerEditRequest(fileKey: string, userId: string, approve: boolean): Promise<EditRequest[]> {
    const params = { ...this.#params(fileKey), user: userId }
    await this.links.client.call('POST /files/:key/requests/:user', { params, body: { approve } })
    if (approve) this.#responses.delete(`members:${fileKey}`)
    return this.loadEditRequests(fileKey, true)
  }

  /**
   * Returns the people who have access to an organisation's file through its team, including those who were excluded
   * from it.
   */
  async teamPeople(fileKey: string): Promise<TeamPerson[]> {
    const params = this.#params(fileKey)
    return (await this.links.client.call('GET /files/:key/exclusions', { params })).people
  }

  async setExcluded(fileKey: string, userId: string, isExcluded: boolean): Promise<TeamPerson[]> {
    const params = { ...this.#params(fileKey), user: userId }
    const route = isExcluded ? 'PUT /files/:key/exclusions/:user' : 'DELETE /files/:key/exclusions/:user'
    return (await this.links.client.call(route, { params })).people
  }

  async requestEdit(fileKey: string): Promise<void> {
    await this.links.client.call('POST /files/:key/requests', { params: this.#params(fileKey) })
  }

  /** Makes another user the owner of a file. The signed-in user becomes an editor and can't undo this. */
  async transferOwnership(fileKey: string, email: string): Promise<FileMember[]> {
    await this.links.client.call('POST /files/:key/transfer', {
      params: this.#params(fileKey),
      body: { email },
    })
    const record = this.links.record(fileKey)
    if (record) {
      record.role = 'editor'
      await this.links.saveLinks()
      this.links.notifyPages(fileKey)
    }
    return this.loadMembers(fileKey, true)
  }

  /**
   * Returns details about a file, such as its storage and its numbers of versions and comments. Returns null if the
   * service doesn't have the file.
   */
  async report(fileKey: string): Promise<FileReport | null> {
    if (!this.links.record(fileKey)) return null
    return this.links.client.call('GET /files/:key/report', { params: this.#params(fileKey) })
  }

  async activity(
    fileKey: string,
    given: { cursor?: unknown; limit?: unknown; kinds?: unknown } = {},
  ): Promise<Answer<'GET /files/:key/activity'> | null> {
    if (!this.links.record(fileKey)) return null
    const [cursor, limit] = [given.cursor, given.limit].map((each) => Math.floor(Number(each ?? 0)) || 0)
    const isKnown = (kind: unknown): kind is ActivityKind => ACTIVITY_KINDS.includes(kind as ActivityKind)
    const kinds = Array.isArray(given.kinds) ? given.kinds.filter(isKnown) : []
    return this.links.client.call('GET /files/:key/activity', {
      params: this.#params(fileKey),
      query: {
        ...(cursor! > 0 && { cursor: String(cursor) }),
        ...(limit! > 0 && { limit: String(limit) }),
        ...(kinds.length > 0 && { kinds: kinds.join() }),
      },
    })
  }

  /**
   * Handles a message from a file's live session. If the file's members or edit requests have changed, their cached
   * responses are replaced.
   */
  handleRoomMessage(fileKey: string, message: FromRoom): void {
    const isReady = message.t === 'welcome' && message.role !== 'viewer'
    if (message.t === 'requests') this.loadEditRequests(fileKey, true).catch(() => {})
    if (message.t !== 'notice' && !isReady) return
    this.#responses.delete(`members:${fileKey}`)
    if (isReady || (message.t === 'notice' && message.kind === 'access-request'))
      this.loadEditRequests(fileKey, true).catch(() => {})
  }
}
