import type { Command, Hooks } from '../hooks.ts'
import type { Instance } from '../kernel.ts'
import { kitLoaded, setKit } from '../look/kit.ts'
import { installBooleans } from './booleans.ts'
import { installFlatten } from './flatten.ts'
import { installRepeats } from './repeats.ts'
import { installStrokes } from './strokes.ts'

/** Gives the engine its path commands and edit modes. */
export function installVector(hooks: Hooks): void {
  const own = { ...hooks, commands: {} } as Hooks
  installBooleans(own)
  installFlatten(own)
  installRepeats(own)
  installStrokes(own)
  for (const [name, command] of Object.entries(own.commands)) {
    hooks.commands[name as keyof Hooks['commands']] = ready(command)
  }
}

/** Paths are joined and cut by the drawing module, also where nothing was drawn yet. */
const ready = (command: Command): Command => ({
  ...command,
  run(it: Instance, args, refs) {
    if (!kitLoaded()) setKit(it.kit)
    return command.run(it, args, refs)
  },
})
