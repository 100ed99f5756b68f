import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'

export type Args = Record<string, unknown>
type Run = (it: EngineInstance, args: Args, refs: readonly string[]) => readonly string[] | void

/** A command that needs more of the instance than the kernel shows. Without a label it writes nothing. */
export const command = (
  label: string | undefined,
  args: string,
  run: Run,
  enabled?: (it: EngineInstance, refs: readonly string[]) => boolean,
): Command => ({
  ...(label !== undefined && { label }),
  args,
  run: run as Command['run'],
  ...(enabled && { enabled: enabled as Command['enabled'] }),
})

/** A command on layers: nothing to do without one. */
export const layerCommand = (label: string, args: string, run: Run): Command =>
  command(label, args, run, (_it, refs) => refs.length > 0)
