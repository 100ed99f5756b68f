import type { PluginParameter, PluginReference, PluginRun, Suggestion } from '../../plugins/service.ts'

/** A plugin that was started and now asks the user for its parameters, one after another. */
export interface ParameterPrompt {
  run: PluginRun
  ref: PluginReference
  defs: readonly PluginParameter[]
  index: number
  values: Readonly<Record<string, unknown>>
  /** The values that the plugin suggests for the current parameter. */
  suggestions: readonly Suggestion[]
  /** The typed text for which the plugin has made the suggestions. Null if there are none yet. */
  offeredFor: string | null
  error: string | null
  loading: string | null
}

const NO_SUGGESTIONS_YET = { suggestions: [], offeredFor: null, error: null, loading: null } as const

export const createParameterPrompt = (
  run: PluginRun,
  ref: PluginReference,
  defs: readonly PluginParameter[],
): ParameterPrompt => ({
  run,
  ref,
  defs,
  index: 0,
  values: Object.create(null) as Record<string, unknown>,
  ...NO_SUGGESTIONS_YET,
})

/**
 * Returns the index of the suggestion that Enter chooses unless the user highlights another one. Returns -1 if Enter
 * takes the typed text instead.
 */
export function defaultSuggestionIndex({ defs, index, offeredFor }: ParameterPrompt, typed: string): number {
  const def = defs[index]
  const isLeftOut = def?.optional && typed === ''
  return def?.allowFreeform || isLeftOut || offeredFor !== typed ? -1 : 0
}

/**
 * Returns the prompt for the next parameter, after the user has answered with a suggestion or with typed text. If the
 * answer isn't valid, returns the same prompt. After the last parameter, runs the plugin and returns `done`.
 */
export function answerPrompt(
  prompt: ParameterPrompt,
  picked: Suggestion | undefined,
  typed: string,
): ParameterPrompt | 'done' {
  const { defs, index, values, suggestions, error, loading, run } = prompt
  const def = defs[index]
  if (!def || error !== null) return prompt
  let value: unknown
  if (picked) value = picked.data ?? picked.name
  else if (def.allowFreeform || (def.optional && typed === '')) value = typed
  else if (suggestions.length === 0 && loading === null) value = typed
  else return prompt
  if (value === '' && !def.optional) return prompt
  // without a prototype, because a plugin may call a parameter `__proto__`
  const next = Object.assign(Object.create(null), values, { [def.key]: value }) as Record<string, unknown>
  if (index + 1 < defs.length) return { ...prompt, index: index + 1, values: next, ...NO_SUGGESTIONS_YET }
  run.submitParameters(next)
  return 'done'
}
