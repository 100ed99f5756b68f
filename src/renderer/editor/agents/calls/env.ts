import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ToolFile, ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'

export class KnownTexts extends Set<string> {
  /** Those that the caller was last told to their end: what it writes in their place is all that it wants there. */
  readonly toldWhole = new Set<string>()

  override delete(text: string): boolean {
    this.toldWhole.delete(text)
    return super.delete(text)
  }
}

/** What a tool works with. Whoever builds layers in a step of their own gives just the first two. */
export interface ToolEnv {
  ed: EditorController
  /** Runs `fn` as one write of whoever calls. `refs`: the layers that it is about. */
  write<T>(label: string, fn: () => T, refs?: readonly string[]): T
  /** Its writes are one step, which a later write joins: that of an answer in a chat. */
  isOneStep?: boolean
  /** The caller's own page; null until it chose one. */
  page?(): string | null
  /** The person's view stays. */
  setPage?(page: string): void
  /**
   * The long texts that the caller knows to their end: of others agents are told the beginning alone, and may not write
   * over what they never read. Left out for whoever writes what it knows.
   */
  knownTexts?: KnownTexts
  /** Selects layers for the person when the answer is over. */
  requestSelection?(refs: readonly string[]): void
  /**
   * Saves files before the answer, for what may be said in the file only once they are safe. Answers where they lie, in
   * words for the agent; throws when they couldn't be saved.
   */
  saveFiles?(files: readonly ToolFile[]): Promise<string>
}

/** What tools do, by their names. */
export type AgentRuns = Readonly<
  Record<string, (env: ToolEnv, args: Record<string, unknown>, box?: Box) => ToolResult | Promise<ToolResult>>
>

/** Refuses a call, in a sentence for the agent. */
class ToolError extends Error {
  override readonly name = 'ToolError'
}

export const refuse = (message: string): never => {
  throw new ToolError(message)
}

/** "123:456", from links too, where it is written "123-456". */
export const normId = (value: unknown): string =>
  String(value ?? '')
    .trim()
    .replace(/^(\d+)-(\d+)$/, '$1:$2')

const unknown = (ids: readonly string[], finder: string) =>
  refuse(`No layer ${ids.join(', ')} in this file. Use ${finder} to find ids.`)

/** The layers' records, in the order asked for; refuses ids that name none. */
export function mustAll(
  { ed }: Pick<ToolEnv, 'ed'>,
  ids: readonly string[],
  fields?: string[],
  finder = 'get_metadata',
): NodeRecord[] {
  const read = new Map(ed.engine.readNodes(ids, fields && { fields }).map((node) => [node.guid, node]))
  const missing = ids.filter((id) => !read.has(id))
  if (missing.length > 0) unknown(missing, finder)
  return ids.map((id) => read.get(id)!)
}

export const must = (env: Pick<ToolEnv, 'ed'>, id: unknown, fields?: string[]): NodeRecord =>
  mustAll(env, [normId(id) || refuse('No layer was named. Use get_metadata to find ids.')], fields)[0]!

const named = (values: readonly unknown[]) => values.map(normId).filter((id) => id !== '')

/** The layers that a tool is to write. The person's selection is never meant. */
export function writeTargets(
  env: Pick<ToolEnv, 'ed'>,
  args: Record<string, unknown>,
  tool: string,
  finder?: string,
): string[] {
  const { nodeIds, nodeId } = args
  const listed = Array.isArray(nodeIds) ? named(nodeIds) : []
  const ids = listed.length > 0 ? listed : named([nodeId])
  if (ids.length === 0)
    refuse(
      `${tool}: no nodes given — ${Array.isArray(nodeIds) ? 'nodeIds is empty' : 'pass nodeIds (or nodeId)'}. Writes never use the selection: name the layers by id (get_selection / get_metadata list them).`,
    )
  mustAll(env, [...new Set(ids)], [], finder)
  return ids
}

/** The layers that a tool is to read: those named, else the selected ones, else none where the page may be meant. */
export function readTargets(env: ToolEnv, args: Record<string, unknown>, { orPage = false } = {}): string[] {
  const ids = named(Array.isArray(args.nodeIds) ? args.nodeIds : [args.nodeId])
  if (ids.length > 0) {
    mustAll(env, [...new Set(ids)], [])
    return ids
  }
  const { selection } = env.ed
  if (selection.length === 0 && !orPage)
    refuse("Nothing is selected: pass a nodeId (get_metadata lists the page's layers).")
  return selection
}

/** A text that a call must give, of at most so many characters. */
export function textArg(value: unknown, name: string, most = 20_000): string {
  if (typeof value !== 'string' || !value.trim()) return refuse(`${name}: a text is needed.`)
  return value.length <= most ? value : refuse(`${name}: at most ${most} characters.`)
}

/** The file's key in the workspace. */
export const mustFileKey = ({ ed }: Pick<ToolEnv, 'ed'>): string =>
  ed.source.fileKey ?? refuse("This file isn't among the user's files (a playground or a preview).")

/** Where the caller works. */
export const pageOf = ({ ed, page }: ToolEnv): string => page?.() ?? ed.store.page

/** A number within bounds; what is none counts as left out. */
export const limited = (value: unknown, low: number, high: number, otherwise: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(high, Math.max(low, value)) : otherwise
