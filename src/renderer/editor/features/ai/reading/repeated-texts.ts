import type { LayerInfo } from './layers.ts'

/**
 * Describes the structure of a layer as a string, which is equal for repeated layers such as cards. The name of a text
 * is ignored if it follows the characters, because each copy may contain another text.
 */
const structureOf = ({ type, name, autoRename, children }: LayerInfo): string =>
  `${type}:${autoRename ? '' : name}(${children.map(structureOf).join(',')})`

const textPaths = ({ type, children }: LayerInfo, path: readonly number[] = []): (readonly number[])[] => [
  ...(type === 'TEXT' ? [path] : []),
  ...children.flatMap((child, i) => textPaths(child, [...path, i])),
]

const layerAtPath = (layer: LayerInfo | undefined, path: readonly number[]): LayerInfo | undefined =>
  path.reduce((found, i) => found?.children[i], layer)

/**
 * Returns groups of texts that are in the same position of repeated layers, such as the titles of all cards in a list.
 */
export function findCorrespondingTexts(roots: readonly LayerInfo[]): string[][] {
  const groups: string[][] = []
  const visit = (layers: readonly LayerInfo[]) => {
    const kinds = new Map<string, LayerInfo[]>()
    for (const layer of layers) {
      const kind = structureOf(layer)
      kinds.set(kind, [...(kinds.get(kind) ?? []), layer])
    }
    for (const alike of kinds.values()) {
      if (alike.length < 2) continue
      for (const path of textPaths(alike[0]!)) {
        const ids = alike.flatMap((layer) => layerAtPath(layer, path)?.id ?? [])
        if (ids.length > 1) groups.push(ids)
      }
    }
    for (const { children } of layers) visit(children)
  }
  visit(roots)
  return groups
}
