import { REACH_LIMITS } from '../../../shared/agents/reach/limits.ts'
import type { ToolItem, ToolResult } from '../../../shared/agents/tool-call.ts'

const MOST_ITEMS = 20
/**
 * Number of characters that a text may have beyond the limit. Leaves space for its marking as untrusted and for the
 * tool's own remarks.
 */
const MAX_EXTRA_CHARACTERS = 2000

/** Limits a tool's result to a size that an agent's model can take. */
export function limitResult({ content = [], isError, touched }: ToolResult): ToolResult {
  const items = content.slice(0, MOST_ITEMS).map(limitItem)
  return {
    content: items.length > 0 ? items : [{ type: 'text', text: '(no result)' }],
    ...(isError && { isError }),
    ...(touched && { touched }),
  }
}

function limitItem(item: ToolItem): ToolItem {
  if (item.type === 'text') {
    const { text } = REACH_LIMITS
    return item.text.length > text + MAX_EXTRA_CHARACTERS
      ? { type: 'text', text: `${item.text.slice(0, text)}\n[… cut]` }
      : item
  }
  return item.data.length > REACH_LIMITS.imageBase64
    ? { type: 'text', text: '(a picture was left out: it is larger than 4 MB)' }
    : item
}
