import type { Engine } from '../../../../../engine/index.ts'

const MAX_DEPTH = 400

/**
 * Returns the page that contains a layer. For a page, it returns the page itself; null if the layer isn't on any page.
 */
export function pageIdOfLayer(engine: Pick<Engine, 'readNode'>, layerId: string): string | null {
  let up: string | undefined = layerId
  for (let depth = 0; up && depth < MAX_DEPTH; depth++) {
    const node = engine.readNode(up, { fields: ['parentIndex'] })
    if (node?.type === 'CANVAS') return up
    up = node?.parentIndex?.guid
  }
  return null
}
