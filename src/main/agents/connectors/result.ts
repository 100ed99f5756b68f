/*
 * Turns a server's answer of unknown shape into a list of text and image items that is never
 * empty. Each content block gives one item or none, and structured content is used only if no
 * block gave any.
 */
import type { ToolItem, ToolResult } from '../../../shared/agents/tool-call.ts'
import { isObject } from '../../../shared/json.ts'

const MOST_ITEMS = 20
const MOST_TEXT = 100_000

/** What a server answered, as agents are given it. */
export function shapedResult(given: unknown): ToolResult {
  const { content, structuredContent, isError } = isObject(given) ? given : {}
  // The limit applies after the conversion, so blocks that give no item don't use up any of the 20
  // places.
  const items = (Array.isArray(content) ? content : []).flatMap(itemOf).slice(0, MOST_ITEMS)
  if (items.length === 0)
    items.push(textItem(structuredContent === undefined ? '(no result)' : JSON.stringify(structuredContent)))
  return { content: items, ...(isError === true && { isError }) }
}

const textItem = (text: string): ToolItem => ({ type: 'text', text: text.slice(0, MOST_TEXT) })

function itemOf(block: unknown): ToolItem[] {
  if (!isObject(block)) return []
  const { type, text, data, mimeType, resource } = block
  if (type === 'text' && typeof text === 'string') return [textItem(text)]
  if (type === 'image' && typeof data === 'string' && typeof mimeType === 'string')
    return [{ type, data, mimeType }]
  if (type !== 'resource') return []
  const { text: words, uri } = isObject(resource) ? resource : {}
  // A resource without text is represented by its URI.
  return [textItem([words, uri].find((value) => typeof value === 'string') ?? '')]
}
