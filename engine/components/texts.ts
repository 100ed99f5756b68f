import { isText } from '../../src/shared/document/kinds.ts'
import { type GUID, parseGuid } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import type { Body } from './body.ts'
import { bodyOfInstance } from './instances.ts'

/** Returns all texts that an instance shows, including those in nested instances, and their paths from the instance. */
export const textsInside = (instance: DocNode) => textsInLayerTree(bodyOfInstance(instance), [])

function* textsInLayerTree(
  body: Body | null,
  around: readonly string[],
): Iterable<{ layer: Layer; path(): GUID[] }> {
  for (const [key, sub] of body?.subs ?? []) {
    const { type } = sub.source
    if (isText(type)) yield { layer: sub, path: () => [...around, key].map(parseGuid) }
    else if (sub.isInstance) yield* textsInLayerTree(sub.inner, [...around, key])
  }
}
