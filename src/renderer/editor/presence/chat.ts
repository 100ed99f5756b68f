import { CHAT_LINE_MAX } from './data.ts'

/** What is typed beside the pointer: the line that was sent before, and the one being typed. */
export interface ChatLines {
  sent: string | null
  typed: string
}

export const NEW_CHAT: ChatLines = { sent: null, typed: '' }

export const chatText = ({ sent, typed }: ChatLines): string => (sent === null ? typed : `${sent}\n${typed}`)

export const typeChat = (chat: ChatLines, typed: string): ChatLines => ({
  ...chat,
  typed: Array.from(typed).slice(0, CHAT_LINE_MAX).join(''),
})

/** Enter. Null closes the chat: there was nothing to send. */
export const sendChat = ({ typed }: ChatLines): ChatLines | null =>
  typed ? { sent: typed, typed: '' } : null
