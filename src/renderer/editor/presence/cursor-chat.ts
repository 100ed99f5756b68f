import { CHAT_LINE_MAX } from './presence-data.ts'

/** The cursor chat, which is shown next to the user's pointer: the line sent last, and the line being typed. */
export interface CursorChatLines {
  sent: string | null
  typed: string
}

export const NEW_CHAT: CursorChatLines = { sent: null, typed: '' }

export const chatText = ({ sent, typed }: CursorChatLines): string =>
  sent === null ? typed : `${sent}\n${typed}`

export const setTypedLine = (chat: CursorChatLines, typed: string): CursorChatLines => ({
  ...chat,
  typed: Array.from(typed).slice(0, CHAT_LINE_MAX).join(''),
})

/** Sends the typed line when the user presses Enter. Returns null if it is empty, which closes the chat. */
export const sendTypedLine = ({ typed }: CursorChatLines): CursorChatLines | null =>
  typed ? { sent: typed, typed: '' } : null
