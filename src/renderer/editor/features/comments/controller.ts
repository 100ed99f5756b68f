import type {
  CommentAnchor,
  CommentsState,
  Mentionable,
  NewComment,
} from '../../../../shared/comments/records.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { ToastOptions } from '../../../design/overlay/toasts.ts'
import { Store } from '../../controller/store.ts'
import { hasArrived, mentionsOf, type Pending, pendingComment, withPending, writtenIn } from './pending.ts'
import {
  type CommentFilter,
  type CommentNotifications,
  type CommentSort,
  type CommentsView,
  followPrefs,
  loadPrefs,
  savePrefs,
  segmentsOf,
  type Written,
} from './view.ts'

type Answer = Promise<CommentsState>

/** The store's repository "comments", for the open file. */
export interface CommentsRepository {
  list(): Answer
  add(input: NewComment): Answer
  edit(id: string, message: string, mentions: string[], messageMeta?: Written['messageMeta']): Answer
  remove(id: string): Answer
  setResolved(id: string, resolved: boolean): Answer
  setRead(ids: string[], read: boolean): Answer
  react(id: string, emoji: string, on: boolean): Answer
  move(id: string, anchor: CommentAnchor): Answer
  mentionable(): Promise<Mentionable[]>
  watch(listener: () => void): () => void
}

/** What comments ask of the screen they stand on. */
export interface CommentsHost {
  /** The anchor of a point of the canvas, in its CSS pixels. */
  anchorAt(x: number, y: number): CommentAnchor
  /** Shows the anchor's page, if there still is one, and its point in the middle. */
  reveal(anchor: CommentAnchor): void
  selectTool(): void
  say(toast: ToastOptions): void
  /** What failed works again: nobody has to read of it any more. */
  works?(): void
  /** The address that opens the file at a thread. */
  linkTo(threadId: string): Promise<string>
  copy(text: string): Promise<void>
  /** Takes what is written and not sent, at each change: the page may be gone before it is. */
  keep?(unsent: Unsent | null): void
}

const PREFS = ['sort', 'showResolved', 'onlyMine', 'onlyPage', 'notifications'] as const
const LONG_MS = 15_000

/** Names a change that is being written; a thread's own id names its answer. */
export const changeOf = (commentId: string) => `change:${commentId}`

/** Two texts as one, the second below the first. */
const joined = (first: Written, second: Written): Written => ({
  message: `${first.message}\n${second.message}`,
  mentions: [...new Set([...first.mentions, ...second.mentions])],
  messageMeta: [...segmentsOf(first), { t: '\n' }, ...segmentsOf(second)],
  attachments: [...(first.attachments ?? []), ...(second.attachments ?? [])],
})

const NEXT_LINE: Written = { message: '\n', mentions: [] }

/** An answer on its way to the store. */
interface Sent {
  isSaved: Promise<boolean>
  /** Resolves once the one that was written next, which waits for this, has arrived or come back. */
  next?: Promise<boolean>
}

const isEmpty = ({ message, attachments }: Written) => !message.trim() && !attachments?.length

export interface Unsent {
  drafts: NonNullable<CommentsView['draft']>[]
  answers: [id: string, written: Written][]
  /** Sent, and no answer came yet. */
  sent?: readonly Pending[]
  /** The thread that was open. */
  open: string | null
}

