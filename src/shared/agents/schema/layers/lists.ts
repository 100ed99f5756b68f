import { applyPartialWrite } from '../../../document/partial-writes.ts'
import type { Layer } from '../../../properties/index.ts'
import { convertForAgents } from '../values.ts'
import { parseEffects, parseLayoutGuides } from './effects.ts'
import { describePaints, parsePaints } from './paints.ts'

const describeRecords = (type: string) => (values: readonly unknown[]) =>
  values.map((each) => convertForAgents(type, false, each))

const PAINTS = { type: 'Paint', tell: describePaints, parse: parsePaints }

/** How a layer's paints, effects and layout guides are described for agents, and how their input is parsed. */
const LISTS = {
  fillPaints: PAINTS,
  strokePaints: PAINTS,
  effects: { type: 'Effect', tell: describeRecords('Effect'), parse: parseEffects },
  layoutGrids: { type: 'LayoutGrid', tell: describeRecords('LayoutGrid'), parse: parseLayoutGuides },
}
export type ListField = keyof typeof LISTS
export const isListField = (field: string): field is ListField => Object.hasOwn(LISTS, field)

export const describeList = (field: ListField, values: readonly object[] = []): unknown[] =>
  LISTS[field].tell(values)

/**
 * Parses a list that an agent wrote, such as a layer's fills. Takes over everything from the layer's current list that
 * agents don't see, such as variables.
 */
export function parseAndMergeList(
  field: ListField,
  value: unknown,
  path: string,
  errors: string[],
  node: Layer,
): object[] | undefined {
  const { type, parse } = LISTS[field]
  const old: object[] = node[field] ?? []
  const given = parse(value, path, errors, old)
  const untouched = old.map((each) => parse(describeList(field, [each]), path, [], old)?.[0])
  return given && applyPartialWrite(type, old, untouched, given)
}
