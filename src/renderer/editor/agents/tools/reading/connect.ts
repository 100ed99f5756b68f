/*
 * Finds the source code that belongs to design components and returns one snippet per layer. The
 * tool gathers the requested layers plus the instances and components inside them, and passes
 * their ids to the lookup, which other readers can also call directly. The lookup returns null
 * when it can't work for this file, but an empty map when no layer has code, and the tool turns
 * only null into an error.
 */
import {
  createErrorResult,
  createTextResult,
  type ToolResult,
} from '../../../../../shared/agents/tool-call.ts'
import { isComponent, isInstance } from '../../../../../shared/document/layer-kinds.ts'
import { type CodeConnectSnippet, createCodeConnectSnippets } from '../../../inspect/code-connect.ts'
import { namedOrSelectedLayerIds, type ToolEnv } from '../../calls/tool-env.ts'

/** Maximum number of layers for which code is looked up in one tool call. */
const MAX_CONNECTED = 50

/**
 * Imports, instructions and error appear only if they have content, which keeps the answer short.
 */
const describeSnippet = ({
  label,
  language,
  source,
  component,
  instructions,
  imports,
  code,
  error,
}: CodeConnectSnippet) => ({
  label,
  language,
  source,
  component,
  code,
  ...(imports.length > 0 && { imports }),
  ...(instructions && { instructions }),
  ...(error && { error }),
})

/**
 * Returns code snippets for layers whose components are connected to source code, by layer id. Returns null if the file
 * isn't stored in the workspace.
 */
export async function findCodeSnippets(
  { ed: { engine, source } }: Pick<ToolEnv, 'ed'>,
  ids: readonly string[],
  preferredLabel?: string,
): Promise<Map<string, object> | null> {
  const { devMode, fileKey } = source
  if (!devMode || !fileKey) return null
  const found = new Map<string, object>()
  // Ids beyond the limit are skipped, so callers should put the most important ones first.
  const wanted = ids.slice(0, MAX_CONNECTED)
  if (wanted.length === 0) return found
  const { templates } = await import('../../../../machine/templates/index.ts')
  // Keeps the result of each mappings call by key for the length of this lookup, so layers that
  // share a key don't request it again.
  const read = new Map<string, ReturnType<typeof devMode.mappings>>()
  const mappings = (key: string) => {
    const known = read.get(key) ?? devMode.mappings(key)
    read.set(key, known)
    return known
  }
  for (const id of wanted) {
    // A layer whose lookup fails counts as having no snippets, so the remaining layers still get
    // theirs.
    const snippets = await createCodeConnectSnippets(engine, id, { fileKey, mappings, templates }).catch(
      () => [],
    )
    // The preferred label is a wish: if no snippet has it, the first one is used.
    const snippet = snippets.find((each) => each.label === preferredLabel) ?? snippets[0]
    if (snippet) found.set(id, describeSnippet(snippet))
  }
  return found
}

export async function getCodeConnectMap(env: ToolEnv, args: Record<string, unknown>): Promise<ToolResult> {
  const targets = namedOrSelectedLayerIds(env, args)
  const layers = env.ed.engine.readNodes(targets, { fields: [], subtree: true })
  const inside = layers.filter((node) => isInstance(node) || isComponent(node)).map(({ guid }) => guid)
  const label = typeof args.label === 'string' ? args.label : undefined
  // Named layers come before those inside them, so they are first in line under the limit. The set
  // drops ids that occur in both lists.
  const found = await findCodeSnippets(env, [...new Set([...targets, ...inside])], label)
  return found
    ? createTextResult(Object.fromEntries(found))
    : createErrorResult("Code Connect isn't available for this file (it isn't in the workspace).")
}
