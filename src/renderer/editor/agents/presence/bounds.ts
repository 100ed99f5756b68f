import type { Engine } from '../../../../../engine/index.ts'

const DEEPEST = 400

/** The page that a layer lies on, or the page itself; null for what lies on none. */
export function pageOfLayer(engine: Pick<Engine, 'readNode'>, ref: string): string | null {
  let up: string | undefined = ref
  for (let depth = 0; up && depth < DEEPEST; depth++) {
    const node = engine.readNode(up, { fields: ['parentIndex'] })
    if (node?.type === 'CANVAS') return up
    up = node?.parentIndex?.guid
  }
  return null
}
