import type {
  CommentAnchor,
  CommentsState,
  Mentionable,
  NewComment,
} from '../../../../shared/comments/records.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { ToastOptions } from '../../../design/overlay/toasts.ts'
import { Store } from '../../controller/store.ts'
import {
  addPendingComments,
  collectMentionedIds,
  contentOf,
  createPendingComment,
  hasArrived,
  type PendingComment,
} from './pending.ts'
import {
  type CommentContent,
  type CommentFilter,
  type CommentNotifications,
  type CommentSort,
  type CommentsView,
  followPrefs,
  loadPrefs,
  savePrefs,
  segmentsOf,
} from './view.ts'

type CommentsResult = Promise<CommentsState>

/**
 * Reads and changes the comments of one file in the store. Methods that change something resolve to the file's updated
 * comments.
 */
export interface CommentsRepository {
  list(): CommentsResult
  add(input: NewComment): CommentsResult
  edit(
    id: string,
    message: string,
    mentions: string[],
    messageMeta?: CommentContent['messageMeta'],
  ): CommentsResult
  remove(id: string): CommentsResult
  setResolved(id: string, resolved: boolean): CommentsResult
  setRead(ids: string[], read: boolean): CommentsResult
  react(id: string, emoji: string, on: boolean): CommentsResult
  move(id: string, anchor: CommentAnchor): CommentsResult
  mentionable(): Promise<Mentionable[]>
  watch(listener: () => void): () => void
}

/** What the comments need from the editor, such as positions on the canvas and messages to the user. */
export interface CommentsHost {
  /**
   * Returns the position to store for a comment that is added at this point of the canvas. `x` and `y` are in CSS
   * pixels.
   */
  anchorAt(x: number, y: number): CommentAnchor
  /** Opens the anchor's page, if it still exists, and moves the anchor to the middle of the view. */
  showAnchor(anchor: CommentAnchor): void
  selectCommentTool(): void
  showToast(toast: ToastOptions): void
  /** Called when a request succeeds, to hide the message about an earlier failure. */
  works?(): void
  /** Returns a URL that opens the file and this thread. */
  linkTo(threadId: string): Promise<string>
  copy(text: string): Promise<void>
  /**
   * Stores the comments that aren't sent yet, because the page may crash or be closed. Called after each change. Null
   * if there are none.
   */
  keep?(unsent: UnsentComments | null): void
}

const PREF_KEYS = ['sort', 'showResolved', 'onlyMine', 'onlyPage', 'notifications'] as const
const LONG_TOAST_MS = 15_000

/**
 * Returns the key under which an unsaved edit of a comment is stored among the unsent texts. Unsent replies are stored
 * under the id of their thread.
 */
export const unsentChangeKey = (commentId: string) => `change:${commentId}`

/** Joins two comments into one, with the second text below the first. */
const joinTexts = (first: CommentContent, second: CommentContent): CommentContent => ({
  message: `${first.message}\n${second.message}`,
  mentions: [...new Set([...first.mentions, ...second.mentions])],
  messageMeta: [...segmentsOf(first), { t: '\n' }, ...segmentsOf(second)],
  attachments: [...(first.attachments ?? []), ...(second.attachments ?? [])],
})

const NEXT_LINE: CommentContent = { message: '\n', mentions: [] }

/** A reply that is being sent to the store. */
interface ReplyInFlight {
  isSaved: Promise<boolean>
  /**
   * The next reply to the same thread, which is only sent after this one was saved. The promise resolves when that
   * reply has been saved or, after a failure, is back in the reply field.
   */
  next?: Promise<boolean>
}

const isEmptyComment = ({ message, attachments }: CommentContent) => !message.trim() && !attachments?.length

export interface UnsentComments {
  drafts: NonNullable<CommentsView['draft']>[]
  answers: [id: string, written: CommentContent][]
  /** Comments that were sent, but not confirmed by the store. */
  sent?: readonly PendingComment[]
  /** The id of the thread that was open. */
  open: string | null
}

