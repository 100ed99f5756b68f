import { CHAT_LINE_MAX } from './data.ts'

/** The cursor chat, which is shown next to the user's pointer: the line sent last, and the line being typed. */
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

/** Sends the typed line when the user presses Enter. Returns null if it is empty, which closes the chat. */
export const sendChat = ({ typed }: ChatLines): ChatLines | null =>
  typed ? { sent: typed, typed: '' } : null
