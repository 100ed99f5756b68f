/*
 * Lets agents search and run the editor's menu commands and the engine's own commands.
 * `listCommands` finds both kinds, and `runCommandTool` hands a call to `runEditorCommand` or
 * `runEngineCommand`, depending on its arguments. `pathfinderTool` checks its options and then
 * takes the same path as an engine command. Commands that change the document run inside
 * `env.write` with the layers that the agent named, and the resulting selection is read there for
 * the reply.
 */
import { type CommandName, ENGINE_COMMAND_DOCS, OK } from '../../../../../engine/index.ts'
import { createErrorResult, createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { TOOL_BY_NAME } from '../../../../shared/agents/tools/index.ts'
import { isObject } from '../../../../shared/json.ts'
import { COMMANDS, COMMANDS_BY_ID, canApply, shortcutOf, USER_ONLY_COMMANDS } from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import { rejectCall, requireNamedLayerIds, type ToolEnv } from '../calls/tool-env.ts'
import { explainFailedCommand, refusedFor } from './run-engine.ts'
import { summarizeLayer } from './summaries.ts'

type Args = Readonly<Record<string, unknown>>

const HOW_TO_RUN =
  'run_command {command: "<editor id>", nodeIds?} runs a menu / shortcut command on those layers (never the user\'s selection: without nodeIds nothing is selected); run_command {engineCommand: "<NAME>", args: {...}} runs an engine command with its arguments (refs: layer ids; created ids come back).'

/**
 * Commands that agents can't run, because they need the pointer, the clipboard or a window. The key is the tool that
 * agents use instead. A star matches any ending.
 */
const REPLACED_COMMANDS: Readonly<Record<string, string>> = {
  create_nodes:
    'tool.frame tool.section tool.rectangle tool.line tool.ellipse tool.polygon tool.star tool.text',
  update_nodes: `object.rename edit.copy-properties edit.paste-properties text.create-link text.bold text.italic
    text.bolder text.lighter text.larger text.smaller text.more-* text.less-*`,
  duplicate_nodes: 'edit.copy edit.paste edit.paste-here edit.paste-over edit.paste-to-replace',
  reparent_nodes: 'edit.cut',
  place_image: 'tool.image',
  animate: 'motion.add.*',
  get_design_context: 'edit.copy-as-css edit.copy-as-css-all edit.copy-as-text',
  get_metadata: 'edit.find',
  set_current_page: 'view.next-page view.previous-page',
  export_nodes: 'file.export file.export-frames-to-pdf edit.copy-as-svg edit.copy-as-png',
  set_dev_status: 'object.mark-ready-for-dev object.remove-dev-status',
  add_comment: 'tool.comment',
  new_post: 'social.new-post',
  save_version: 'file.save-version',
  list_versions: 'file.version-history',
  file_action: 'file.create-branch file.duplicate file.rename file.move',
  share_file: 'file.share-preview',
  get_libraries: 'view.team-library',
  publish_library: 'file.publish-library',
  run_plugin: 'plugins.run-last',
  set_app_setting: `theme.* language.* prefs.nudge prefs.accessibility view.comments view.multiplayer-cursors
    view.dev-mode view.switch-to-draw view.switch-to-motion`,
}

/**
 * Splits at any whitespace, because some of the lists span two lines. `theme.*` matches by its
 * prefix, so `theme.dark` leads to `set_app_setting`. The first tool that matches wins.
 */
const toolInsteadOf = (id: string): string | undefined =>
  Object.keys(REPLACED_COMMANDS).find((tool) =>
    REPLACED_COMMANDS[tool]!.split(/\s+/).some((each) =>
      each.endsWith('*') ? id.startsWith(each.slice(0, -1)) : id === each,
    ),
  )

/**
 * The full list is kept beside the offered one, so that `runEngineCommand` can tell an unknown
 * name from one that is for the user alone.
 */
const ENGINE_COMMANDS = Object.keys(ENGINE_COMMAND_DOCS) as CommandName[]
/** The engine's commands that agents are offered. Commands that change the user's own view or history are left out. */
const OFFERED_ENGINE_COMMANDS = ENGINE_COMMANDS.filter((name) => !USER_ONLY_COMMANDS.has(name))

/**
 * Returns the commands that contain the most words of the query. This is for queries such as "make a component", which
 * no command contains as a whole.
 */
function searchCommandsByWords(query: string): {
  editor: EditorCommand[]
  engine: typeof OFFERED_ENGINE_COMMANDS
} {
  // Words of one or two letters would match almost anything. "make a component" is searched as
  // "make" and "component".
  const words = query.split(/[^\p{L}\p{N}]+/u).filter((word) => word.length > 2)
  // Only the text is converted to lower case, so the query must already be.
  const score = (text: string) => words.filter((word) => text.toLowerCase().includes(word)).length
  const named = ({ id, label }: EditorCommand) => `${id} ${label}`
  // The minimum of 1 matters when nothing matches. With a best score of 0, every command would
  // equal it and be returned.
  const most = Math.max(
    1,
    ...COMMANDS.map((each) => score(named(each))),
    ...OFFERED_ENGINE_COMMANDS.map(score),
  )
  return {
    editor: COMMANDS.filter((each) => score(named(each)) === most),
    engine: OFFERED_ENGINE_COMMANDS.filter((name) => score(name) === most),
  }
}

/**
 * Expects a query in lower case. A single match of the whole query, in either list, is enough to
 * skip the search by words. Engine commands are matched by their documentation here, but by name
 * alone in that search.
 */
function searchCommands(query: string): ReturnType<typeof searchCommandsByWords> {
  const matches = (...texts: string[]) => texts.some((text) => text.toLowerCase().includes(query))
  const editor = COMMANDS.filter(({ id, label }) => matches(id, label))
  const engine = OFFERED_ENGINE_COMMANDS.filter((name) => matches(name, ENGINE_COMMAND_DOCS[name]))
  return editor.length + engine.length > 0 ? { editor, engine } : searchCommandsByWords(query)
}

export function listCommands({ ed }: ToolEnv, args: Args): ToolResult {
  const found = searchCommands(typeof args.query === 'string' ? args.query.trim().toLowerCase() : '')
  const isUnselected = ed.selection.length === 0
  const editorCommands = found.editor.map((command) => {
    const shortcut = shortcutOf(command)
    // Commands without `agents` are still listed, but as disabled, whatever the selection is.
    const enabled = command.agents !== undefined && canApply(ed, command)
    return {
      id: command.id,
      label: command.label,
      ...(shortcut && { shortcut }),
      enabled,
      // No layer is selected, so the command may only be disabled because it needs layers. Tell the agent to pass some.
      ...(!enabled && command.agents === 'write' && isUnselected && { needs: 'nodeIds' }),
    }
  })
  const engineCommands = found.engine.map((name) => ({ name, args: ENGINE_COMMAND_DOCS[name] }))
  return createTextResult({ editorCommands, engineCommands, how: HOW_TO_RUN })
}

const summarizeLayers = ({ ed: { engine } }: ToolEnv, refs: readonly string[]) =>
  engine.readNodes(refs).map((node) => summarizeLayer(node))

/**
 * `agents` decides how a command runs. Without it, the command is refused; with `view`, it runs
 * directly on the user's editor; otherwise it runs inside `env.write` on the given layers.
 */
function runEditorCommand(env: ToolEnv, command: EditorCommand, layerIds: readonly string[]): ToolResult {
  const { ed } = env
  const { id, label } = command
  if (!command.agents) {
    const tool = toolInsteadOf(id)
    // Names the other tool only if it is registered. For `file.rename`, the reply ends with "Use
    // file_action."
    const use = tool && TOOL_BY_NAME.has(tool) ? `Use ${tool}.` : 'It is for the user alone.'
    return createErrorResult(`"${label}" is not available to agents. ${use}`)
  }
  const run = () => {
    // Checked inside `run`, because during a write the selection is the agent's, not the user's.
    // Null tells the code below that the command was unavailable.
    if (!canApply(ed, command)) return null
    // `refusal` may still hold the reason of an earlier command. Only a value that differs from
    // this one is taken as caused by this run.
    const before = ed.engine.refusal
    command.run(ed)
    const { refusal } = ed.engine
    // Return the reason to the agent. The command itself would show it only to the user.
    if (ed.store.isAgentWriting && refusal && refusal !== before)
      rejectCall(refusedFor(`"${label}"`, refusal))
    // Copied before the write ends, because afterwards `ed.selection` is the user's again.
    return [...ed.selection]
  }
  const selection = command.agents === 'view' ? run() : env.write(label, run, layerIds)
  if (!selection) {
    const where = layerIds.length > 0 ? `for ${layerIds.join(', ')}` : 'with no layers given — pass nodeIds'
    return createErrorResult(`"${label}" is not available ${where} (disabled in the app's menus).`)
  }
  // For a view command, the selection would be the user's own, so it is left out.
  const shown = command.agents === 'view' ? {} : { selection: summarizeLayers(env, selection) }
  return createTextResult({ ran: id, label, ...shown })
}

function runEngineCommand(
  env: ToolEnv,
  commandName: string,
  args: Record<string, unknown> | undefined,
  layerIds: readonly string[],
): ToolResult {
  // Agents may write names in any case: `boolean_union` runs `BOOLEAN_UNION`.
  const name = commandName.trim().toUpperCase() as CommandName
  if (!ENGINE_COMMANDS.includes(name))
    return rejectCall(`No engine command ${name} (list_commands lists them).`)
  if (USER_ONLY_COMMANDS.has(name))
    return rejectCall(`${name} is for the user alone: it changes what they see or did.`)
  const { engine } = env.ed
  // Reads the selection in the same callback as the command, while it is still the agent's. The
  // ids are turned into summaries only after the write.
  const { result, selection } = env.write(
    name,
    () => ({ result: engine.runCommand(name, args), selection: engine.getSelection().refs }),
    layerIds,
  )
  if (result.status !== OK) return createErrorResult(explainFailedCommand(name, result))
  const { created } = result
  // `touched` names both the new layers and those that the agent passed, beside the text of the
  // reply.
  return {
    ...createTextResult({ ran: name, created, selection: summarizeLayers(env, selection) }),
    touched: [...created, ...layerIds],
  }
}

/**
 * If a call gives both `command` and `engineCommand`, the editor command runs and the other is
 * ignored.
 */
export function runCommandTool(env: ToolEnv, args: Args): ToolResult {
  const { command, engineCommand, nodeIds, nodeId } = args
  // Without ids, the command gets no layers at all, rather than falling back to the user's
  // selection. The set removes ids that are given twice.
  const targets =
    nodeIds == null && nodeId == null ? [] : [...new Set(requireNamedLayerIds(env, args, 'run_command'))]
  if (typeof command === 'string') {
    const found =
      COMMANDS_BY_ID.get(command) ?? rejectCall(`No editor command ${command} (list_commands lists them).`)
    return runEditorCommand(env, found, targets)
  }
  if (typeof engineCommand !== 'string')
    return rejectCall(
      'Give command (an editor command id) or engineCommand (an engine command name) — list_commands lists both.',
    )
  // An empty object counts as no arguments, so the engine gets undefined.
  const given = isObject(args.args) && Object.keys(args.args).length > 0 ? args.args : undefined
  return runEngineCommand(env, engineCommand, given, targets)
}

const PATHFINDER_OPS = ['DIVIDE', 'TRIM', 'MERGE', 'CROP', 'OUTLINE', 'MINUS_BACK']

export function pathfinderTool(env: ToolEnv, args: Args): ToolResult {
  const { precision, removeRedundantPoints, removeUnpainted } = args
  // Each run of spaces and hyphens becomes one underscore, so "minus back" and "Minus-Back" both
  // give `MINUS_BACK`.
  const operation = String(args.operation ?? '')
    .trim()
    .toUpperCase()
    .replaceAll(/[\s-]+/g, '_')
  if (!PATHFINDER_OPS.includes(operation)) rejectCall(`operation: one of ${PATHFINDER_OPS.join(', ')}.`)
  // Called here as well as in `runCommandTool`, because there the ids are optional, while a
  // pathfinder operation needs them.
  const nodeIds = requireNamedLayerIds(env, args, 'pathfinder')
  // Options that are missing or of the wrong type are left out, as is a precision of zero or less.
  // The checks use `typeof`, so an explicit false is still passed on.
  const options = {
    ...(typeof precision === 'number' && precision > 0 && { precision }),
    ...(typeof removeRedundantPoints === 'boolean' && { removeRedundantPoints }),
    ...(typeof removeUnpainted === 'boolean' && { removeUnpainted }),
  }
  return runCommandTool(env, { engineCommand: `PATHFINDER_${operation}`, args: options, nodeIds })
}
