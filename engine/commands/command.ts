import {
  type ArgumentShape,
  type ArgumentValues,
  argumentsSchema,
  layerRefs,
} from '../../src/shared/calls/arguments.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'

type RunCommand<A> = (it: EngineInstance, args: A, refs: readonly string[]) => readonly string[] | void
type IsCommandEnabled = (it: EngineInstance, refs: readonly string[]) => boolean

/**
 * Defines a command. `label` is the name of its undo step; commands without one don't change the document. `enabled`
 * decides whether menus offer the command.
 */
export function defineCommand<S extends ArgumentShape>(
  label: string | undefined,
  args: S,
  run: RunCommand<ArgumentValues<S>>,
  enabled?: IsCommandEnabled,
): Command {
  return {
    ...(label !== undefined && { label }),
    args: argumentsSchema(args),
    run: run as Command['run'],
    ...(enabled && { enabled }),
  }
}

/** Defines a command that works on layers. It is only available if at least one layer is selected. */
export const defineLayerCommand = <S extends ArgumentShape>(
  label: string,
  args: S,
  run: RunCommand<ArgumentValues<S>>,
): Command =>
  defineCommand<ArgumentShape>(
    label,
    { refs: layerRefs, ...args },
    run as RunCommand<unknown>,
    (_it, refs) => refs.length > 0,
  )
