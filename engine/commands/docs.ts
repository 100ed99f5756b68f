import { described } from '../../src/shared/calls/args.ts'
import { hooks } from '../parts.ts'
import { CommandId, type CommandName } from './names.ts'

/** One line on each command's arguments, for lists of commands; "" for what this build doesn't answer. */
export const ENGINE_COMMAND_DOCS = Object.fromEntries(
  Object.keys(CommandId).map((name) => {
    const command = hooks.commands[name as CommandName]
    return [name, command ? described(command.args) : '']
  }),
) as Readonly<Record<CommandName, string>>
