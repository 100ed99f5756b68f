import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ToolFile, ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'

export class KnownTexts extends Set<string> {
  /**
   * Long texts of which the agent last received every character. If it replaces one of them, its new text is used as it
   * is. If the agent has only seen the start of a text, the rest is kept after the new text.
   */
  readonly readInFull = new Set<string>()

  override delete(text: string): boolean {
    this.readInFull.delete(text)
    return super.delete(text)
  }
}

/** What a tool needs to run. Code that creates layers without an agent passes only `ed` and `write`. */
export interface ToolEnv {
  ed: EditorController
  /**
   * Runs `fn` as one change of the document, made by the calling agent. `refs` are the layers that the change is about.
   */
  write<T>(label: string, fn: () => T, refs?: readonly string[]): T
  /** Whether all the agent's changes become one undo step, as they do in a chat's response. */
  isOneStep?: boolean
  /** Returns the page on which the agent works, or null if it hasn't chosen one. */
  page?(): string | null
  /** Sets the page on which the agent works. The user keeps seeing the same page. */
  setPage?(page: string): void
  /**
   * The long texts that the agent has read to the end. Agents first receive only the start of a long text, and must not
   * overwrite the text before they have read all of it. Undefined for callers that may overwrite any text.
   */
  knownTexts?: KnownTexts
  /** Selects layers for the user at the end of the response. */
  requestSelection?(refs: readonly string[]): void
  /**
   * Saves files while the tool is still running. This is for tools that record an export in the document, which they
   * may do only after the files are saved. Returns a text that tells the agent where the files are. Throws if they
   * can't be saved.
   */
  saveFiles?(files: readonly ToolFile[]): Promise<string>
}

/** The functions that run agents' tools, by the tools' names. */
export type AgentToolFunctions = Readonly<
  Record<string, (env: ToolEnv, args: Record<string, unknown>, box?: Box) => ToolResult | Promise<ToolResult>>
>

/** Rejects a tool call, with a message for the agent. */
class ToolError extends Error {
  override readonly name = 'ToolError'
}

export const rejectCall = (message: string): never => {
  throw new ToolError(message)
}

/** Returns a layer's id in the form "123:456". Links contain it as "123-456". */
export const normalizeLayerId = (value: unknown): string =>
  String(value ?? '')
    .trim()
    .replace(/^(\d+)-(\d+)$/, '$1:$2')

const rejectUnknownIds = (ids: readonly string[], suggestedTool: string) =>
  rejectCall(`No layer ${ids.join(', ')} in this file. Use ${suggestedTool} to find ids.`)

/** Returns the records of the layers in the given order. Throws if a layer doesn't exist. */
export function requireLayers(
  { ed }: Pick<ToolEnv, 'ed'>,
  ids: readonly string[],
  fields?: string[],
  suggestedTool = 'get_metadata',
): NodeRecord[] {
  const read = new Map(ed.engine.readNodes(ids, fields && { fields }).map((node) => [node.guid, node]))
  const missing = ids.filter((id) => !read.has(id))
  if (missing.length > 0) rejectUnknownIds(missing, suggestedTool)
  return ids.map((id) => read.get(id)!)
}

export const requireLayer = (env: Pick<ToolEnv, 'ed'>, id: unknown, fields?: string[]): NodeRecord =>
  requireLayers(
    env,
    [normalizeLayerId(id) || rejectCall('No layer was named. Use get_metadata to find ids.')],
    fields,
  )[0]!

const normalizeIds = (values: readonly unknown[]) => values.map(normalizeLayerId).filter((id) => id !== '')

/**
 * Returns the ids of the layers that a tool should change. The agent must name them: a tool never changes layers just
 * because the user has selected them.
 */
export function requireNamedLayerIds(
  env: Pick<ToolEnv, 'ed'>,
  args: Record<string, unknown>,
  toolName: string,
  suggestedTool?: string,
): string[] {
  const { nodeIds, nodeId } = args
  const listed = Array.isArray(nodeIds) ? normalizeIds(nodeIds) : []
  const ids = listed.length > 0 ? listed : normalizeIds([nodeId])
  if (ids.length === 0)
    rejectCall(
      `${toolName}: no nodes given — ${Array.isArray(nodeIds) ? 'nodeIds is empty' : 'pass nodeIds (or nodeId)'}. Writes never use the selection: name the layers by id (get_selection / get_metadata list them).`,
    )
  requireLayers(env, [...new Set(ids)], [], suggestedTool)
  return ids
}

/**
 * Returns the ids of the layers that a tool should read. These are the layers that the agent has named, or else the
 * selected ones. If nothing is selected, throws an error. With `orPage`, returns an empty list instead, for tools that
 * can read the whole page.
 */
export function namedOrSelectedLayerIds(
  env: ToolEnv,
  args: Record<string, unknown>,
  { orPage = false } = {},
): string[] {
  const ids = normalizeIds(Array.isArray(args.nodeIds) ? args.nodeIds : [args.nodeId])
  if (ids.length > 0) {
    requireLayers(env, [...new Set(ids)], [])
    return ids
  }
  const { selection } = env.ed
  if (selection.length === 0 && !orPage)
    rejectCall("Nothing is selected: pass a nodeId (get_metadata lists the page's layers).")
  return selection
}

/** Returns a required text argument. Throws if it is missing or longer than `maxLength` characters. */
export function requireText(value: unknown, name: string, maxLength = 20_000): string {
  if (typeof value !== 'string' || !value.trim()) return rejectCall(`${name}: a text is needed.`)
  return value.length <= maxLength ? value : rejectCall(`${name}: at most ${maxLength} characters.`)
}

/** Returns the file's key in the workspace. Throws for a document that isn't stored there. */
export const requireFileKey = ({ ed }: Pick<ToolEnv, 'ed'>): string =>
  ed.source.fileKey ?? rejectCall("This file isn't among the user's files (a playground or a preview).")

/** Returns the page on which the agent works. By default, this is the page that the user sees. */
export const agentPageOf = ({ ed, page }: ToolEnv): string => page?.() ?? ed.store.page

/** Returns a number limited to the given range, or `fallback` if the value isn't a number. */
export const numberInRange = (value: unknown, low: number, high: number, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(high, Math.max(low, value)) : fallback
