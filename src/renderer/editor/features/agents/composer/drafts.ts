import type { AttachResult, ChatAttachment } from '../../../../../shared/agents/attachments.ts'
import { MAX_ATTACHMENTS } from '../../../../../shared/agents/attachments.ts'
import { errorMessageForUsers } from '../../../../../shared/store/error-messages.ts'
import { readDeviceObject, writeDeviceValue } from '../../../../device-storage.ts'
import { agentsOf } from '../../../agents/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { Store } from '../../../controller/store.ts'
import { perFileService } from '../../../file-services.ts'

export interface Draft {
  text: string
  files: readonly ChatAttachment[]
  /** Errors of the last attempt to attach files or to send the message. */
  problems: readonly string[]
  /** How many times the user has added files that are still being read. Each time can include several files. */
  adding: number
}
export const EMPTY_DRAFT: Draft = { text: '', files: [], problems: [], adding: 0 }

/** The unsent message of each chat. It is kept when the user switches to another tab of the panel. */
export class Drafts {
  readonly #store = new Store<Record<string, Draft>>({})

  /**
   * Whether the next text field that is shown should get the focus, because the user has just sent a message or started
   * a chat.
   */
  focusNextField = false

  get hasFiles(): boolean {
    return Object.values(this.#store.get()).some(({ files, adding }) => files.length + adding > 0)
  }
  /** Returns the text of all drafts, each with the id of its chat. */
  texts = (): [string, string][] =>
    Object.entries(this.#store.get()).flatMap(([chat, { text }]) => (text.trim() ? [[chat, text]] : []))

  subscribe = this.#store.subscribe
  getDraft = (chat: string): Draft => this.#store.get()[chat] ?? EMPTY_DRAFT
  updateDraft(chat: string, patch: Partial<Draft>): void {
    this.#store.set({ [chat]: { ...this.getDraft(chat), ...patch } })
  }

  /**
   * Empties the text field while a message is being sent. If sending fails, puts the message back, above what the user
   * has written since.
   */
  async clearWhileSending(chatId: string, sending: Promise<boolean>): Promise<void> {
    const { text, files, adding } = this.getDraft(chatId)
    // files that are still being read belong to the next message
    this.#store.set({ [chatId]: { ...EMPTY_DRAFT, adding } })
    let problems: string[] = []
    const isSent = await sending.catch((error: Error) => {
      problems = [error.message]
      return false
    })
    if (isSent) return
    const now = this.getDraft(chatId)
    this.updateDraft(chatId, {
      text: [text, now.text].filter(Boolean).join('\n'),
      files: [...files, ...now.files].slice(0, MAX_ATTACHMENTS),
      problems,
    })
  }

  /** Attaches files to a draft as soon as they have been read. */
  async attachFiles(chatId: string, loadedFiles: Promise<AttachResult>): Promise<void> {
    const count = (by: number) => this.updateDraft(chatId, { adding: this.getDraft(chatId).adding + by })
    count(1)
    try {
      const { attachments, errors } = await loadedFiles
      const files = [...this.getDraft(chatId).files, ...attachments].slice(0, MAX_ATTACHMENTS)
      this.updateDraft(chatId, { files, problems: errors })
    } catch (error) {
      this.updateDraft(chatId, { problems: [errorMessageForUsers(error) ?? String(error)] })
    }
    count(-1)
  }
}

/**
 * The key for the draft of a new chat. The id of a new chat can't be used, because it changes whenever the file is
 * opened.
 */
const NEW_CHAT_KEY = 'new'

/**
 * The drafts of an open file. Their text is saved in the browser, so that it survives a crash or reload of the page.
 * Attached files are kept only in the page's memory, so the page isn't unloaded while there are any.
 */
export const draftsOf = perFileService((ed: EditorController) => {
  const drafts = new Drafts()
  const agents = agentsOf(ed)
  const { fileKey } = ed.source
  const key = `quorix.agents.drafts.${fileKey}`
  if (!fileKey) return drafts
  for (const [id, text] of Object.entries(readDeviceObject(key)))
    if (typeof text === 'string') drafts.updateDraft(id === NEW_CHAT_KEY ? agents.nextChatId : id, { text })
  drafts.subscribe(() => {
    const texts = drafts.texts().map(([id, text]) => [id === agents.nextChatId ? NEW_CHAT_KEY : id, text])
    writeDeviceValue(key, texts.length > 0 ? JSON.stringify(Object.fromEntries(texts)) : null)
  })
  ed.backgroundWork.add(() => drafts.hasFiles)
  return drafts
})
