import { annotationHitBoxes, setAnnotationView } from '../chrome/annotations.ts'
import { visibleMeasurements } from '../chrome/measurements.ts'
import { interactionRef, sameInteraction } from '../commands/prototype-links.ts'
import type { EngineInstance } from '../instance.ts'
import type { CallTable } from './run-call.ts'

/** Calls for what pages show over the canvas, and for memory usage. */
export const overlayCalls = {
  setSafeAreas(it, areas) {
    it.safeAreas = areas
    it.redraw()
  },
  setBoard(it, grids) {
    it.board = grids
    it.redraw()
  },
  setPrototypeSelection(it, link) {
    const layer = link && it.doc.layer(link.node)
    const ref = layer ? interactionRef(layer, link.index) : null
    // an arrow that was clicked on the canvas stays selected when the panel opens its interaction
    if (!sameInteraction(it.link, ref)) it.link = ref
    it.redraw()
  },
  setAnnotationView: (it, shown, dev) => setAnnotationView(it, { shown, dev }),
  setAnnotationFilter: (it, category) => setAnnotationView(it, { category }),
  devInfo: (it) => ({
    hits: { annotations: annotationHitBoxes(it).map(({ ref, index, dot }) => ({ ref, index, dot })) },
    measurements: visibleMeasurements(it).map(({ id, value, text }) => ({ id, value, text })),
  }),
  takeBoardDrop(it) {
    const drop = it.boardDrop
    it.boardDrop = null
    return drop
  },
  memoryBytes: (it) => canvasKitHeapSize(it) + documentBytes(it),
  heapUsed: (it) => documentBytes(it) + (it.canvas ? it.canvas.usedBytes() : 0),
} satisfies CallTable

/** Average memory of a node: its record and its entry in the tree. */
const NODE_BYTES = 900

function documentBytes(engine: EngineInstance): number {
  return engine.doc.size * NODE_BYTES + engine.doc.blobBytes
}

function canvasKitHeapSize(engine: EngineInstance): number {
  return engine.canvas ? (engine.kit as unknown as { HEAPU8: Uint8Array }).HEAPU8.length : 0
}
