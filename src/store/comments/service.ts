import { COUNTS } from '../../shared/cloud/limits.ts'
import {
  type CommentAnchor,
  type CommentsState,
  type CommentUser,
  LOCAL_ID,
  type Mentionable,
} from '../../shared/comments/records.ts'
import {
  cleanAnchor,
  cleanEmoji,
  cleanFormattedText,
  cleanMentions,
  validateAttachments,
  validateMessage,
} from '../../shared/comments/validate.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import { isStoreError, StoreError } from '../../shared/store/index.ts'
import { SerialQueue } from '../serial-queue.ts'
import {
  addComment,
  buildLocalThreads,
  type CommentStamp,
  changeComment,
  type LocalComments,
  parseComments,
  removeCommentOrThread,
  serializeComments,
  setReaction,
  setReadTimes,
} from './local-comments.ts'
import { parseCommentsState, parseUser, withLocalThreads } from './shared-comments.ts'

/** Stores the comments of files that aren't shared, as one text (a record) for each file. */
export interface CommentsStorage {
  /** Returns the text of a file's record, or null if it has none. Throws if the text exists but can't be read. */
  load(fileKey: string): Promise<string | null>
  /** Replaces a file's record. */
  save(fileKey: string, text: string): Promise<void>
  /** Renames a record that can't be parsed, so that a new one can be saved. */
  setAside(fileKey: string): Promise<void>
  /** Returns the texts of a file's records that `setAside` has renamed. */
  aside(fileKey: string): Promise<string[]>
  now(): number
  random(): number
}

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** What comments need from the cloud service's client. */
export interface CommentsCloud {
  readonly signedIn: boolean
  /** Returns a file's key at the service, or null if the file isn't shared. */
  roomKey(fileKey: string): string | null
  call(method: Method, path: string, body?: unknown): Promise<unknown>
  members(fileKey: string): Promise<{ userId?: string; email: string; name: string }[]>
  /** Listens for changes to the comments of shared files. The listener receives the file's key on this device. */
  onComments(listener: (fileKey: string) => void): () => void
  onFileState(listener: (event: { fileKey: string; connection: string }) => void): () => void
}

/** How long the service's response is reused for other views of the same file, in ms. */
const COMMENTS_REUSED_MS = 2000
/** How long the user's own name and picture are reused before they are requested again, in ms. */
const OWN_USER_REUSED_MS = 60_000
const ID_CHARACTERS = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789'

/** A request for all comments of a file. */
interface CommentsRequest {
  answer: Promise<CommentsState>
  /** When the response arrived, in ms since 1970. Infinity while the request is in progress. */
  at: number
}

/**
 * A change to comments. It is made in the local record, at the service, or both, depending on where the comments are.
 */
interface CommentsChange {
  /** The ids of the comments or threads to change. Empty for a new thread. */
  ids: string[]
  /** Makes the change in the local record. */
  changeRecord(record: LocalComments, ids: string[], writer: CommentStamp): LocalComments
  /** Returns the request that makes the change at the service. Its path is relative to the file's comments. */
  createRequest(ids: string[]): [method: Method, path: string, body?: unknown]
  /** Whether only this user sees the change, so that no other users have to be notified. */
  isPrivate?: boolean
}

/** Used if there is no cloud service: no user is signed in, and no file is shared. */
const NO_CLOUD: CommentsCloud = {
  signedIn: false,
  roomKey: () => null,
  call: () => Promise.reject(new StoreError('offline', t('Log in to comment in shared files'))),
  members: async () => [],
  onComments: () => () => {},
  onFileState: () => () => {},
}

/** Maximum number of comments that are uploaded from a local record at a time. */
const MAX_UPLOADED_COMMENTS = COUNTS.carriedComments
/**
 * Maximum length of the comments in one request, in characters. Even in bytes, this is well below the service's limit.
 */
const MAX_REQUEST_CHARACTERS = 200_000

/** Groups comments into requests that stay within the limits. Their order is kept. */
function groupIntoRequests<Comment>(comments: readonly Comment[]): Comment[][] {
  const requests: Comment[][] = []
  let charactersLeft = 0
  for (const comment of comments) {
    const size = JSON.stringify(comment).length
    const last = requests.at(-1)
    if (last && last.length < COUNTS.carriedComments && size <= charactersLeft) last.push(comment)
    else {
      requests.push([comment])
      charactersLeft = MAX_REQUEST_CHARACTERS
    }
    charactersLeft -= size
  }
  return requests
}

