import type { PluginParameter, PluginRef, PluginRun, Suggestion } from '../../plugins/service.ts'

/** A plugin that was started and waits for its parameters, one after the other. */
export interface Prompt {
  run: PluginRun
  ref: PluginRef
  defs: readonly PluginParameter[]
  index: number
  values: Readonly<Record<string, unknown>>
  /** What the plugin offers for the parameter at hand. */
  suggestions: readonly Suggestion[]
  /** What was typed when it offered them. */
  offeredFor: string | null
  error: string | null
  loading: string | null
}

const FRESH = { suggestions: [], offeredFor: null, error: null, loading: null } as const

export const promptFor = (run: PluginRun, ref: PluginRef, defs: readonly PluginParameter[]): Prompt => ({
  run,
  ref,
  defs,
  index: 0,
  values: Object.create(null) as Record<string, unknown>,
  ...FRESH,
})

/** The suggestion that counts before somebody chooses one, or -1: then it's what is typed. */
export function firstOffered({ defs, index, offeredFor }: Prompt, typed: string): number {
  const def = defs[index]
  const isLeftOut = def?.optional && typed === ''
  return def?.allowFreeform || isLeftOut || offeredFor !== typed ? -1 : 0
}

/**
 * The prompt after an answer: what was picked, or else what was typed. It's the same one when that can't be taken, and
 * `done` when it was the last.
 */
export function answered(prompt: Prompt, picked: Suggestion | undefined, typed: string): Prompt | 'done' {
  const { defs, index, values, suggestions, error, loading, run } = prompt
  const def = defs[index]
  if (!def || error !== null) return prompt
  let value: unknown
  if (picked) value = picked.data ?? picked.name
  else if (def.allowFreeform || (def.optional && typed === '')) value = typed
  else if (suggestions.length === 0 && loading === null) value = typed
  else return prompt
  if (value === '' && !def.optional) return prompt
  // a parameter may be called anything
  const next = Object.assign(Object.create(null), values, { [def.key]: value }) as Record<string, unknown>
  if (index + 1 < defs.length) return { ...prompt, index: index + 1, values: next, ...FRESH }
  run.submitParameters(next)
  return 'done'
}
