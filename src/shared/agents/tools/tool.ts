import type { ToolQuestion } from '../questions.ts'
import type { ToolGroupId } from '../tool-groups.ts'
import type { ToolDescription } from '../turns.ts'

/** Says where a tool's arguments may contain the `path` of a file on this device. */
export interface FileArgument {
  type: 'image' | 'audio'
  /** Name of the argument that contains the file, at any depth. Default: the arguments themselves. */
  in?: string
  /** Only a manager may give a path. External agents may read the whole home folder, so they could pass on any file. */
  only?: 'manager'
}

/**
 * A tool for agents: its description and everything else that other code needs to know about it. Agents read the
 * descriptions in every conversation, so they are as short as possible.
 */
export interface AgentTool extends ToolDescription {
  title: string
  /** JSON schema of the arguments. */
  inputSchema: { type: 'object'; properties: Record<string, object>; required?: readonly string[] }
  /** Whether the tool changes the document. */
  write: boolean
  /**
   * Whether the tool can delete, trash or restore the user's work. External agent programs then ask the user before
   * they run it.
   */
  destroys?: true
  /** Whether the tool also works without an open file, because it finds, creates or opens files. */
  withoutFile?: true
  /**
   * Argument that may name a file on disk. The main process replaces the path with the file's content, because pages
   * can't read files.
   */
  file?: FileArgument
  /**
   * Group by which a team member's tools are limited. Tools without a group, such as most that only read, are available
   * to every member.
   */
  group?: ToolGroupId
  /** Returns the question that the user has to answer in a chat before the call runs, or null if none is needed. */
  asks?(args: Record<string, unknown>): ToolQuestion | null
  /**
   * Whether a call that needs confirmation is refused to external agents. Without a chat, the application can't ask the
   * user.
   */
  asksAlways?: true
  /** Whether the tool is offered only to external agents, not in the application's chats. */
  only?: 'outside'
}

export const textSchema = (description?: string) => ({
  type: 'string',
  ...(description ? { description } : {}),
})
export const stringListSchema = (description?: string) => ({
  type: 'array',
  items: { type: 'string' },
  ...(description ? { description } : {}),
})
export const choiceSchema = (...values: readonly string[]) => ({ type: 'string', enum: values })
