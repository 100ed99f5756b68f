import type { ToolQuestion } from '../questions.ts'
import type { ToolGroupId } from '../tool-groups.ts'
import type { ToolDescription } from '../turns.ts'

/** Says where a tool's arguments may contain the `path` of a file on this device. */
export interface FileArgument {
  type: 'image' | 'audio'
  /** Name of the argument that contains the file, at any depth. Default: the arguments themselves. */
  in?: string
  /**
   * If set, only the manager agent may give a path. External agents may read files in the whole home folder, so they
   * could pass on any of these files.
   */
  only?: 'manager'
}

/**
 * A tool for agents, with its description and the properties that determine how it is offered and run. Agents read the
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
   * Group to which the tool belongs. A team member can be limited to some groups. Tools without a group, such as most
   * that only read, are available to every member.
   */
  group?: ToolGroupId
  /** Returns the question that the user has to answer in a chat before the call runs, or null if none is needed. */
  asks?(args: Record<string, unknown>): ToolQuestion | null
  /**
   * Whether external agents can't make calls that need confirmation. Without a chat, the application can't ask the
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
