/*
 * Runs agents' tool calls by name and turns what goes wrong into error results that the agent can
 * read. A call enters through `runToolWhenIdle`, which waits for a pause in the user's editing and
 * hands it to `runTool`. That function looks the name up, first in the table of built-in tools and
 * then among the feature tools, checks the arguments and runs the tool. `EngineBusy` is the one
 * error it passes on, as the signal to wait and try again. Afterwards, `layerIdsOfCall` works out
 * from the arguments and the result which layers to outline.
 */
import { createErrorResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { TOOL_BY_NAME } from '../../../../shared/agents/tools/index.ts'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import { findFeatureTool } from '../../registry.ts'
import { bindVariableTool, setVariableModeTool } from '../tools/assets/binding.ts'
import { createCollectionTool, editCollectionTool } from '../tools/assets/collections.ts'
import { applyStyleTool, createStyleTool, type StyleTool } from '../tools/assets/styles.ts'
import { createVariableTool, editVariableTool, setVariableValueTool } from '../tools/assets/variables.ts'
import { listCommands, pathfinderTool, runCommandTool } from '../tools/commands.ts'
import { createAndRevealFirstLayers, createNodes } from '../tools/create-nodes.ts'
import { describeSchemaTool } from '../tools/describe.ts'
import {
  deleteNodes,
  duplicateNodes,
  reparentNodes,
  setAutoLayout,
  updateNodes,
} from '../tools/edit-nodes.ts'
import { loadFontsForSpecs, readFontOf } from '../tools/fonts.ts'
import { importSpecImages } from '../tools/import-images.ts'
import { setAgentPageTool, setSelectionTool } from '../tools/pages.ts'
import { placeImageTool } from '../tools/place-image.ts'
import { getCodeConnectMap } from '../tools/reading/connect.ts'
import { getLayerDetails } from '../tools/reading/design.ts'
import { getLayerOutline } from '../tools/reading/metadata.ts'
import { getScreenshot } from '../tools/reading/screenshot.ts'
import { getSelection } from '../tools/reading/selection.ts'
import { getVariableDefs } from '../tools/reading/variables.ts'
import { createResponsiveVariantTool } from '../tools/responsive/index.ts'
import { setPropertiesTool } from '../tools/set-properties.ts'
import { EngineBusy } from '../turns/turns.ts'
import { findArgumentLimitError } from './argument-limits.ts'
import { type AgentToolFunctions, normalizeLayerId, type ToolEnv } from './tool-env.ts'

type Args = Record<string, unknown>
type Tool = AgentToolFunctions[string]

/**
 * The tools that create styles share one function, which learns from the tool's name which of them
 * was called.
 */
const createStyleToolEntry = (name: StyleTool): [string, Tool] => [
  name,
  (env, args) => createStyleTool(env, name, args),
]

/** The functions that run the built-in tools, by the tools' names. */
const TOOL_FUNCTIONS: ReadonlyMap<string, Tool> = new Map<string, Tool>([
  ['get_selection', getSelection],
  ['get_metadata', getLayerOutline],
  ['get_design_context', getLayerDetails],
  ['get_code_connect_map', getCodeConnectMap],
  ['get_screenshot', getScreenshot],
  ['get_variable_defs', getVariableDefs],
  [
    'create_nodes',
    async (env, args) => {
      // Images come first, because the later steps work with the list returned here instead of
      // `args.nodes`.
      const nodes = await importSpecImages(env, args.nodes, true, 'nodes')
      const missingFonts = await loadFontsForSpecs(nodes)
      // `nodes` and `missingFonts` must follow `...args`, so that they replace arguments of the
      // same name from the agent. Missing fonts don't end the call here but are passed on with the
      // specs.
      return createAndRevealFirstLayers(env, nodes, () => createNodes(env, { ...args, nodes, missingFonts }))
    },
  ],
  ['place_image', placeImageTool],
  [
    'update_nodes',
    async (env, args) => {
      const updates = await importSpecImages(env, args.updates, false, 'updates')
      // An update concerns a layer that already exists, so its font can be looked up by id.
      // `nodeId` wins if an update has both ids.
      const missingFonts = await loadFontsForSpecs(updates, (update) =>
        readFontOf(env, update.nodeId ?? update.id),
      )
      return updateNodes(env, { ...args, updates, missingFonts })
    },
  ],
  ['set_properties', setPropertiesTool],
  ['delete_nodes', deleteNodes],
  ['duplicate_nodes', duplicateNodes],
  ['reparent_nodes', reparentNodes],
  ['set_auto_layout', setAutoLayout],
  ['list_commands', listCommands],
  ['run_command', runCommandTool],
  ['pathfinder', pathfinderTool],
  ['create_responsive_variant', createResponsiveVariantTool],
  ['bind_variable', bindVariableTool],
  ['apply_variable', bindVariableTool],
  ['create_variable_collection', createCollectionTool],
  ['edit_variable_collection', editCollectionTool],
  ['create_variable', createVariableTool],
  ['set_variable_value', setVariableValueTool],
  ['edit_variable', editVariableTool],
  ['set_variable_mode', setVariableModeTool],
  createStyleToolEntry('create_paint_style'),
  createStyleToolEntry('create_text_style'),
  createStyleToolEntry('create_effect_style'),
  createStyleToolEntry('create_grid_style'),
  ['apply_style', applyStyleTool],
  ['set_current_page', setAgentPageTool],
  ['set_selection', setSelectionTool],
  ['describe_schema', (_env, args) => describeSchemaTool(args)],
])

/**
 * Runs a tool and returns its result, which can be an error. Throws only if the user is in the middle of an edit. The
 * caller can then try again later.
 */
export async function runTool(
  env: ToolEnv,
  name: string,
  args: Args,
  placeholderBox?: Box,
): Promise<ToolResult> {
  // A name that isn't in `TOOL_BY_NAME` is refused even if a function exists for it. Feature tools
  // are searched only when the table has no entry, so they can't replace a built-in tool.
  const run = TOOL_BY_NAME.has(name) ? (TOOL_FUNCTIONS.get(name) ?? (await findFeatureTool(name))) : undefined
  if (!run) return createErrorResult(`Unknown tool ${name}`)
  // This check follows the lookup, because the file can close while that is awaited. It runs again
  // on every try.
  if (env.ed.engine.destroyed) return createErrorResult('The file is closing.')
  // The message begins with the path to the value: if the third of `names` is too long, it starts
  // with `names[2]:`.
  const excess = findArgumentLimitError(args)
  if (excess) return createErrorResult(excess)
  try {
    // Without `await`, a tool's rejected promise would leave the `try` block and miss the `catch`.
    return await run(env, args, placeholderBox)
  } catch (error) {
    // This must come before the conversion below. As an ordinary error result, a drag in progress
    // would fail the call instead of delaying it.
    if (error instanceof EngineBusy) throw error
    return createErrorResult(error)
  }
}

/** How many times to try a tool while the user is in the middle of an edit. A drag may take long, but not forever. */
const MAX_TRIES = 2000

/** Runs a tool as soon as the user isn't in the middle of an edit. Never throws. */
export async function runToolWhenIdle(
  env: ToolEnv,
  waitUntilIdle: () => Promise<void>,
  name: string,
  args: Args,
  { box, signal }: { box?: Box; signal?: AbortSignal } = {},
): Promise<ToolResult> {
  // The loop ends only through a `return`. `tries` is 0 during the first try, so up to 2000 more
  // can follow before `EngineBusy` becomes an error result.
  for (let tries = 0; ; tries++) {
    await waitUntilIdle()
    // Checked after each wait, so that a call given up during a long drag doesn't start its tool
    // any more.
    if (signal?.aborted) return createErrorResult('The call was given up.')
    try {
      // Each try runs the tool from its beginning, including steps such as importing images. A
      // tool should therefore throw `EngineBusy` before it has changed anything, or the change
      // would be made twice.
      return await runTool(env, name, args, box)
    } catch (error) {
      if (!(error instanceof EngineBusy) || tries >= MAX_TRIES) return createErrorResult(error)
    }
  }
}

/** Returns the ids of the layers that a tool call has read or changed. The canvas outlines them for a moment. */
export function layerIdsOfCall(
  toolName: string,
  args: Args,
  { isError, touched = [] }: ToolResult,
): string[] {
  if (isError) return []
  // `touched` counts only for tools that write. Other tools, and writing tools that report no
  // layers, fall back to the ids in the arguments.
  const written = TOOL_BY_NAME.get(toolName)?.write ? touched : []
  if (written.length > 0) return [...new Set(written)]
  const { nodeId, nodeIds, parentId } = args
  const named = [nodeId, ...(Array.isArray(nodeIds) ? (nodeIds as unknown[]) : [])]
    .map(normalizeLayerId)
    .filter(Boolean)
  // The parent stands in only if the call names no layer itself. The set removes repeated ids:
  // `nodeId` 1:2 with `nodeIds` 1:2 and 1:3 gives 1:2 and 1:3.
  return [...new Set(named.length > 0 ? named : [normalizeLayerId(parentId)].filter(Boolean))]
}
