import type { Command, Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { kitLoaded, setKit } from '../look/kit.ts'
import { installBooleanCommands } from './booleans.ts'
import { installVectorEditing } from './edit/index.ts'
import { installFlattenCommands } from './flatten.ts'
import { installPathfinderCommands } from './pathfinder.ts'
import { installPlaceImagesCommand } from './place-images.ts'
import { installRepeatCommands } from './repeats.ts'
import { installStrokes } from './strokes.ts'
import { installVectorize } from './vectorize.ts'

/** Registers the engine's commands and edit modes for paths. */
export function installVectorFeatures(hooks: Hooks): void {
  const others = new Set(Object.keys(hooks.commands))
  installBooleanCommands(hooks)
  installFlattenCommands(hooks)
  installRepeatCommands(hooks)
  installStrokes(hooks)
  installPathfinderCommands(hooks)
  installPlaceImagesCommand(hooks)
  installVectorize(hooks)
  installVectorEditing(hooks)
  for (const [name, command] of Object.entries(hooks.commands)) {
    if (!others.has(name)) hooks.commands[name as keyof Hooks['commands']] = withCanvasKit(command)
  }
}

/** Makes CanvasKit available before a command runs. Path operations need it even if nothing has been drawn yet. */
const withCanvasKit = (command: Command): Command => ({
  ...command,
  run(it: EngineInstance, args, refs) {
    if (!kitLoaded()) setKit(it.kit)
    return command.run(it, args, refs)
  },
})
