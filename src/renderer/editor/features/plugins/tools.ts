/*
 * Lets an agent list the file's plugins and start one of them. Both tools work on the plugin
 * service that belongs to the call's environment, so a run started here passes the same checks as
 * any other call of `run`. The list supplies the ids and commands that the run tool takes.
 */
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { isObject } from '../../../../shared/json.ts'
import type { PluginMenuItem } from '../../../../shared/plugins/plugin-manifest.ts'
import {
  type AgentToolFunctions,
  rejectCall,
  requireText,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'
import { editorPluginsOf, type Plugins } from './plugins.ts'

type Service = Pick<Plugins, 'entries' | 'manifestOf' | 'run'>

/**
 * Flattens nested menus depth first. A submenu adds its items but not its own name, so [A,
 * separator, {menu: [B, C]}] gives A, B, C.
 */
const menuCommandsIn = (items: readonly PluginMenuItem[]): { command: string; name: string }[] =>
  items.flatMap((item) => {
    if ('separator' in item) return []
    return 'menu' in item ? menuCommandsIn(item.menu) : [{ command: item.command, name: item.name }]
  })

/**
 * The service is looked up through a parameter, so the tools can work with any object that has
 * these three methods.
 */
export function createPluginTools(serviceOf: (env: ToolEnv) => Service): AgentToolFunctions {
  const listPlugins = (env: ToolEnv): ToolResult => {
    const service = serviceOf(env)
    // Plugins that can't run are listed too, with the reason. Without a known manifest, `commands`
    // is empty.
    const plugins = service.entries().map(({ ref: { id, name }, disabled }) => ({
      id,
      name,
      commands: menuCommandsIn(service.manifestOf(id)?.menu ?? []),
      ...(disabled && { cantRun: disabled }),
    }))
    return createTextResult({ plugins })
  }
  const runPlugin = async (env: ToolEnv, args: Record<string, unknown>): Promise<ToolResult> => {
    const service = serviceOf(env)
    const id = requireText(args.id, 'id', 200)
    const entries = service.entries()
    // An id match anywhere in the list wins over a name match, so a plugin named like another's id
    // can't take its place. Among equal names, the first entry is used.
    const entry = entries.find(({ ref }) => ref.id === id) ?? entries.find(({ ref }) => ref.name === id)
    if (!entry) return rejectCall(`No plugin ${id} (list_plugins lists them).`)
    const { ref, disabled } = entry
    if (disabled) rejectCall(`${ref.name} can't run here: ${disabled}`)
    // A missing command, or one that isn't a string, becomes '', the default of `run`.
    const command = typeof args.command === 'string' ? args.command : ''
    const { parameters } = args
    const run = await service.run(ref, command, isObject(parameters) ? { parameters } : {})
    if (!run) rejectCall(`${ref.name} didn't start (the app showed why).`)
    const note =
      'It runs like a plugin run from the menu (its own undo steps); check the canvas with get_screenshot.'
    return createTextResult({ started: ref.name, note })
  }
  return { list_plugins: listPlugins, run_plugin: runPlugin }
}

export const tools = createPluginTools(({ ed }) => editorPluginsOf(ed))
