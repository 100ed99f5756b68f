import type { Command, Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { kitLoaded, setKit } from '../look/kit.ts'
import { installBooleans } from './booleans.ts'
import { installEdit } from './edit/index.ts'
import { installFlatten } from './flatten.ts'
import { installPathfinder } from './pathfinder.ts'
import { installPlaceImages } from './place-images.ts'
import { installRepeats } from './repeats.ts'
import { installStrokes } from './strokes.ts'
import { installVectorize } from './vectorize.ts'

/** Registers the engine's commands and edit modes for paths. */
export function installVector(hooks: Hooks): void {
  const others = new Set(Object.keys(hooks.commands))
  installBooleans(hooks)
  installFlatten(hooks)
  installRepeats(hooks)
  installStrokes(hooks)
  installPathfinder(hooks)
  installPlaceImages(hooks)
  installVectorize(hooks)
  installEdit(hooks)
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
