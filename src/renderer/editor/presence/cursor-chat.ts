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

/**
 * Returns the chat after the user has pressed Enter: the typed line becomes the sent one. Returns null if nothing was
 * typed, which closes the chat.
 */
export const sendTypedLine = ({ typed }: CursorChatLines): CursorChatLines | null =>
  typed ? { sent: typed, typed: '' } : null
