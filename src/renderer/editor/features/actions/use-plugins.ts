import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { EditorController } from '../../controller/controller.ts'
import {
  type PluginParameter,
  type PluginReference,
  type PluginRun,
  pluginsOf,
  type Suggestion,
} from '../../plugins/service.ts'
import { answerPrompt, createParameterPrompt, type ParameterPrompt } from './prompt.ts'

const neverSubscribe = () => () => {}
const getNull = () => null

/** Returns the service that runs plugins, and the lists of plugins. Both are null if plugins aren't available. */
export function usePlugins(ed: EditorController) {
  const plugins = pluginsOf(ed)
  const lists = useSyncExternalStore(
    plugins ? (listener) => plugins.subscribe(listener) : neverSubscribe,
    plugins ? () => plugins.get() : getNull,
  )
  return { plugins, lists }
}

/**
 * Returns the plugin that is asking the user for parameters, with its suggestions for the typed text. Also returns
 * functions to answer or cancel.
 */
export function useParameterPrompt(query: string) {
  const [prompt, setPrompt] = useState<ParameterPrompt | null>(null)
  const waiting = useRef<PluginRun | null>(null)
  waiting.current = prompt?.run ?? null
  // closing the menu stops a plugin that still waits for an answer
  useEffect(() => () => waiting.current?.stop(), [])

  const { run, index, defs, values } = prompt ?? {}
  useEffect(() => {
    const def = defs?.[index ?? 0]
    if (!run || !def) return
    let latest = true
    const show = (
      found: Partial<Pick<ParameterPrompt, 'suggestions' | 'offeredFor' | 'error' | 'loading'>>,
    ) => {
      if (latest) setPrompt((now) => now && { ...now, suggestions: [], error: null, loading: null, ...found })
    }
    run
      .parameterInput(def.key, query, values ?? {}, (loading) => show({ loading }))
      .then(
        ({ suggestions = [], error = null }) => show({ suggestions, error, offeredFor: query }),
        (error: unknown) => show({ error: error instanceof Error ? error.message : String(error) }),
      )
    return () => {
      latest = false
    }
  }, [run, index, defs, values, query])

  return {
    prompt,
    begin: (started: PluginRun, ref: PluginReference, parameters: readonly PluginParameter[]) =>
      setPrompt(createParameterPrompt(started, ref, parameters)),
    /**
     * Answers the current question. Returns the next prompt, `done` after the last question, or the same prompt if the
     * answer isn't valid.
     */
    answer(picked: Suggestion | undefined) {
      const next = prompt && answerPrompt(prompt, picked, query)
      if (next === 'done') waiting.current = null
      setPrompt(next === 'done' ? null : next)
      return next
    },
    cancel() {
      prompt?.run.stop()
      setPrompt(null)
    },
  }
}
