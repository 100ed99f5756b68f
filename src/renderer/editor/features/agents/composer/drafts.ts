import type { AttachAnswer, ChatAttachment } from '../../../../../shared/agents/files.ts'
import { MAX_ATTACHMENTS } from '../../../../../shared/agents/files.ts'
import { failureText } from '../../../../../shared/store/reasons.ts'
import { keep, keptRecord } from '../../../../kept.ts'
import { agentsOf } from '../../../agents/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { Store } from '../../../controller/store.ts'
import { perFile } from '../../../per-file.ts'

export interface Draft {
  text: string
  files: readonly ChatAttachment[]
  /** Why the last files aren't there. */
  problems: readonly string[]
  /** Files on their way. */
  adding: number
}
export const EMPTY_DRAFT: Draft = { text: '', files: [], problems: [], adding: 0 }

/** What is written in each chat and not sent yet: it outlives a look at the layers. */
export class Drafts {
  readonly #store = new Store<Record<string, Draft>>({})

  /** Whoever sends or begins a chat writes on in the field that shows next. */
  writesOn = false

  get hasFiles(): boolean {
    return Object.values(this.#store.get()).some(({ files, adding }) => files.length + adding > 0)
  }
  /** What is written, by chats. */
  texts = (): [string, string][] =>
    Object.entries(this.#store.get()).flatMap(([chat, { text }]) => (text.trim() ? [[chat, text]] : []))

  subscribe = this.#store.subscribe
  of = (chat: string): Draft => this.#store.get()[chat] ?? EMPTY_DRAFT
  change(chat: string, patch: Partial<Draft>): void {
    this.#store.set({ [chat]: { ...this.of(chat), ...patch } })
  }

  /** A message goes out and the next one begins. What nobody could take comes back, before what was written since. */
  async hand(chat: string, sending: Promise<boolean>): Promise<void> {
    const { text, files, adding } = this.of(chat)
    // files on their way stay with it
    this.#store.set({ [chat]: { ...EMPTY_DRAFT, adding } })
    let problems: string[] = []
    const isSent = await sending.catch((error: Error) => {
      problems = [error.message]
      return false
    })
    if (isSent) return
    const now = this.of(chat)
    this.change(chat, {
      text: [text, now.text].filter(Boolean).join('\n'),
      files: [...files, ...now.files].slice(0, MAX_ATTACHMENTS),
      problems,
    })
  }

  /** Files join in the order in which they are there. */
  async add(chat: string, job: Promise<AttachAnswer>): Promise<void> {
    const count = (by: number) => this.change(chat, { adding: this.of(chat).adding + by })
    count(1)
    try {
      const { attachments, errors } = await job
      const files = [...this.of(chat).files, ...attachments].slice(0, MAX_ATTACHMENTS)
      this.change(chat, { files, problems: errors })
    } catch (error) {
      this.change(chat, { problems: [failureText(error) ?? String(error)] })
    }
    count(-1)
  }
}

/** For the chat that hasn't begun: its id is another one when the file is opened again. */
const NEW = 'new'

/** Words are kept beyond the page, which may crash, be closed or give its memory back. Files wait in the page alone. */
export const draftsOf = perFile((ed: EditorController) => {
  const drafts = new Drafts()
  const agents = agentsOf(ed)
  const { fileKey } = ed.source
  const key = `quorix.agents.drafts.${fileKey}`
  if (!fileKey) return drafts
  for (const [id, text] of Object.entries(keptRecord(key)))
    if (typeof text === 'string') drafts.change(id === NEW ? agents.nextChatId : id, { text })
  drafts.subscribe(() => {
    const texts = drafts.texts().map(([id, text]) => [id === agents.nextChatId ? NEW : id, text])
    keep(key, texts.length > 0 ? JSON.stringify(Object.fromEntries(texts)) : null)
  })
  ed.atWork.add(() => drafts.hasFiles)
  return drafts
})
