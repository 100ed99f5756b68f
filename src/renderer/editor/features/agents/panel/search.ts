import type { AgentChat } from '../../../../../shared/agents/chats.ts'
import { messageText } from '../../../agents/chats/answers.ts'

/** Searches the messages of all chats. */

export interface ChatFilter {
  query: string
  /** The id of the agent whose chats are shown; null for all agents. */
  agent: string | null
  sort: 'newest' | 'oldest'
}
export const NO_FILTER: ChatFilter = { query: '', agent: null, sort: 'newest' }

/**
 * Returns a text for comparisons. It is in lower case, and the letters "İ", "I" and "ı" all become "i". Its length
 * doesn't change, so the position of a match is the same in the original text.
 */
function folded(text: string): string {
  const lower = text.toLowerCase()
  const kept = lower.length === text.length ? lower : Array.from(text, foldedSign).join('')
  return kept.replaceAll('ı', 'i')
}
const foldedSign = (sign: string) => {
  const lower = sign.toLowerCase()
  return lower.length === sign.length ? lower : lower.slice(0, sign.length)
}

export const wordsOf = (query: string): string[] => folded(query).trim().split(/\s+/).filter(Boolean)

/** The searchable text of each chat. It can be cached by the chat object, because a changed chat is a new object. */
const texts = new WeakMap<AgentChat, string>()
function textOf(chat: AgentChat): string {
  const known = texts.get(chat)
  if (known !== undefined) return known
  const text = folded(`${chat.title}\n${chat.messages.map(messageText).join('\n')}`)
  texts.set(chat, text)
  return text
}

export function filterChats(chats: readonly AgentChat[], { query, agent, sort }: ChatFilter): AgentChat[] {
  const words = wordsOf(query)
  const order = sort === 'oldest' ? 1 : -1
  return chats
    .filter((chat) => agent === null || chat.providerId === agent)
    .filter((chat) => words.length === 0 || words.every((word) => textOf(chat).includes(word)))
    .sort((a, b) => (a.updatedAt - b.updatedAt) * order)
}

/**
 * Splits a text at the matches of a query. The result starts with text that doesn't match and then alternates between
 * matches and other text.
 */
export function splitMatches(text: string, query: string): string[] {
  const words = wordsOf(query).sort((a, b) => b.length - a.length)
  if (words.length === 0) return [text]
  const plain = folded(text)
  const pieces: string[] = []
  let from = 0
  for (let at = 0; at < plain.length; ) {
    const word = words.find((each) => plain.startsWith(each, at))
    if (word) {
      pieces.push(text.slice(from, at), text.slice(at, at + word.length))
      at += word.length
      from = at
    } else at++
  }
  return [...pieces, text.slice(from)]
}

const BEFORE = 30
const SNIPPET = 120
const isSecondHalf = (text: string, at: number) => /[\uDC00-\uDFFF]/.test(text.charAt(at))

/** Returns the part of the newest matching message around the first match, or null if no message matches. */
export function matchSnippet({ messages }: AgentChat, query: string): string | null {
  const words = wordsOf(query)
  for (const message of messages.toReversed()) {
    const text = messageText(message)
    const plain = folded(text)
    const places = words.map((word) => plain.indexOf(word)).filter((at) => at >= 0)
    if (places.length === 0) continue
    const start = Math.max(0, Math.min(...places) - BEFORE)
    const from = isSecondHalf(text, start) ? start + 1 : start
    const end = from + SNIPPET
    const snippet = text.slice(from, isSecondHalf(text, end) ? end + 1 : end)
    return `${from > 0 ? '…' : ''}${snippet}`.replace(/\s+/g, ' ')
  }
  return null
}
