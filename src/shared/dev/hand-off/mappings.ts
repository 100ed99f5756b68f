/*
 * Validates and edits lists of mappings between components and code. Within a list, node ID and
 * label together identify a mapping, and both adding and removing rely on that pair. The functions
 * leave the given list untouched and return a new one, which the caller has to keep.
 */
import { isObject } from '../../json.ts'
import { StoreError } from '../../store/index.ts'
import { type CodeConnectMapping, languageOfLabel } from '../connect/mapping.ts'
import type { WriteContext } from './resources.ts'
import { toSingleLine, validateNodeId } from './validate.ts'

type Mappings = readonly CodeConnectMapping[]
const MOST_IMPORTS = 50

/**
 * Checks just the two fields that identify a mapping, not the others.
 */
export const isMapping = (value: unknown): value is CodeConnectMapping =>
  isObject(value) && typeof value.nodeId === 'string' && typeof value.label === 'string'

/** Validates a mapping (the code for a component) that a user entered, and shortens texts that are too long. */
export function parseMapping(value: unknown) {
  // Anything but an object counts as empty and fails at the label below.
  const given = isObject(value) ? value : {}
  const label = toSingleLine(given.label, 50)
  if (!label) throw new StoreError('invalid', 'a mapping has a label')
  const imports = Array.isArray(given.imports) ? given.imports : []
  // Fields are picked one by one, so a user can't set others, such as `origin`. Empty import lines
  // are dropped before the limit applies, and `nestable` is true unless it is exactly false.
  return {
    nodeId: validateNodeId(given.nodeId),
    label,
    language: toSingleLine(given.language, 50) ?? languageOfLabel(label),
    source: toSingleLine(given.source, 1000),
    component: toSingleLine(given.component, 200),
    imports: imports.flatMap((line) => toSingleLine(line, 1000) ?? []).slice(0, MOST_IMPORTS),
    nestable: given.nestable !== false,
    instructions: typeof given.instructions === 'string' ? given.instructions.slice(0, 5000) : '',
  }
}

export const sortMappings = (list: Mappings): CodeConnectMapping[] =>
  list.toSorted((a, b) => a.nodeId.localeCompare(b.nodeId) || a.label.localeCompare(b.label))

const without = (list: Mappings, { nodeId, label }: Pick<CodeConnectMapping, 'nodeId' | 'label'>) =>
  list.filter((each) => each.nodeId !== nodeId || each.label !== label)

/**
 * Adds the code for a component to the list of mappings. It replaces the component's earlier mapping with the same
 * label, such as "React".
 */
export function addOrReplaceMapping(
  mappings: Mappings,
  fileKey: string,
  value: unknown,
  { userId, now }: Pick<WriteContext, 'userId' | 'now'>,
): { list: CodeConnectMapping[]; mapping: CodeConnectMapping } {
  const mapping: CodeConnectMapping = {
    fileKey,
    ...parseMapping(value),
    origin: 'ui',
    template: null,
    updatedBy: userId,
    updatedAt: now,
  }
  // The new mapping goes to the end, also when it replaces one from the middle.
  return { list: [...without(mappings, mapping), mapping], mapping }
}

export function removeMapping(mappings: Mappings, nodeId: string, label: string): CodeConnectMapping[] {
  const left = without(mappings, { nodeId, label })
  // An unchanged length means that nothing matched.
  if (left.length === mappings.length) throw new StoreError('not-found', 'no such mapping')
  return left
}
