import type { AgentChat } from '../../../../../shared/agents/chats.ts'
import { messageText } from '../../../agents/chats/responses.ts'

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
function toSearchText(text: string): string {
  const lower = text.toLowerCase()
  const kept = lower.length === text.length ? lower : Array.from(text, toLowerCaseSameLength).join('')
  return kept.replaceAll('ı', 'i')
}
const toLowerCaseSameLength = (sign: string) => {
  const lower = sign.toLowerCase()
  return lower.length === sign.length ? lower : lower.slice(0, sign.length)
}

export const searchWords = (query: string): string[] =>
  toSearchText(query).trim().split(/\s+/).filter(Boolean)

/** The searchable text of each chat. It can be cached by the chat object, because a changed chat is a new object. */
const searchTexts = new WeakMap<AgentChat, string>()
function searchTextOf(chat: AgentChat): string {
  const known = searchTexts.get(chat)
  if (known !== undefined) return known
  const text = toSearchText(`${chat.title}\n${chat.messages.map(messageText).join('\n')}`)
  searchTexts.set(chat, text)
  return text
}

export function filterAndSortChats(
  chats: readonly AgentChat[],
  { query, agent, sort }: ChatFilter,
): AgentChat[] {
  const words = searchWords(query)
  const order = sort === 'oldest' ? 1 : -1
  return chats
    .filter((chat) => agent === null || chat.providerId === agent)
    .filter((chat) => words.length === 0 || words.every((word) => searchTextOf(chat).includes(word)))
    .sort((a, b) => (a.updatedAt - b.updatedAt) * order)
}

/**
 * Splits a text at the matches of a query. The result starts with text that doesn't match and then alternates between
 * matches and other text.
 */
export function splitAtMatches(text: string, query: string): string[] {
  const words = searchWords(query).sort((a, b) => b.length - a.length)
  if (words.length === 0) return [text]
  const plain = toSearchText(text)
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

const CHARACTERS_BEFORE_MATCH = 30
const SNIPPET_LENGTH = 120
const isLowSurrogateAt = (text: string, at: number) => /[\uDC00-\uDFFF]/.test(text.charAt(at))

/** Returns the part of the newest matching message around the first match, or null if no message matches. */
export function matchSnippet({ messages }: AgentChat, query: string): string | null {
  const words = searchWords(query)
  for (const message of messages.toReversed()) {
    const text = messageText(message)
    const plain = toSearchText(text)
    const places = words.map((word) => plain.indexOf(word)).filter((at) => at >= 0)
    if (places.length === 0) continue
    const start = Math.max(0, Math.min(...places) - CHARACTERS_BEFORE_MATCH)
    const from = isLowSurrogateAt(text, start) ? start + 1 : start
    const end = from + SNIPPET_LENGTH
    const snippet = text.slice(from, isLowSurrogateAt(text, end) ? end + 1 : end)
    return `${from > 0 ? '…' : ''}${snippet}`.replace(/\s+/g, ' ')
  }
  return null
}
