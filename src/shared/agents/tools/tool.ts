import type { ToolQuestion } from '../questions.ts'
import type { ToolGroupId } from '../tool-groups.ts'
import type { GivenTool } from '../turns.ts'

/** A place in a call's arguments that may name a file of this computer by its `path`. */
export interface FileArgument {
  type: 'image' | 'audio'
  /** The argument that holds the file, at any depth. Default: the call's arguments themselves. */
  in?: string
  /** Only a manager may name one: people's own agents may read the whole home folder. */
  only?: 'manager'
}

/**
 * What agents are told of a tool, and what is special about it: whoever wants to know something of a tool asks here.
 * Every word that they read is read in every conversation, so none is spare.
 */
export interface AgentTool extends GivenTool {
  title: string
  /** JSON Schema of the arguments. */
  inputSchema: { type: 'object'; properties: Record<string, object>; required?: readonly string[] }
  /** Whether it changes the document. */
  write: boolean
  /** It can delete, trash or restore what people made: other programs ask their owner before they run it. */
  destroys?: true
  /** It finds, makes or opens files, and so needs none that is open. */
  withoutFile?: true
  /** Pages can't read the disk: main puts the file's bytes in its place. */
  file?: FileArgument
  /** By which a team member's tools are limited. One of no group, as most that read, is everybody's. */
  group?: ToolGroupId
  /** What the owner is asked in a chat before a call runs; null for a call that needs no question. */
  asks?(args: Record<string, unknown>): ToolQuestion | null
  /** What has to be asked is refused to people's own agents, who have no chat in which their owner could be. */
  asksAlways?: true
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
