import type { GuidText } from '../../schema/index.ts'

/** Connects a component of the design with the component in code that implements it. */
export interface CodeConnectMapping {
  fileKey: string
  nodeId: GuidText
  /** Name of the code base, such as "React" or "SwiftUI". A component can have one mapping for each. */
  label: string
  language: string
  /** Path or URL of the component's source code. */
  source: string | null
  component: string | null
  imports: string[]
  /** Whether the component's code may be inserted into the code of a component that contains it. */
  nestable: boolean
  instructions: string
  /**
   * "ui" for mappings that users entered. "cli" for those published from a code base, which have a template that writes
   * the code.
   */
  origin: 'ui' | 'cli'
  template: string | null
  updatedBy: string
  updatedAt: number
}

/** The data that a user enters to create a mapping. */
export type NewMapping = Pick<
  CodeConnectMapping,
  'nodeId' | 'label' | 'source' | 'component' | 'instructions'
> &
  Partial<Pick<CodeConnectMapping, 'language' | 'imports' | 'nestable'>>

/**
 * The components whose mappings apply to a layer. The most specific one comes first, for example a variant before its
 * component set.
 */
export interface CodeConnectTarget {
  fileKey: string
  nodeIds: GuidText[]
}

export const mappingKey = ({ fileKey, nodeId, label }: CodeConnectMapping): string =>
  `${fileKey}|${nodeId}|${label}`

/**
 * Returns one mapping for each label, such as "React". Mappings of the component itself take precedence over those of
 * its component set.
 */
export function findMappingPerLabel(
  mappings: readonly CodeConnectMapping[],
  { nodeIds }: Pick<CodeConnectTarget, 'nodeIds'>,
): CodeConnectMapping[] {
  const found = new Map<string, CodeConnectMapping>()
  for (const id of nodeIds)
    for (const mapping of mappings)
      if (mapping.nodeId === id && !found.has(mapping.label)) found.set(mapping.label, mapping)
  return [...found.values()]
}

const LANGUAGES: Partial<Record<string, string>> = {
  react: 'tsx',
  storybook: 'tsx',
  swiftui: 'swift',
  uikit: 'swift',
  compose: 'kotlin',
  'jetpack compose': 'kotlin',
  vue: 'vue',
  html: 'html',
  'web components': 'html',
  angular: 'html',
}
export const languageOfLabel = (label: string): string => LANGUAGES[label.trim().toLowerCase()] ?? 'raw'

/** Returns the data in the first line of a published template, or undefined if there is none. */
export function extractTemplateBatchData(template: string): unknown {
  const [first] = template.split(/\r?\n/, 1)
  const json = /^\s*var __codeConnectBatch = (.*);\s*$/.exec(first)?.[1]
  if (json === undefined) return undefined
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
