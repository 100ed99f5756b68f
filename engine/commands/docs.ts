import { describeArguments } from '../../src/shared/calls/arguments.ts'
import { hooks } from '../parts.ts'
import { CommandId, type CommandName } from './command-ids.ts'

/**
 * A one-line description of each command's arguments, for lists of commands. Empty for commands that aren't
 * implemented.
 */
export const ENGINE_COMMAND_DOCS = Object.fromEntries(
  Object.keys(CommandId).map((name) => {
    const command = hooks.commands[name as CommandName]
    return [name, command ? describeArguments(command.args) : '']
  }),
) as Readonly<Record<CommandName, string>>
