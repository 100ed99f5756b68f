import type { Engine } from '../../../../../engine/index.ts'

const DEEPEST = 400

/**
 * Returns the page that contains a layer. For a page, it returns the page itself; null if the layer isn't on any page.
 */
export function pageOfLayer(engine: Pick<Engine, 'readNode'>, ref: string): string | null {
  let up: string | undefined = ref
  for (let depth = 0; up && depth < DEEPEST; depth++) {
    const node = engine.readNode(up, { fields: ['parentIndex'] })
    if (node?.type === 'CANVAS') return up
    up = node?.parentIndex?.guid
  }
  return null
}
