import { boxContains, invert, transformPoint } from '../../src/shared/geometry/matrix.ts'
import { readStoredLink } from '../../src/shared/links.ts'
import { type PrototypeAction, parseGuid } from '../../src/shared/schema/index.ts'
import type { Layer, Vector } from '../layer.ts'
import { linkBoxesOf } from '../text/texts.ts'
import type { PrototypeRun } from './run.ts'
import { screenContaining } from './screens.ts'

/** Returns the action for a link in a text at the given point, or null if there is none. */
export function linkActionAt(run: PrototypeRun, layer: Layer, canvasPoint: Vector): PrototypeAction | null {
  const words = layer.get('type') === 'TEXT' ? linkBoxesOf(layer) : []
  const matrix = words.length > 0 && run.layerToCanvas(layer)
  if (!matrix) return null
  const point = { ...transformPoint(invert(matrix), canvasPoint.x, canvasPoint.y), width: 0, height: 0 }
  const { doc } = run.it
  const { address, key, others } = doc.file
  const target = readStoredLink(words.find((box) => boxContains(box, point))?.link, [key, address, ...others])
  // open the link in a new tab, so that the presentation stays open
  if (target?.kind === 'url')
    return { connectionType: 'URL', connectionURL: target.url, openUrlInNewTab: true }
  const node = target && !target.fileKey ? doc.node(parseGuid(target.nodeId)) : null
  const design = node?.page === run.page ? screenContaining(node) : null
  if (!node || !design) return null
  const isHere = node !== design && run.visibleScreenOf(layer)?.id === design.key
  return {
    connectionType: 'INTERNAL_NODE',
    navigationType: isHere ? 'SCROLL_TO' : 'NAVIGATE',
    transitionNodeID: node.guid,
  }
}
