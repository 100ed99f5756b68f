import { argumentsOf, type Given, refs, type Shape } from '../../src/shared/calls/args.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'

/** Of commands that still say in words what they take: nobody checks them before the handler. */
export type Args = Record<string, unknown>

type Run<A> = (it: EngineInstance, args: A, refs: readonly string[]) => readonly string[] | void
type Enabled = (it: EngineInstance, refs: readonly string[]) => boolean

/** A named command. Without a label it writes nothing. */
export function command<S extends Shape>(
  label: string | undefined,
  args: S,
  run: Run<Given<S>>,
  enabled?: Enabled,
): Command
export function command(label: string | undefined, args: string, run: Run<Args>, enabled?: Enabled): Command
export function command(
  label: string | undefined,
  args: Shape | string,
  run: unknown,
  enabled?: Enabled,
): Command {
  return {
    ...(label !== undefined && { label }),
    args: typeof args === 'string' ? args : argumentsOf(args),
    run: run as Command['run'],
    ...(enabled && { enabled: enabled as Command['enabled'] }),
  }
}

/** A command on layers: nothing to do without one. */
export const layerCommand = <S extends Shape>(label: string, args: S, run: Run<Given<S>>): Command =>
  command<Shape>(label, { refs, ...args }, run as Run<unknown>, (_it, refs) => refs.length > 0)
