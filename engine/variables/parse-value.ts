/*
 * Turns a caller's value into the stored form, tagged as an alias or a literal. The alias test
 * runs first, so an object with a string `alias` is never read as a colour. An alias must name an
 * existing variable of the same type. A literal of the wrong kind is refused, while numbers
 * outside a range are clamped.
 */
import { isEasing } from '../../src/shared/motion/easing.ts'
import {
  type Literal,
  type VariableValue,
  type VarType,
  wouldCreateAliasCycle,
} from '../../src/shared/variables/values.ts'
import type { EngineInstance } from '../instance.ts'
import { assetRegistryOf, type Variable } from './asset-registry.ts'

/**
 * Checks and converts a variable value passed by a caller, such as a plugin. The value may be a literal or refer to
 * another variable, as `{ alias }` or `{ type: 'VARIABLE_ALIAS', id }`. Refuses the command if the value doesn't match
 * the variable's type.
 */
export function parseVariableValue(
  engine: EngineInstance,
  type: VarType,
  value: unknown,
  assignedVariable?: Variable,
): VariableValue {
  const alias = aliasIdIn(value)
  if (alias === null) {
    const literal = parseLiteral(type, value)
    // Only null means unsuitable: `false`, 0 and an empty string are valid literals, so a
    // truthiness test would refuse them.
    if (literal === null) engine.refuse({ code: 'wrong-type', name: 'The value' })
    return { kind: 'literal', value: literal }
  }
  const registry = assetRegistryOf(engine.doc)
  const target = registry.variable(alias)
  if (!target) engine.refuse({ code: 'not-found', name: 'The variable' })
  if (target.type !== type) engine.refuse({ code: 'wrong-type', name: target.name })
  // The cycle check needs the variable that receives the alias. Callers that pass no
  // `assignedVariable` skip it.
  if (assignedVariable && wouldCreateAliasCycle(assignedVariable.id, alias, registry))
    engine.refuse({ code: 'circular', name: assignedVariable.name })
  return { kind: 'alias', id: alias }
}

export function aliasIdIn(value: unknown): string | null {
  if (typeof value !== 'object' || value === null) return null
  const { alias, type, id } = value as { alias?: unknown; type?: unknown; id?: unknown }
  if (typeof alias === 'string') return alias
  return type === 'VARIABLE_ALIAS' && typeof id === 'string' ? id : null
}

function parseLiteral(type: VarType, value: unknown): Literal | null {
  const isNumber = typeof value === 'number' && Number.isFinite(value)
  switch (type) {
    case 'FLOAT':
      return isNumber ? value : null
    case 'TIMING':
      return isNumber ? Math.max(0, value) : null
    case 'STRING':
      return typeof value === 'string' ? value : null
    case 'BOOLEAN':
      return typeof value === 'boolean' ? value : null
    case 'EASING':
      return isEasing(value) ? value : null
    case 'COLOR': {
      // The fallback to `{}` keeps null from throwing here; its channels are then undefined and
      // refused below. Alpha defaults to 1 only if it is undefined, so a null alpha is refused.
      const { r, g, b, a = 1 } = (value ?? {}) as Record<string, number>
      const channels = [r, g, b, a]
      if (!channels.every((each) => typeof each === 'number' && Number.isFinite(each))) return null
      // For example, `{ r: 1.5, g: 0.2, b: -1 }` becomes red 1, green 0.2, blue 0 and alpha 1.
      const [red, green, blue, alpha] = channels.map((each) => Math.min(1, Math.max(0, each!)))
      return { r: red!, g: green!, b: blue!, a: alpha! }
    }
  }
}