const encodePathPart = encodeURIComponent
const stringsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((each) => typeof each === 'string') : []

/**
 * The comments of all files. Those of shared files are at the service, all others in a record next to the file's
 * document. When a file is shared, its comments are uploaded (`uploadLocalComments`). Threads with attachments stay in
 * the record, because the service doesn't accept attachments, and are shown together with the uploaded ones.
 */
export class CommentsService {
  readonly #changes = new Emitter<string>()
  /** One queue for each file, so that a slow request only delays other requests for the same file. */
  readonly #queues = new Map<string, SerialQueue>()
  readonly #commentsRequests = new Map<string, CommentsRequest>()
  readonly #lastStates = new Map<string, CommentsState>()
  readonly #connections = new Map<string, string>()
  #unsubscribers: (() => void)[] = []
  #me: { user: CommentUser; at: number } | null = null
  /** Increases whenever the account changes. Responses to requests of the previous account are ignored. */
  #session = 0
  /**
   * Ids of comments for which the service's response was lost, by their content. If the user sends the same comment
   * again, it gets the same id, so it isn't stored twice.
   */
  readonly #idsWithoutResponse = new Map<string, string>()

  constructor(
    private readonly host: CommentsStorage,
    private cloud: CommentsCloud = NO_CLOUD,
  ) {
    this.connect(cloud)
  }