/** The comments of an open file. Whatever is written shows at once, and is taken back when the store refuses it. */
export class CommentsController {
  readonly #view = new Store<CommentsView>({
    data: null,
    open: null,
    draft: null,
    search: '',
    people: [],
    ...loadPrefs(),
  })
  /** The store's last answer, without what is on its way. */
  #answer: CommentsState | null = null
  #pending: readonly Pending[] = []
  /** What stands in the field of the new comment. */
  #typed: Written | null = null
  /** What stands in the fields of answers and changes, by thread or comment: their card may close at any moment. */
  readonly #answers = new Map<string, Written>()
  /** The last answer to each thread that hasn't failed. */
  readonly #sent = new Map<string, Sent>()
  /** Drafts that couldn't be saved while another was being written. */
  readonly #waiting: NonNullable<CommentsView['draft']>[] = []
  /** Where threads stood that somebody deleted. */
  readonly #gone = new Map<string, CommentAnchor>()
  #reloads: Promise<void> = Promise.resolve()
  #next: Promise<void> | null = null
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

  /** Resolves when the comments were read once. */
  start(): Promise<void> {
    this.#unwatch ??= this.comments.watch(() => void this.reload())
    // all of them are written at once: another tab's choice would be taken back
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
    if (PREFS.some((name) => name in patch)) savePrefs(this.get())
    this.#keep()
  }

  #keep(): void {
    const unsent = this.unsent()
    const now = JSON.stringify(unsent)
    if (now !== this.#kept) this.host.keep?.(unsent)
    this.#kept = now
  }

  reload(): Promise<void> {
    // one that hasn't begun sees what this one would: news come in hundreds when a file is shared
    this.#next ??= this.#reloads.then(async () => {
      this.#next = null
      try {
        this.#take(await this.comments.list())
        await this.#readPeople()
      } catch (error) {
        console.warn("comments: couldn't read", error)
      }
    })
    this.#reloads = this.#next
    return this.#next
  }

  /** Somebody may have joined since. */
  async #readPeople(): Promise<void> {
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
    this.#freeAnswers(open)
  }

  /** An answer to a thread that is deleted meanwhile becomes a comment in its place. Whoever writes it writes on. */
  #freeAnswers(open: string | null): void {
    for (const [id, written] of [...this.#answers]) {
      const anchor = this.#gone.get(id)
      if (!anchor) continue
      this.#answers.delete(id)
      this.#waiting.unshift({ anchor, written })
      if (id !== open || this.get().draft) continue
      this.closeDraft()
      this.host.say({ message: t('This comment was deleted. Your answer is a new comment now.') })
    }
  }

  #show(): void {
    const { open } = this.get()
    const data = this.#answer && withPending(this.#answer, this.#pending)
    this.set({ data, open: data?.threads.some(({ id }) => id === open) ? open : null })
  }

  /** Shows what a write answers, or says why it failed; null then. */
  async apply(write: Answer, onError = t("Couldn't save the comment")): Promise<CommentsState | null> {
    try {
      const data = await write
      this.#take(data)
      this.host.works?.()
      return data
    } catch (error) {
      this.host.say({ kind: 'error', message: (error instanceof Error && error.message) || onError })
      return null
    }
  }

  /** False when it wasn't saved, or what it comes `after` wasn't. */
  async #add(
    written: Written,
    place: { threadId: string } | { anchor: CommentAnchor },
    after?: Promise<boolean>,
  ): Promise<boolean> {
    const sent = { ...written, mentions: mentionsOf(written, this.get().people) }
    const pending = this.#answer && pendingComment(this.#answer, sent, place)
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
    const saved = isNext && (await this.apply(this.comments.add(input).finally(end)))
    if (!saved) this.#show()
    return !!saved
  }

  /** Starts a thread where the draft stands. The draft comes back with its text when that fails. */
  async post(written: Written): Promise<boolean> {
    const { draft } = this.get()
    if (!draft || isEmpty(written)) return false
    const { anchor } = draft
    this.#typed = null
    this.closeDraft()
    if (!(await this.#add(written, { anchor }))) {
      const lost = { anchor, written }
      // never over a comment that is being written meanwhile
      if (this.get().draft) this.#waiting.push(lost)
      else this.set({ draft: lost })
      return false
    }
    if (!this.#told) this.host.say({ message: t('You will be notified about replies') })
    this.#told = true
    return true
  }

  /** What is written, or couldn't be saved, makes room for something else, and shows again before all others. */
  #putAside(): void {
    const { draft } = this.get()
    const written = this.#typed ?? draft?.written
    this.#typed = null
    if (draft && written && !isEmpty(written)) this.#waiting.unshift({ anchor: draft.anchor, written })
  }

  /** The field of the new comment tells what stands in it. */
  readonly noteTyped = (written: Written): void => {
    this.#typed = written
    this.#keep()
  }

  /** All that is written and not sent, for a page that is left and comes back. Null for nothing. */
  unsent(): Unsent | null {
    const { draft, open } = this.get()
    const written = this.#typed ?? draft?.written
    const begun = draft && written && !isEmpty(written) ? [{ anchor: draft.anchor, written }] : []
    const [drafts, answers] = [[...begun, ...this.#waiting], [...this.#answers]]
    const sent = this.#pending
    if (!drafts.length && !answers.length && !sent.length) return null
    return { drafts, answers, ...(sent.length && { sent }), open }
  }

  /** What was sent when the page was left counts as written and not sent, unless it arrived. */
  withLost({ drafts, answers, sent = [], open }: Unsent): Unsent {
    const lost = sent.filter((each) => !hasArrived(each, this.#answer))
    // what arrived is no longer kept: deleted later, it would come back
    this.#kept = ''
    const found: Unsent = { drafts: [...drafts], answers: [...answers], open }
    for (const { comment, anchor } of lost)
      if (anchor) found.drafts.push({ anchor, written: writtenIn(comment) })
    // each comes to stand above the one before
    for (const { comment, anchor } of lost.reverse()) {
      if (!anchor) {
        found.answers.push([comment.threadId, writtenIn(comment)])
        // its writer believes that it was sent
        found.open ??= comment.threadId
      }
    }
    return found.drafts.length || found.answers.length ? found : { ...found, open: null }
  }

  /** `quietly`: whoever works by now isn't led away, and finds it when they comment next. */
  takeBack({ drafts, answers, open }: Unsent, quietly = false): void {
    this.#waiting.push(...drafts)
    this.#giveBack(answers)
    // somebody came for another thread, or writes already: its end shows what was begun
    if (quietly || this.get().open || this.get().draft) return
    if (open) this.openThread(open, true)
    else this.showWaiting()
  }

  /** Answers return to their threads, above what was written there since. */
  #giveBack(answers: Unsent['answers']): void {
    for (const [id, written] of answers) {
      const since = this.#answers.get(id)
      this.#answers.set(id, since ? joined(written, since) : written)
    }
    this.set({ returned: (this.get().returned ?? 0) + 1 })
    this.#freeAnswers(null)
  }

  /** Shows a comment that was begun before and isn't sent, if there is any and nothing else is to see. */
  showWaiting(): void {
    const { open, draft: now } = this.get()
    if (open || now || this.#waiting.length === 0) return
    this.closeDraft()
    const { draft } = this.get()
    if (draft) this.host.reveal(draft.anchor)
  }

  /** A comment at that point of the canvas. One that is being written moves there with its text. */
  startDraft(x: number, y: number): void {
    void this.#readPeople().catch(() => {})
    const { draft } = this.get()
    if (draft && !draft.written) return this.set({ draft: { anchor: this.host.anchorAt(x, y) } })
    this.#putAside()
    this.set({ draft: { anchor: this.host.anchorAt(x, y) }, open: null })
  }

  /** Shows the next one that couldn't be saved, if there is any. */
  closeDraft(): void {
    this.#typed = null
    this.set({ draft: this.#waiting.shift() ?? null })
  }

  /** An answer to a thread, or a change of a comment (`changeOf`), that was begun and not sent yet. */
  readonly begun = (id: string): Written | undefined => this.#answers.get(id)

  /** Null when it was given up. */
  noteBegun(id: string, written: Written | null): void {
    if (written && !isEmpty(written)) this.#answers.set(id, written)
    else this.#answers.delete(id)
    this.#keep()
  }

  async reply(threadId: string, written: Written): Promise<boolean> {
    if (isEmpty(written)) return false
    this.#answers.delete(threadId)
    const before = this.#sent.get(threadId)
    const sent: Sent = { isSaved: this.#add(written, { threadId }, before?.isSaved) }
    this.#sent.set(threadId, sent)
    const ending = this.#ended(threadId, written, sent)
    if (before) before.next = ending
    return ending
  }

  async #ended(threadId: string, written: Written, sent: Sent): Promise<boolean> {
    if (await sent.isSaved) return true
    // what was written behind it comes back first, and stands below it
    this.#sent.delete(threadId)
    await sent.next
    // whoever is about to write the next one does that below it
    this.#giveBack([[threadId, this.#answers.has(threadId) ? written : joined(written, NEXT_LINE)]])
    return false
  }

  async edit(commentId: string, written: Written): Promise<boolean> {
    const comments = this.#answer?.threads.flatMap((thread) => thread.comments) ?? []
    const { attachments } = comments.find(({ id }) => id === commentId) ?? {}
    if (isEmpty({ ...written, attachments })) return false
    const { message, messageMeta } = written
    const mentions = mentionsOf(written, this.get().people)
    const saved = await this.apply(this.comments.edit(commentId, message, mentions, messageMeta))
    if (saved) this.noteBegun(changeOf(commentId), null)
    return saved !== null
  }

  async remove(commentId: string): Promise<void> {
    // what one began to answer there goes along
    const begun = this.begun(commentId)
    this.#answers.delete(commentId)
    const isRemoved = await this.apply(this.comments.remove(commentId))
    if (begun && !isRemoved) this.noteBegun(commentId, begun)
  }

  async react(commentId: string, emoji: string, on: boolean): Promise<void> {
    await this.apply(this.comments.react(commentId, emoji, on))
  }

  async resolve(threadId: string, resolved: boolean): Promise<void> {
    if (!(await this.apply(this.comments.setResolved(threadId, resolved))) || !resolved) return
    if (this.get().open === threadId) this.openThread(null)
    const undo = { label: t('Undo'), onAction: () => void this.resolve(threadId, false) }
    this.host.say({ message: t('Comment resolved'), action: undo })
  }

  /** Moves a thread's pin to a point of the canvas. Its time in the motion stays. */
  async move(threadId: string, x: number, y: number): Promise<void> {
    const old = this.#answer?.threads.find(({ id }) => id === threadId)?.anchor
    const { timeMs: _, ...anchor } = this.host.anchorAt(x, y)
    const time = old?.timeMs === undefined ? {} : { timeMs: old.timeMs }
    await this.apply(this.comments.move(threadId, { ...anchor, ...time }))
  }

  /** Null closes it. `reveal` also shows where it stands. */
  openThread(threadId: string | null, reveal = false): void {
    this.#putAside()
    this.set({ open: threadId, draft: (threadId === null && this.#waiting.shift()) || null })
    const thread = this.get().data?.threads.find(({ id }) => id === threadId)
    if (!thread) return
    void this.#readPeople().catch(() => {})
    if (thread.unread) void this.markRead([thread.id], true)
    if (!reveal) return
    if (thread.resolvedAt !== null && !this.get().showResolved) this.set({ showResolved: true })
    this.host.reveal(thread.anchor)
  }

  async copyLink(threadId: string): Promise<void> {
    try {
      await this.host.copy(await this.host.linkTo(threadId))
      this.host.say({ message: t('Copied link to clipboard') })
    } catch {
      this.host.say({ kind: 'error', message: t('Couldn’t copy the link') })
    }
  }

  async markRead(ids: string[], read: boolean): Promise<void> {
    await this.apply(this.comments.setRead(ids, read))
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

  toggle(filter: CommentFilter): void {
    this.set({ [filter]: !this.get()[filter] })
  }

  setNotifications(notifications: CommentNotifications): void {
    this.set({ notifications })
    if (notifications === 'nothing') return
    const message =
      notifications === 'everything'
        ? t('You will be notified about all comments in this file')
        : t('You will be notified about replies and @mentions')
    const manage = { label: t('Manage'), onAction: () => this.host.selectTool() }
    this.host.say({ message, action: manage, duration: LONG_MS })
  }
}
