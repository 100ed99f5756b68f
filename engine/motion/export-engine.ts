import { loadPageFrom } from '../calls/writes.ts'
import type { DocNode } from '../doc/node.ts'
import { OK } from '../engine.ts'
import { EngineInstance } from '../instance.ts'
import { Pose } from './pose.ts'
import { timelineFrameOf } from './timeline.ts'

/**
 * A second engine with a copy of the page. Exports use it to draw a design at any time of its timeline, while the user
 * continues to edit in the first engine without being disturbed.
 */
interface ExportEngine {
  it: EngineInstance
  page: string
  /** The document's edit counter when the copy was made. An outdated copy is replaced. */
  edits: number
  /**
   * The export that uses this copy. All frames of an export show the document as it was at the start, however long the
   * export takes.
   */
  run: number | null
  timer: ReturnType<typeof setTimeout>
}

const UNUSED_MS = 5000
const exportEngines = new WeakMap<EngineInstance, ExportEngine[]>()

export const countExportEngines = (live: EngineInstance): number => exportEngines.get(live)?.length ?? 0

/**
 * Returns the engine for exports and the copy of the design in it. Creates this engine if needed. Returns null if there
 * is no design with this id.
 */
export function getOrCreateExportEngine(
  editedEngine: EngineInstance,
  rootId: string,
  exportId: number | null = null,
): { it: EngineInstance; design: DocNode; pose: Pose } | null {
  const all = exportEngines.get(editedEngine) ?? []
  exportEngines.set(editedEngine, all)
  const source = editedEngine.doc.node(rootId)
  const pinned = exportId === null ? undefined : all.find((one) => one.run === exportId)
  if (!pinned && (!source?.page || timelineFrameOf(source) !== source)) return null
  const page = pinned?.page ?? source!.page!.key
  editedEngine.updateDerivedState()
  const { edits } = editedEngine.doc
  let twin =
    pinned ??
    (exportId === null
      ? all.find((one) => one.run === null && one.page === page && one.edits === edits)
      : undefined)
  if (!twin) {
    if (exportId === null) removeExportEngines(editedEngine, (one) => one.run === null)
    const it = new EngineInstance(
      { sessionID: editedEngine.doc.sessionID, theme: editedEngine.theme, wire: 'kiwi' },
      editedEngine.kit,
    )
    if (loadPageFrom(it, editedEngine, page) !== OK) return null
    it.doc.animation = new Pose(it)
    twin = { it, page, edits, run: exportId, timer: setTimeout(() => {}, 0) }
    all.push(twin)
  }
  const { it, timer } = twin
  clearTimeout(timer)
  const own = twin
  if (exportId === null) {
    twin.timer = setTimeout(() => removeExportEngines(editedEngine, (one) => one === own), UNUSED_MS)
    // The timer must not keep tests and scripts in Node.js from ending.
    ;(twin.timer as { unref?(): void }).unref?.()
  }
  const design = it.doc.node(rootId)
  if (!design) return null
  it.completeLayoutAround(design)
  return { it, design, pose: it.doc.animation as Pose }
}

export const endExportRun = (live: EngineInstance, run: number) =>
  removeExportEngines(live, (one) => one.run === run)

function removeExportEngines(editedEngine: EngineInstance, shouldRemove: (twin: ExportEngine) => boolean) {
  const all = exportEngines.get(editedEngine)
  if (!all) return
  // Removes the entries in place, because callers hold a reference to the array.
  for (const twin of all.filter(shouldRemove)) {
    all.splice(all.indexOf(twin), 1)
    clearTimeout(twin.timer)
    twin.it.freeSharedLayers('all')
  }
}

/** Forwards the export engine's requests for images and fonts to the `target` engine, whose page can load them. */
export function forwardRequests(target: EngineInstance, exportEngine: EngineInstance) {
  for (const event of exportEngine.takeEvents())
    if (event.type === 'REQUEST_IMAGE' || event.type === 'REQUEST_FONT') target.emit(event)
}