  /** Sets the client for the comments of shared files, and listens for changes. */
  connect(cloud: CommentsCloud): void {
    this.close()
    this.cloud = cloud
    this.#unsubscribers = [
      cloud.onComments((fileKey) => {
        this.#commentsRequests.delete(fileKey)
        this.#changes.emit(fileKey)
      }),
      cloud.onFileState(({ fileKey, connection }) => {
        const before = this.#connections.get(fileKey)
        this.#connections.set(fileKey, connection)
        if (connection !== 'live' || before === 'live') return
        this.#commentsRequests.delete(fileKey)
        this.#changes.emit(fileKey)
        // If the service refuses the comments, the next connection tries again.
        this.uploadLocalComments(fileKey).catch(() => {})
      }),
    ]
  }

  close(): void {
    for (const end of this.#unsubscribers.splice(0)) end()
  }

  #queue(fileKey: string): SerialQueue {
    let queue = this.#queues.get(fileKey)
    if (!queue) this.#queues.set(fileKey, (queue = new SerialQueue()))
    return queue
  }

  /** Discards everything that belongs to the previous account. */
  resetForNewSession(): void {
    const known = new Set([...this.#commentsRequests.keys(), ...this.#lastStates.keys()])
    this.#session++
    this.#me = null
    this.#idsWithoutResponse.clear()
    this.#commentsRequests.clear()
    this.#lastStates.clear()
    for (const fileKey of known) this.#changes.emit(fileKey)
  }

  /** Listens for changes. The listener receives the key of the file whose comments changed. */
  onChange(listener: (fileKey: string) => void): () => void {
    return this.#changes.on(listener)
  }

  async list(fileKey: string): Promise<CommentsState> {
    const key = this.cloud.roomKey(fileKey)
    let record = parseComments(null)
    let error: string | null = null
    try {
      record = parseComments(await this.host.load(fileKey))
    } catch (problem) {
      error = errorMessageOf(problem)
    }
    const state = key ? await this.#shared(fileKey, key, record) : await this.#localState(fileKey, record)
    return error ? { ...state, error } : state
  }

  async add(fileKey: string, input: unknown): Promise<CommentsState> {
    const fields = isObject(input) ? input : {}
    const attachments = validateAttachments(fields.attachments)
    const message = validateMessage(fields.message, attachments.length > 0)
    const mentions = cleanMentions(fields.mentions)
    const messageMeta = cleanFormattedText(fields.messageMeta, message)
    const threadId = typeof fields.threadId === 'string' && fields.threadId ? fields.threadId : null
    const anchor = threadId ? null : cleanAnchor(fields.anchor)
    if (!threadId && !anchor) throw new StoreError('invalid', t('A new comment needs its place'))
    const place = threadId ? { threadId } : { anchor: anchor as CommentAnchor }
    const contentKey = JSON.stringify([fileKey, place, message, messageMeta])
    // Forget the id. If the user sends the same text again before the response arrives, that is meant as a second
    // comment.
    const id = this.#idsWithoutResponse.get(contentKey) ?? this.#newId()
    this.#idsWithoutResponse.delete(contentKey)
    const session = this.#session
    let isCalled = false
    const writing = this.#write(fileKey, {
      ids: threadId ? [threadId] : [],
      changeRecord: (record, _, writer) =>
        addComment(record, { message, mentions, attachments, messageMeta, ...place }, writer),
      createRequest: () => {
        if (attachments.length > 0)
          throw new StoreError('invalid', t('Files can be added to comments in local files only for now'))
        isCalled = true
        const text = { message, mentions, ...(messageMeta && { messageMeta }) }
        return ['POST', '', { id, threadId, ...text, ...(anchor && { anchor }) }]
      },
    })
    return writing.catch((error) => {
      if (isCalled && session === this.#session) this.#idsWithoutResponse.set(contentKey, id)
      throw error
    })
  }

  edit(
    fileKey: string,
    id: string,
    message: unknown,
    mentions: unknown,
    meta?: unknown,
  ): Promise<CommentsState> {
    // Accept an empty text for now. `changeRecord` only allows it if the comment has attachments.
    const messageMeta = cleanFormattedText(meta, validateMessage(message, true))
    const mentionIds = cleanMentions(mentions)
    return this.#write(fileKey, {
      ids: [id],
      changeRecord: (record, _, { now }) =>
        changeComment(record, id, ({ messageMeta: __, ...comment }) => ({
          ...comment,
          message: validateMessage(message, Boolean(comment.attachments?.length)),
          mentions: mentionIds,
          editedAt: now,
          ...(messageMeta && { messageMeta }),
        })),
      createRequest: () => {
        const text = {
          message: validateMessage(message),
          mentions: mentionIds,
          ...(messageMeta && { messageMeta }),
        }
        return ['PATCH', `/${encodePathPart(id)}`, text]
      },
    })
  }

  remove(fileKey: string, id: string): Promise<CommentsState> {
    return this.#write(fileKey, {
      ids: [id],
      changeRecord: (record) => removeCommentOrThread(record, id),
      createRequest: () => ['DELETE', `/${encodePathPart(id)}`],
    })
  }

  setResolved(fileKey: string, id: string, resolved: boolean): Promise<CommentsState> {
    return this.#write(fileKey, {
      ids: [id],
      changeRecord: (record, _, { now }) =>
        changeComment(record, id, (comment) => ({ ...comment, resolvedAt: resolved ? now : null })),
      createRequest: () => ['PATCH', `/${encodePathPart(id)}`, { resolved }],
    })
  }

  setRead(fileKey: string, idsInput: unknown, isRead: boolean): Promise<CommentsState> {
    return this.#write(fileKey, {
      ids: stringsIn(idsInput),
      changeRecord: (record, localIds, { now }) => setReadTimes(record, localIds, isRead ? now : 0),
      createRequest: (threadIds) => ['POST', '/read', { threadIds, read: isRead }],
      isPrivate: true,
    })
  }

  async setReaction(
    fileKey: string,
    id: string,
    emojiInput: unknown,
    isAdded: boolean,
  ): Promise<CommentsState> {
    const emoji = cleanEmoji(emojiInput)
    const path = `/${encodePathPart(id)}/reactions`
    return this.#write(fileKey, {
      ids: [id],
      changeRecord: (record, _, { now }) =>
        changeComment(record, id, (comment) => setReaction(comment, emoji, isAdded, now)),
      createRequest: () =>
        isAdded ? ['PUT', path, { emoji }] : ['DELETE', `${path}?emoji=${encodePathPart(emoji)}`],
    })
  }

  async move(fileKey: string, id: string, anchorInput: unknown): Promise<CommentsState> {
    const anchor = cleanAnchor(anchorInput)
    if (!anchor) throw new StoreError('invalid', 'anchor')
    return this.#write(fileKey, {
      ids: [id],
      changeRecord: (record) => changeComment(record, id, (comment) => ({ ...comment, anchor })),
      createRequest: () => ['PATCH', `/${encodePathPart(id)}`, { anchor }],
    })
  }

  async mentionableUsers(fileKey: string): Promise<Mentionable[]> {
    if (!this.cloud.signedIn || !this.cloud.roomKey(fileKey)) return []
    const members = await this.cloud.members(fileKey).catch(() => [])
    return members.map(({ userId, email, name }) => ({
      id: userId || email,
      name: name || (email.split('@')[0] ?? ''),
      email,
    }))
  }

  /**
   * Returns the ids of the images in a file's comments, so that these images aren't deleted. Every SHA-1 digest in the
   * text counts, which also works for a damaged record. Throws if a record can't be read: then no image may be deleted.
   */
  async blobRefs(fileKey: string): Promise<string[]> {
    const all = [(await this.host.load(fileKey)) ?? '', ...(await this.host.aside(fileKey))]
    return [...new Set(all.flatMap((text) => text.match(/\b[0-9a-f]{40}\b/g) ?? []))]
  }

  /**
   * Uploads the comments that were written before a file was shared. A thread leaves the local record once the service
   * has all of its comments.
   */
  async uploadLocalComments(fileKey: string): Promise<void> {
    const key = this.cloud.roomKey(fileKey)
    if (!key || !this.cloud.signedIn) return
    const session = this.#session
    let carried = 0
    for (let done = 1; done > 0; carried += done)
      done = await this.#queue(fileKey).run(() => this.#uploadSomeThreads(fileKey, key, session))
    if (carried > 0) this.#changes.emit(fileKey)
  }

  /**
   * Uploads some threads, and returns how many. Between two calls, new comments by the user get their turn in the
   * queue.
   */
  async #uploadSomeThreads(fileKey: string, sharedKey: string, session: number): Promise<number> {
    let record = parseComments(await this.host.load(fileKey))
    if (record.entries.length === 0) return 0
    const threads = buildLocalThreads(record, await this.#currentUser()).filter(
      ({ comments }) => !comments.some(({ attachments }) => attachments?.length),
    )
    let size = 0
    const threadsToUpload = threads.filter(
      ({ comments }, at) => (size += comments.length) <= MAX_UPLOADED_COMMENTS || at === 0,
    )
    const comments = threadsToUpload.flatMap((thread) =>
      thread.comments.map(({ id, parentId, message, mentions, messageMeta, reactions }) => ({
        id,
        threadId: parentId,
        message,
        mentions,
        reactions: reactions.map(({ emoji }) => emoji),
        ...(messageMeta && { messageMeta }),
        ...(parentId === null && { anchor: thread.anchor, resolved: thread.resolvedAt !== null }),
      })),
    )
    for (const some of groupIntoRequests(comments)) {
      this.#throwIfAccountChanged(session)
      await this.cloud.call('POST', `/files/${encodePathPart(sharedKey)}/comments/carried`, {
        comments: some,
      })
    }
    if (threadsToUpload.length === 0) return 0
    for (const { id } of threadsToUpload) record = removeCommentOrThread(record, id)
    await this.host.save(fileKey, serializeComments(record))
    this.#commentsRequests.delete(fileKey)
    return threadsToUpload.length
  }

  #write(
    fileKey: string,
    { ids, changeRecord, createRequest, isPrivate }: CommentsChange,
  ): Promise<CommentsState> {
    const session = this.#session
    return this.#queue(fileKey).run(async () => {
      const key = this.cloud.roomKey(fileKey)
      let record = await this.#readRecordForChange(fileKey)
      const isLocal = (id: string) => !key || record.entries.some((each) => each.id === id)
      const localIds = ids.filter(isLocal)
      const sharedIds = ids.filter((id) => !isLocal(id))
      let answered: CommentsState | null = null
      if (!key || localIds.length > 0) {
        record = changeRecord(record, localIds, { now: this.host.now(), newId: () => this.#newId() })
        await this.host.save(fileKey, serializeComments(record))
      }
      if (key && (sharedIds.length > 0 || localIds.length === 0)) {
        this.#throwIfSignedOut()
        // Another account may have signed in while the comment waited in the queue. Don't post the comment under that
        // account's name.
        this.#throwIfAccountChanged(session)
        const [method, path, body] = createRequest(sharedIds)
        this.#commentsRequests.delete(fileKey)
        const answer = await this.cloud.call(method, `/files/${encodePathPart(key)}/comments${path}`, body)
        // Discard again, because a response that arrived in the meantime may not contain this change.
        this.#commentsRequests.delete(fileKey)
        answered = session === this.#session ? parseCommentsState(fileKey, answer) : null
        if (answered) this.#lastStates.set(fileKey, answered)
      }
      const state = !key
        ? await this.#localState(fileKey, record)
        : answered
          ? withLocalThreads(answered, record)
          : await this.#shared(fileKey, key, record)
      if (!isPrivate || !key) this.#changes.emit(fileKey)
      return state
    })
  }

  /**
   * Reads a record in order to change it. A damaged one is renamed and replaced by an empty one. Throws if a newer
   * version of the application has written the record.
   */
  async #readRecordForChange(fileKey: string): Promise<LocalComments> {
    const text = await this.host.load(fileKey)
    try {
      return parseComments(text)
    } catch (error) {
      if (!isStoreError(error) || error.code !== 'corrupt') throw error
      await this.host.setAside(fileKey)
      return parseComments(null)
    }
  }

  async #localState(fileKey: string, record: LocalComments): Promise<CommentsState> {
    const me = { ...(await this.#currentUser()), id: LOCAL_ID }
    const threads = buildLocalThreads(record, me)
    return { fileKey, shared: false, me, canResolveAny: true, canDeleteAny: true, threads, error: null }
  }

  async #shared(fileKey: string, key: string, record: LocalComments): Promise<CommentsState> {
    try {
      this.#throwIfSignedOut()
      return withLocalThreads(await this.#read(fileKey, key), record)
    } catch (error) {
      const known = this.#lastStates.get(fileKey) ?? {
        ...parseCommentsState(fileKey, {}),
        me: await this.#currentUser(),
      }
      return withLocalThreads({ ...known, error: errorMessageOf(error) }, record)
    }
  }

  #read(fileKey: string, key: string): Promise<CommentsState> {
    const old = this.#commentsRequests.get(fileKey)
    if (old && this.host.now() - old.at < COMMENTS_REUSED_MS) return old.answer
    const answer = this.cloud
      .call('GET', `/files/${encodePathPart(key)}/comments`)
      .then((found) => parseCommentsState(fileKey, found))
    const read: CommentsRequest = { answer, at: Number.POSITIVE_INFINITY }
    this.#commentsRequests.set(fileKey, read)
    // False if a newer request has replaced this one, or if the account has changed.
    const isNewest = () => this.#commentsRequests.get(fileKey) === read
    answer.then(
      (state) => {
        read.at = this.host.now()
        if (isNewest()) this.#lastStates.set(fileKey, state)
      },
      () => isNewest() && this.#commentsRequests.delete(fileKey),
    )
    return answer
  }

  #throwIfAccountChanged(session: number): void {
    if (session !== this.#session)
      throw new StoreError('stale', t('Somebody else logged in meanwhile. Try again.'))
  }

  #throwIfSignedOut(): void {
    if (!this.cloud.signedIn) throw new StoreError('offline', t('Log in to comment in shared files'))
  }

  async #currentUser(): Promise<CommentUser> {
    const nobody = { id: LOCAL_ID, name: t('You'), email: null, picture: null }
    if (!this.cloud.signedIn) {
      this.#me = null
      return nobody
    }
    if (this.#me && this.host.now() - this.#me.at < OWN_USER_REUSED_MS) return this.#me.user
    const session = this.#session
    try {
      const user = parseUser(await this.cloud.call('GET', '/me'))
      if (session !== this.#session) return this.#currentUser()
      this.#me = { user, at: this.host.now() }
      return user
    } catch {
      return nobody
    }
  }

  #newId(): string {
    const letter = () => ID_CHARACTERS[Math.floor(this.host.random() * ID_CHARACTERS.length)]
    return `c_${Array.from({ length: 16 }, letter).join('')}`
  }
}

const errorMessageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
