import { annotationHitBoxes, setAnnotationView } from '../chrome/annotations.ts'
import { visibleMeasurements } from '../chrome/measurements.ts'
import { interactionRef, sameInteraction } from '../commands/prototype-links.ts'
import type { EngineInstance } from '../instance.ts'
import type { CallTable } from './run-call.ts'

/** Engine calls for overlays on the canvas, such as safe areas, boards and annotations, and for memory usage. */
export const overlayCalls = {
  setSafeAreas(engine, areas) {
    engine.safeAreas = areas
    engine.redraw()
  },
  setBoard(engine, grids) {
    engine.board = grids
    engine.redraw()
  },
  setPrototypeSelection(engine, link) {
    const layer = link && engine.doc.layer(link.node)
    const ref = layer ? interactionRef(layer, link.index) : null
    // if the user selected a single arrow of this interaction on the canvas, keep that arrow selected
    if (!sameInteraction(engine.link, ref)) engine.link = ref
    engine.redraw()
  },
  setAnnotationView: (engine, shown, dev) => setAnnotationView(engine, { shown, dev }),
  setAnnotationFilter: (engine, category) => setAnnotationView(engine, { category }),
  devInfo: (engine) => ({
    hits: { annotations: annotationHitBoxes(engine).map(({ ref, index, dot }) => ({ ref, index, dot })) },
    measurements: visibleMeasurements(engine).map(({ id, value, text }) => ({ id, value, text })),
  }),
  takeBoardDrop(engine) {
    const drop = engine.boardDrop
    engine.boardDrop = null
    return drop
  },
  memoryBytes: (engine) => canvasKitHeapSize(engine) + documentBytes(engine),
  heapUsed: (engine) => documentBytes(engine) + (engine.canvas ? engine.canvas.usedBytes() : 0),
} satisfies CallTable

/** Average memory of a node: its record and its entry in the tree. */
const NODE_BYTES = 900

function documentBytes(engine: EngineInstance): number {
  return engine.doc.size * NODE_BYTES + engine.doc.blobBytes
}

function canvasKitHeapSize(engine: EngineInstance): number {
  return engine.canvas ? (engine.kit as unknown as { HEAPU8: Uint8Array }).HEAPU8.length : 0
}
