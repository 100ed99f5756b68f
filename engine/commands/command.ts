import { argumentsOf, type Given, refs, type Shape } from '../../src/shared/calls/args.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'

type Run<A> = (it: EngineInstance, args: A, refs: readonly string[]) => readonly string[] | void
type Enabled = (it: EngineInstance, refs: readonly string[]) => boolean

/** A named command. Without a label it writes nothing. */
export function command<S extends Shape>(
  label: string | undefined,
  args: S,
  run: Run<Given<S>>,
  enabled?: Enabled,
): Command {
  return {
    ...(label !== undefined && { label }),
    args: argumentsOf(args),
    run: run as Command['run'],
    ...(enabled && { enabled }),
  }
}

/** A command on layers: nothing to do without one. */
export const layerCommand = <S extends Shape>(label: string, args: S, run: Run<Given<S>>): Command =>
  command<Shape>(label, { refs, ...args }, run as Run<unknown>, (_it, refs) => refs.length > 0)
