import { described } from '../../src/shared/calls/args.ts'
import { hooks } from '../parts.ts'
import { CommandId, type CommandName } from './names.ts'

/** One line on each command's arguments, for lists of commands; "" for what this build doesn't answer. */
export const ENGINE_COMMAND_DOCS = Object.fromEntries(
  Object.keys(CommandId).map((name) => {
    const args = hooks.commands[name as CommandName]?.args ?? ''
    return [name, typeof args === 'string' ? args : described(args)]
  }),
) as Readonly<Record<CommandName, string>>
