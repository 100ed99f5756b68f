/** What agents are told of a tool. Every word is read in every conversation, so none is spare. */
export interface AgentTool {
  name: string
  title: string
  description: string
  /** JSON Schema of the arguments. */
  inputSchema: { type: 'object'; properties: Record<string, object>; required?: readonly string[] }
  /** Whether it changes the document. */
  write: boolean
  /** Shown to people's own agents, not in our chats. */
  only?: 'outside'
}

export const text = (description?: string) => ({ type: 'string', ...(description ? { description } : {}) })
export const texts = (description?: string) => ({
  type: 'array',
  items: { type: 'string' },
  ...(description ? { description } : {}),
})
export const choice = (...values: readonly string[]) => ({ type: 'string', enum: values })
