/*
 * Turns a connector's response or failure into a result for agents, keeping the server's words
 * apart from the application's own. Blocks are first converted one by one to text or image items;
 * then the texts are combined into a single marked item and the images follow unchanged. For
 * example, an image and two texts become one text item and one image. Only fixed phrases and the
 * connector's name in the failure line stay unmarked.
 */
import { wrapUntrustedText } from '../../../shared/agents/reach/untrusted.ts'
import { type ToolItem, type ToolResult, textOfResult } from '../../../shared/agents/tool-call.ts'
import { isObject } from '../../../shared/json.ts'

const MOST_ITEMS = 20
const MOST_TEXT = 100_000

/** Converts a connector's response to a result for agents: first its text, marked as untrusted, then its images. */
export function toToolResult(connectorName: string, response: unknown): ToolResult {
  const { content, structuredContent, isError } = isObject(response) ? response : {}
  const items = (Array.isArray(content) ? content : []).flatMap(toToolItems).slice(0, MOST_ITEMS)
  // Structured content is only a fallback for a response whose blocks gave no item. It is added
  // before the texts are gathered, so it gets marked as well.
  if (items.length === 0 && structuredContent !== undefined)
    items.push(textItem(JSON.stringify(structuredContent)))
  const words = items.filter(({ type }) => type === 'text')
  const shaped = [
    ...(words.length > 0 ? [untrustedTextItem(connectorName, textOfResult({ content: words }))] : []),
    ...items.filter(({ type }) => type === 'image'),
  ]
  return {
    content: shaped.length > 0 ? shaped : [textItem('(no result)')],
    ...(isError === true && { isError }),
  }
}

/**
 * Creates an error result for agents. The reason is marked as untrusted too, because it often comes from the server.
 */
export const toErrorResult = (connector: string, reason: string): ToolResult => ({
  content: [textItem(`${connector} failed:`), untrustedTextItem(connector, reason)],
  isError: true,
})

/**
 * The label names the connector as the source, and the length limit is handed to the wrapping
 * function.
 */
const untrustedTextItem = (connector: string, words: string): ToolItem => ({
  type: 'text',
  text: wrapUntrustedText(`connector:${connector}`, words, MOST_TEXT),
})

const textItem = (text: string): ToolItem => ({ type: 'text', text: text.slice(0, MOST_TEXT) })

function toToolItems(block: unknown): ToolItem[] {
  if (!isObject(block)) return []
  const { type, text, data, mimeType, resource } = block
  if (type === 'text' && typeof text === 'string') return [textItem(text)]
  if (type === 'image' && typeof data === 'string' && typeof mimeType === 'string')
    return [{ type, data, mimeType }]
  if (type !== 'resource') return []
  const { text: words, uri } = isObject(resource) ? resource : {}
  // A resource with neither text nor URI still gives an empty text item.
  return [textItem([words, uri].find((value) => typeof value === 'string') ?? '')]
}
