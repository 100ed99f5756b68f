/*
 * Compares the variables that layers used before a change with those that they use now. The
 * earlier uses have to be read before the change runs; afterwards the same layers are read again,
 * and each variable that lost a use gives one note.
 */
import type { ToolEnv } from '../../calls/tool-env.ts'
import { readVariableBindings, variablesById } from '../reading/variables.ts'

type Engine = ToolEnv['ed']['engine']

/** A property of a layer that uses a variable. */
interface VariableUse {
  layer: string
  target: string
  variable: string
}

export const readVariableUses = (engine: Engine, layerIds: readonly string[]): VariableUse[] =>
  layerIds.flatMap((layer) =>
    readVariableBindings(engine, layer).map(({ target, variable }) => ({ layer, target, variable })),
  )

/** Returns notes that tell the agent which variables layers used before the change but don't use anymore. */
export function describeLostVariables(engine: Engine, previousUses: readonly VariableUse[]): string[] {
  const key = ({ layer, target, variable }: VariableUse) => [layer, target, variable].join(' ')
  const now = new Set(readVariableUses(engine, [...new Set(previousUses.map(({ layer }) => layer))]).map(key))
  const left = new Map<string, Set<string>>()
  // Layers are collected in a set, so a layer that lost a variable on two of its properties counts
  // once and gives "1 layer no longer follows".
  for (const each of previousUses)
    if (!now.has(key(each))) left.set(each.variable, (left.get(each.variable) ?? new Set()).add(each.layer))
  if (left.size === 0) return []
  const names = variablesById(engine)
  return [...left].map(([variable, { size }]) => {
    const who = size === 1 ? '1 layer no longer follows' : `${size} layers no longer follow`
    return `${who} the variable "${names.get(variable)?.name ?? variable}"`
  })
}
