import type { GuidText } from '../../schema/index.ts'

/** Which code component stands for a design component, for one code base. */
export interface CodeConnectMapping {
  fileKey: string
  nodeId: GuidText
  /** The code base: "React", "SwiftUI". A component has one mapping for each. */
  label: string
  language: string
  /** Where the code lives: a path or a link. */
  source: string | null
  component: string | null
  imports: string[]
  /** Whether its snippet may stand inside that of the component around it. */
  nestable: boolean
  instructions: string
  /** "cli" ones were published from a code base, with a template that writes the snippet. */
  origin: 'ui' | 'cli'
  template: string | null
  updatedBy: string
  updatedAt: number
}

/** What a person says of a component's code. */
export type NewMapping = Pick<
  CodeConnectMapping,
  'nodeId' | 'label' | 'source' | 'component' | 'instructions'
> &
  Partial<Pick<CodeConnectMapping, 'language' | 'imports' | 'nestable'>>

/** Where a layer's mappings are looked up; the most specific component first. */
export interface CodeConnectTarget {
  fileKey: string
  nodeIds: GuidText[]
}

export const keyOf = ({ fileKey, nodeId, label }: CodeConnectMapping): string =>
  `${fileKey}|${nodeId}|${label}`

/** One for each label: that of the component itself before that of its set. */
export function mappingsFor(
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

/** What a published template says of itself in its first line. */
export function batchOf(template: string): unknown {
  const [first] = template.split(/\r?\n/, 1)
  const json = /^\s*var __codeConnectBatch = (.*);\s*$/.exec(first)?.[1]
  if (json === undefined) return undefined
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
