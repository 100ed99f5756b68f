import { hooks } from '../parts.ts'
import { CommandId, type CommandName } from './names.ts'

/** One line on each command's arguments, for lists of commands; "" for what this build doesn't answer. */
export const ENGINE_COMMAND_DOCS = Object.fromEntries(
  Object.keys(CommandId).map((name) => [name, hooks.commands[name as CommandName]?.args ?? '']),
) as Readonly<Record<CommandName, string>>
