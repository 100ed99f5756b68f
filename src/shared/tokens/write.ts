import { bezierControlPointsOf, isEasing } from '../motion/easing.ts'
import type { Color } from '../schema/index.ts'
import type { CollectionRecord, VariableRecord } from '../variables/records.ts'
import { type Literal, type VariableLookup, type VarType, valueInMode } from '../variables/values.ts'
import {
  ALIAS,
  CODE_SYNTAX,
  FIRST_MODE,
  ID,
  KIND,
  MODE_NAME,
  ROOT_TOKEN,
  SCOPES,
  splitVariableName,
  vuzirCollectionId,
  vuzirVariableId,
} from './format.ts'

/** Writes the variables of a collection as design token files, one for each mode. */

const TYPES: Readonly<Record<VarType, string>> = {
  COLOR: 'color',
  FLOAT: 'number',
  BOOLEAN: 'number',
  STRING: 'string',
  TIMING: 'duration',
  EASING: 'cubicBezier',
}
const dtcgType = (type: VarType): string => TYPES[type]

const dtcgColor = ({ r, g, b, a }: Color) => ({
  colorSpace: 'srgb',
  components: [r, g, b],
  alpha: a ?? 1,
})

const numberOrZero = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0)

function literalToJson(type: VarType, value: Literal): unknown {
  switch (type) {
    case 'COLOR':
      return dtcgColor(value as Color)
    case 'BOOLEAN':
      return value === true ? 1 : 0
    case 'STRING':
      return String(value)
    case 'TIMING':
      return { value: typeof value === 'number' ? numberOrZero(value) : 0, unit: 'ms' }
    case 'EASING':
      return (isEasing(value) && bezierControlPointsOf(value)) || [0, 0, 1, 1]
    default:
      return numberOrZero(value)
  }
}

/**
 * Returns an object without a prototype. Users choose the names of its properties, and in other objects "__proto__" has
 * a special meaning.
 */
const objectWithoutPrototype = (): Record<string, unknown> => Object.create(null)

/**
 * Whether a part of a name begins with "$". Token files reserve such names, so other programs would misread the group
 * that contains it.
 */
const hasReservedName = (path: readonly string[]) => path.some((part) => part.startsWith('$'))

const variablePath = (name: string): string[] => {
  const path = splitVariableName(name)
  return path.length ? path : [name]
}

/**
 * Returns a function that finds the position of a variable's token in the file. If a group has the same name as the
 * variable, the token is inside the group.
 */
function createTokenPathFinder(variables: readonly VariableRecord[]): (name: string) => string[] {
  const groups = new Set<string>()
  for (const { name } of variables) {
    const path = variablePath(name)
    if (hasReservedName(path)) continue
    for (let length = 1; length < path.length; length++) groups.add(path.slice(0, length).join('/'))
  }
  return (name) => {
    const path = variablePath(name)
    return groups.has(path.join('/')) ? [...path, ROOT_TOKEN] : path
  }
}

function insertToken(root: Record<string, unknown>, path: readonly string[], token: object) {
  let at = root
  for (const part of path.slice(0, -1))
    at = (at[part] ??= objectWithoutPrototype()) as Record<string, unknown>
  at[path.at(-1)!] ??= token
}

type AnyLookup = VariableLookup<VariableRecord, CollectionRecord>

export interface TokenFile {
  text: string
  /** The names of variables that a token file can't contain. */
  left: string[]
}

/**
 * Writes one mode of a collection, which may extend another collection. `resolve` returns the value of a variable in a
 * mode.
 */
export function exportModeAsTokens(
  collection: CollectionRecord,
  variables: readonly VariableRecord[],
  modeId: string,
  lookup: AnyLookup,
  resolve: (variable: VariableRecord, mode: string) => Literal | null,
): TokenFile {
  let owner = collection
  while (owner.parentCollection) owner = owner.parentCollection
  const root = objectWithoutPrototype()
  const pathOf = createTokenPathFinder(variables)
  const left: string[] = []
  for (const variable of variables) {
    const { id, name, type, description, scopes, codeSyntax } = variable
    if (hasReservedName(variablePath(name))) {
      left.push(name)
      continue
    }
    const value = valueInMode(variable, modeId, collection)
    const extensions: Record<string, unknown> = {
      [ID]: vuzirVariableId(id),
      [SCOPES]: scopes ?? ['ALL_SCOPES'],
    }
    if (codeSyntax.length)
      extensions[CODE_SYNTAX] = Object.fromEntries(
        codeSyntax.map((entry) => [entry.platform, entry.value ?? '']),
      )
    const target = value.kind === 'alias' ? lookup.variable(value.id) : undefined
    let json: unknown
    if (value.kind === 'literal') json = literalToJson(type, value.value)
    else if (target?.collection === owner.id) json = `{${pathOf(target.name).join('.')}}`
    else {
      const worth = resolve(variable, modeId)
      json = worth === null ? null : literalToJson(type, worth)
      const home = target && lookup.collection(target.collection)
      extensions[ALIAS] = {
        targetVariableId: vuzirVariableId(value.id),
        targetVariableName: target?.name ?? '',
        targetVariableSetId: home ? vuzirCollectionId(home.id) : '',
        targetVariableSetName: home?.name ?? '',
      }
    }
    if (type === 'STRING' || type === 'BOOLEAN') extensions[KIND] = type.toLowerCase()
    insertToken(root, pathOf(name), {
      $type: dtcgType(type),
      $value: json,
      ...(description && { $description: description }),
      $extensions: extensions,
    })
  }
  const name = collection.modes.find(({ id }) => id === modeId)?.name ?? FIRST_MODE
  root.$extensions = { [MODE_NAME]: name }
  return { text: `${JSON.stringify(root, null, 2)}\n`, left }
}
