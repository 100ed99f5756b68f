import { argumentsOf, type Given, refs, type Shape } from '../../src/shared/calls/args.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'

type RunCommand<A> = (it: EngineInstance, args: A, refs: readonly string[]) => readonly string[] | void
type IsCommandEnabled = (it: EngineInstance, refs: readonly string[]) => boolean

/**
 * Defines a command. `label` names its undo step; a command without a label writes nothing. `enabled` decides whether
 * menus offer the command.
 */
export function command<S extends Shape>(
  label: string | undefined,
  args: S,
  run: RunCommand<Given<S>>,
  enabled?: IsCommandEnabled,
): Command {
  return {
    ...(label !== undefined && { label }),
    args: argumentsOf(args),
    run: run as Command['run'],
    ...(enabled && { enabled }),
  }
}

/** Defines a command that works on layers. It is only available if at least one layer is selected. */
export const layerCommand = <S extends Shape>(label: string, args: S, run: RunCommand<Given<S>>): Command =>
  command<Shape>(label, { refs, ...args }, run as RunCommand<unknown>, (_it, refs) => refs.length > 0)