/** The comments of an open file. A new comment is shown immediately, and removed again if the store rejects it. */
export class CommentsController {
  readonly #view = new Store<CommentsView>({
    data: null,
    open: null,
    draft: null,
    search: '',
    people: [],
    ...loadPrefs(),
  })
  /** The latest comments from the store, without comments that are still being sent. */
  #answer: CommentsState | null = null
  #pending: readonly PendingComment[] = []
  /** What the user has typed for the new comment, updated after each change. */
  #draftText: CommentContent | null = null
  /**
   * Unsent replies by the id of their thread, and unsaved edits of comments by `unsentChangeKey()`. They are stored
   * here because the card that contains the text field may close at any time.
   */
  readonly #unsentReplies = new Map<string, CommentContent>()
  /** The latest reply to each thread. The next reply is only sent after it, so that replies keep their order. */
  readonly #lastReplies = new Map<string, ReplyInFlight>()
  /** Unsent new comments that are hidden while the user is writing another one or has a thread open. */
  readonly #hiddenDrafts: NonNullable<CommentsView['draft']>[] = []
  /** The positions of deleted threads. An unsent reply to one of them becomes a new comment there. */
  readonly #gone = new Map<string, CommentAnchor>()
  #lastReload: Promise<void> = Promise.resolve()
  #waitingReload: Promise<void> | null = null
  #started: Promise<void> | null = null
  #unwatch: (() => void) | null = null
  #unfollow: (() => void) | null = null
  #told = false
  #kept = 'null'

  constructor(
    private readonly comments: CommentsRepository,
    private readonly host: CommentsHost,
  ) {}

  readonly get = this.#view.get
  readonly subscribe = this.#view.subscribe

  /** Starts listening for changes. Resolves when the comments have been loaded for the first time. */
  start(): Promise<void> {
    this.#unwatch ??= this.comments.watch(() => void this.reload())
    // Adopt preferences that are changed in other tabs. All preferences are saved together, so this tab would otherwise
    // overwrite the new ones with outdated values.
    this.#unfollow ??= followPrefs(() => this.#view.set(loadPrefs()))
    this.#started ??= this.reload()
    return this.#started
  }

  dispose(): void {
    this.#unwatch?.()
    this.#unwatch = null
    this.#unfollow?.()
    this.#unfollow = null
  }

  readonly set = (patch: Partial<CommentsView>): void => {
    this.#view.set(patch)
    if (PREF_KEYS.some((name) => name in patch)) savePrefs(this.get())
    this.#storeUnsent()
  }

  #storeUnsent(): void {
    const unsent = this.unsent()
    const now = JSON.stringify(unsent)
    if (now !== this.#kept) this.host.keep?.(unsent)
    this.#kept = now
  }

  reload(): Promise<void> {
    // If a reload is already waiting to start, don't add another one. Sharing a file can cause hundreds of calls.
    this.#waitingReload ??= this.#lastReload.then(async () => {
      this.#waitingReload = null
      try {
        this.#take(await this.comments.list())
        await this.#loadMentionablePeople()
      } catch (error) {
        console.warn("comments: couldn't read", error)
      }
    })
    this.#lastReload = this.#waitingReload
    return this.#waitingReload
  }

  /** Updates the list of people who can be mentioned, because more may have joined the file. */
  async #loadMentionablePeople(): Promise<void> {
    this.set({ people: await this.comments.mentionable() })
  }

  #take(data: CommentsState): void {
    if (!data.error) {
      for (const { id, anchor } of this.#answer?.threads ?? []) this.#gone.set(id, anchor)
      for (const { id } of data.threads) this.#gone.delete(id)
    }
    const { open } = this.get()
    this.#answer = data
    this.#show()
    this.#moveRepliesOfDeletedThreads(open)
  }

  /**
   * Turns unsent replies to deleted threads into new comments at the same position. If the user is just writing such a
   * reply (`open` is the id of its thread), shows the new comment, so that they can continue there.
   */
  #moveRepliesOfDeletedThreads(open: string | null): void {
    for (const [id, written] of [...this.#unsentReplies]) {
      const anchor = this.#gone.get(id)
      if (!anchor) continue
      this.#unsentReplies.delete(id)
      this.#hiddenDrafts.unshift({ anchor, written })
      if (id !== open || this.get().draft) continue
      this.closeDraft()
      this.host.showToast({ message: t('This comment was deleted. Your answer is a new comment now.') })
    }
  }

  #show(): void {
    const { open } = this.get()
    const data = this.#answer && addPendingComments(this.#answer, this.#pending)
    this.set({ data, open: data?.threads.some(({ id }) => id === open) ? open : null })
  }

  /**
   * Waits until the store has saved a change, and then shows the updated comments. If saving fails, shows the error and
   * returns null.
   */
  async showResultOf(
    write: CommentsResult,
    onError = t("Couldn't save the comment"),
  ): Promise<CommentsState | null> {
    try {
      const data = await write
      this.#take(data)
      this.host.works?.()
      return data
    } catch (error) {
      this.host.showToast({ kind: 'error', message: (error instanceof Error && error.message) || onError })
      return null
    }
  }

  /**
   * Shows a comment immediately and sends it to the store. `after` is the previous reply to the thread, which must be
   * saved first. Returns false if one of the two couldn't be saved.
   */
  async #sendComment(
    written: CommentContent,
    place: { threadId: string } | { anchor: CommentAnchor },
    after?: Promise<boolean>,
  ): Promise<boolean> {
    const sent = { ...written, mentions: collectMentionedIds(written, this.get().people) }
    const pending = this.#answer && createPendingComment(this.#answer, sent, place)
    if (pending) {
      this.#pending = [...this.#pending, pending]
      this.#show()
    }
    const { attachments, messageMeta, ...text } = sent
    const input = {
      ...text,
      ...place,
      ...(attachments?.length && { attachments }),
      ...(messageMeta?.length && { messageMeta }),
    }
    const end = () => {
      this.#pending = this.#pending.filter((each) => each !== pending)
    }
    const isNext = !after || (await after)
    if (!isNext) end()
    const saved = isNext && (await this.showResultOf(this.comments.add(input).finally(end)))
    if (!saved) this.#show()
    return !!saved
  }

  /** Starts a thread at the position of the draft. If saving fails, the draft reappears with its text. */
  async post(content: CommentContent): Promise<boolean> {
    const { draft } = this.get()
    if (!draft || isEmptyComment(content)) return false
    const { anchor } = draft
    this.#draftText = null
    this.closeDraft()
    if (!(await this.#sendComment(content, { anchor }))) {
      const lost = { anchor, written: content }
      // Don't replace a comment that the user has started in the meantime.
      if (this.get().draft) this.#hiddenDrafts.push(lost)
      else this.set({ draft: lost })
      return false
    }
    if (!this.#told) this.host.showToast({ message: t('You will be notified about replies') })
    this.#told = true
    return true
  }

  /**
   * Hides the comment that the user is writing, but keeps its text. Of all hidden drafts, it will be the first one to
   * be shown again.
   */
  #hideDraft(): void {
    const { draft } = this.get()
    const written = this.#draftText ?? draft?.written
    this.#draftText = null
    if (draft && written && !isEmptyComment(written))
      this.#hiddenDrafts.unshift({ anchor: draft.anchor, written })
  }

  /** Stores what the user has typed for the new comment. The text field calls this after each change. */
  readonly setDraftText = (written: CommentContent): void => {
    this.#draftText = written
    this.#storeUnsent()
  }

  /**
   * Returns all comments, replies and edits that aren't saved yet, to restore them when the page is opened again. Null
   * if there are none.
   */
  unsent(): UnsentComments | null {
    const { draft, open } = this.get()
    const written = this.#draftText ?? draft?.written
    const begun = draft && written && !isEmptyComment(written) ? [{ anchor: draft.anchor, written }] : []
    const [drafts, answers] = [[...begun, ...this.#hiddenDrafts], [...this.#unsentReplies]]
    const sent = this.#pending
    if (!drafts.length && !answers.length && !sent.length) return null
    return { drafts, answers, ...(sent.length && { sent }), open }
  }

  /**
   * Checks the comments that were being sent when the page was closed. Comments that never reached the store become
   * unsent comments again.
   */
  convertLostToUnsent({ drafts, answers, sent = [], open }: UnsentComments): UnsentComments {
    const lost = sent.filter((each) => !hasArrived(each, this.#answer))
    // Force an update of the stored comments. Otherwise, comments that did reach the store would stay there as unsent
    // ones, and reappear after they are deleted.
    this.#kept = ''
    const found: UnsentComments = { drafts: [...drafts], answers: [...answers], open }
    for (const { comment, anchor } of lost)
      if (anchor) found.drafts.push({ anchor, written: contentOf(comment) })
    // Start with the last reply, because each restored reply is placed above the text that is already in the reply
    // field.
    for (const { comment, anchor } of lost.reverse()) {
      if (!anchor) {
        found.answers.push([comment.threadId, contentOf(comment)])
        // Open the thread, so that the author notices that the reply wasn't sent.
        found.open ??= comment.threadId
      }
    }
    return found.drafts.length || found.answers.length ? found : { ...found, open: null }
  }

  /**
   * Restores unsent comments. If `keepHidden` is true, nothing is shown yet, and drafts appear the next time the user
   * selects the comment tool.
   */
  restoreUnsentComments({ drafts, answers, open }: UnsentComments, keepHidden = false): void {
    this.#hiddenDrafts.push(...drafts)
    this.#restoreReplies(answers)
    // If the user has opened another thread or is already writing a comment, the drafts appear later, once that is
    // closed.
    if (keepHidden || this.get().open || this.get().draft) return
    if (open) this.openThread(open, true)
    else this.showHiddenDraft()
  }

  /** Puts unsent replies back into the reply fields, above what the user has written there since. */
  #restoreReplies(answers: UnsentComments['answers']): void {
    for (const [id, written] of answers) {
      const since = this.#unsentReplies.get(id)
      this.#unsentReplies.set(id, since ? joinTexts(written, since) : written)
    }
    this.set({ returned: (this.get().returned ?? 0) + 1 })
    this.#moveRepliesOfDeletedThreads(null)
  }

  /** Shows the next hidden draft, unless a thread or another new comment is open. */
  showHiddenDraft(): void {
    const { open, draft: now } = this.get()
    if (open || now || this.#hiddenDrafts.length === 0) return
    this.closeDraft()
    const { draft } = this.get()
    if (draft) this.host.showAnchor(draft.anchor)
  }

  /** Starts a new comment at a point of the canvas. If the user is already writing one, moves it there instead. */
  startDraft(canvasX: number, canvasY: number): void {
    void this.#loadMentionablePeople().catch(() => {})
    const { draft } = this.get()
    if (draft && !draft.written) return this.set({ draft: { anchor: this.host.anchorAt(canvasX, canvasY) } })
    this.#hideDraft()
    this.set({ draft: { anchor: this.host.anchorAt(canvasX, canvasY) }, open: null })
  }

  /** Closes the comment that is being written, and shows the next hidden draft, if there is any. */
  closeDraft(): void {
    this.#draftText = null
    this.set({ draft: this.#hiddenDrafts.shift() ?? null })
  }

  /**
   * Returns the unsent reply to a thread. With a key from `unsentChangeKey()`, returns the unsaved edit of a comment.
   */
  readonly unsentReply = (id: string): CommentContent | undefined => this.#unsentReplies.get(id)

  /** Stores an unsent reply, or an unsaved edit of a comment. Null discards it. */
  setUnsentReply(id: string, content: CommentContent | null): void {
    if (content && !isEmptyComment(content)) this.#unsentReplies.set(id, content)
    else this.#unsentReplies.delete(id)
    this.#storeUnsent()
  }

  async reply(threadId: string, content: CommentContent): Promise<boolean> {
    if (isEmptyComment(content)) return false
    this.#unsentReplies.delete(threadId)
    const before = this.#lastReplies.get(threadId)
    const sent: ReplyInFlight = { isSaved: this.#sendComment(content, { threadId }, before?.isSaved) }
    this.#lastReplies.set(threadId, sent)
    const ending = this.#finishReply(threadId, content, sent)
    if (before) before.next = ending
    return ending
  }

  async #finishReply(threadId: string, written: CommentContent, sent: ReplyInFlight): Promise<boolean> {
    if (await sent.isSaved) return true
    // If this reply fails, later ones to the same thread fail as well. Wait until they are back in the reply field, so
    // that this one is placed above them.
    this.#lastReplies.delete(threadId)
    await sent.next
    // If the reply field is empty, add a line break, so that the user continues below the restored text.
    this.#restoreReplies([
      [threadId, this.#unsentReplies.has(threadId) ? written : joinTexts(written, NEXT_LINE)],
    ])
    return false
  }

  async editComment(commentId: string, content: CommentContent): Promise<boolean> {
    const comments = this.#answer?.threads.flatMap((thread) => thread.comments) ?? []
    const { attachments } = comments.find(({ id }) => id === commentId) ?? {}
    if (isEmptyComment({ ...content, attachments })) return false
    const { message, messageMeta } = content
    const mentions = collectMentionedIds(content, this.get().people)
    const saved = await this.showResultOf(this.comments.edit(commentId, message, mentions, messageMeta))
    if (saved) this.setUnsentReply(unsentChangeKey(commentId), null)
    return saved !== null
  }

  async remove(commentId: string): Promise<void> {
    // Deleting a thread also discards the unsent reply to it. If deleting fails, the reply is restored.
    const begun = this.unsentReply(commentId)
    this.#unsentReplies.delete(commentId)
    const isRemoved = await this.showResultOf(this.comments.remove(commentId))
    if (begun && !isRemoved) this.setUnsentReply(commentId, begun)
  }

  async setReaction(commentId: string, emoji: string, on: boolean): Promise<void> {
    await this.showResultOf(this.comments.react(commentId, emoji, on))
  }

  async setThreadResolved(threadId: string, resolved: boolean): Promise<void> {
    if (!(await this.showResultOf(this.comments.setResolved(threadId, resolved))) || !resolved) return
    if (this.get().open === threadId) this.openThread(null)
    const undo = { label: t('Undo'), onAction: () => void this.setThreadResolved(threadId, false) }
    this.host.showToast({ message: t('Comment resolved'), action: undo })
  }

  /** Moves a thread's pin to a point of the canvas. A comment on an animation keeps the time to which it refers. */
  async move(threadId: string, canvasX: number, canvasY: number): Promise<void> {
    const old = this.#answer?.threads.find(({ id }) => id === threadId)?.anchor
    const { timeMs: _, ...anchor } = this.host.anchorAt(canvasX, canvasY)
    const time = old?.timeMs === undefined ? {} : { timeMs: old.timeMs }
    await this.showResultOf(this.comments.move(threadId, { ...anchor, ...time }))
  }

  /**
   * Opens a thread, or closes the open one if the id is null. If `reveal` is true, also moves the view to the thread's
   * pin.
   */
  openThread(threadId: string | null, reveal = false): void {
    this.#hideDraft()
    this.set({ open: threadId, draft: (threadId === null && this.#hiddenDrafts.shift()) || null })
    const thread = this.get().data?.threads.find(({ id }) => id === threadId)
    if (!thread) return
    void this.#loadMentionablePeople().catch(() => {})
    if (thread.unread) void this.markRead([thread.id], true)
    if (!reveal) return
    if (thread.resolvedAt !== null && !this.get().showResolved) this.set({ showResolved: true })
    this.host.showAnchor(thread.anchor)
  }

  async copyThreadLink(threadId: string): Promise<void> {
    try {
      await this.host.copy(await this.host.linkTo(threadId))
      this.host.showToast({ message: t('Copied link to clipboard') })
    } catch {
      this.host.showToast({ kind: 'error', message: t('Couldn’t copy the link') })
    }
  }

  async markRead(ids: string[], read: boolean): Promise<void> {
    await this.showResultOf(this.comments.setRead(ids, read))
  }

  async markAllRead(): Promise<void> {
    const unread = this.#answer?.threads.filter((thread) => thread.unread) ?? []
    if (unread.length > 0)
      await this.markRead(
        unread.map(({ id }) => id),
        true,
      )
  }

  setSearch(search: string): void {
    this.set({ search })
  }

  setSort(sort: CommentSort): void {
    this.set({ sort })
  }

  toggleFilter(filter: CommentFilter): void {
    this.set({ [filter]: !this.get()[filter] })
  }

  setNotifications(notifications: CommentNotifications): void {
    this.set({ notifications })
    if (notifications === 'nothing') return
    const message =
      notifications === 'everything'
        ? t('You will be notified about all comments in this file')
        : t('You will be notified about replies and @mentions')
    const manage = { label: t('Manage'), onAction: () => this.host.selectCommentTool() }
    this.host.showToast({ message, action: manage, duration: LONG_TOAST_MS })
  }
}
