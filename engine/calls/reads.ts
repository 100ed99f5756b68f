/*
 * Answers the engine calls that read layers, pages, the selection, the camera and statistics,
 * along with a few small calls that do pending layout work in slices. Reads that depend on layout
 * first complete it around the layer, then update the derived state, and only then build records
 * or boxes. The layers panel can load a page's whole tree or ask for the changes since a version,
 * so it has to keep the version of its last answer. Facets and the outline are packed into number
 * arrays instead of one object per layer.
 */
import { DEFAULT_PAGE_COLOR } from '../../src/shared/document/index.ts'
import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import { extendBox } from '../../src/shared/geometry/matrix.ts'
import { prepareDerivedFields } from '../doc/derived-fields.ts'
import { boundingBoxOnPage, pageOf } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import {
  ANY_FIELD,
  type EngineStats,
  type LayerChanges,
  type LayerOutline,
  type NodeRecord,
  OUTLINE_FLAGS,
  type PageRow,
} from '../engine.ts'
import { hooks } from '../hooks.ts'
import { uncoveredCanvasBox } from '../input/camera.ts'
import { visibleLayersAt } from '../input/pick-layers.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { contrastingFillAt } from '../text/default-fill.ts'
import { textStats } from '../text/texts.ts'
import { workCounts } from '../work-counts.ts'
import { FACETS, writeFieldColumns } from './field-rows.ts'
import { lastReportedRecord, readResolvedRecord, readStoredFields } from './page-records.ts'
import type { CallTable } from './run-call.ts'

/**
 * Returns the rows that the layers panel shows for a changed layer. For an instance, this includes rows for its inner
 * layers: for all of them if the list may have changed (`hasChildListChanged`), otherwise only for the inner layers
 * that the user interface has read before.
 */
function readChangedRows(engine: EngineInstance, node: DocNode, hasChildListChanged: boolean): NodeRecord[] {
  const rows = [readResolvedRecord(node, ROW_FIELDS, true)]
  if (node.type !== 'INSTANCE') return rows
  // Goes depth first, so a parent's row comes before the rows of its children.
  const add = (layer: Layer) => {
    rows.push(readResolvedRecord(layer, ROW_FIELDS, true))
    for (const child of layer.children) add(child)
  }
  if (hasChildListChanged) for (const child of node.children) add(child)
  else
    for (const layer of engine.layers([...hooks.trackedInnerLayers(node)]))
      rows.push(readResolvedRecord(layer, ROW_FIELDS, true))
  return rows
}

/** Fields that determine a layer's position in the layers panel. None of them needs layout. */
const STRUCTURE_FIELDS = ['parentIndex', 'resizeToFit', 'isStateGroup', 'stackMode']

/** Fields that a row of the layers panel shows. */
const ROW_FIELDS = [
  'name',
  'parentIndex',
  'visible',
  'locked',
  'resizeToFit',
  'isStateGroup',
  'stackMode',
  'stackWrap',
  'stackPositioning',
  'booleanOperation',
  'mask',
  'isSlot',
  'fillPaints',
  'size',
]

export const readCalls = {
  readNode(engine, layerId, options = {}) {
    // An id without a layer gives null. If `options.fields` is absent, null is passed on, which
    // asks for the whole record.
    const layer = layOutAndGetLayer(engine, layerId)
    return layer && readResolvedRecord(layer, options.fields ?? null, !!options.childIds)
  },

  // Returns records in the order of `layerIds`, each followed by its descendants if `subtree` is
  // set. Ids without a layer are skipped and repeated ones give a single row, so match rows by
  // their id, not by position. `limit` caps the total number of rows, descendants included.
  readNodes(
    engine,
    layerIds,
    {
      fields,
      childIds = false,
      subtree = false,
      visibleOnly = false,
      rough = false,
      glance = false,
      limit,
      reread,
    } = {},
  ) {
    const rows: NodeRecord[] = []
    const seen = new Set<string>()
    const room = limit ?? Number.POSITIVE_INFINITY
    const add = (layer: Layer) => {
      // A layer that was already added isn't walked again. If a frame and its child are both asked
      // for with `subtree`, the child appears once, below the frame.
      if (rows.length >= room || seen.has(layer.id)) return
      seen.add(layer.id)
      rows.push(
        glance
          ? readStoredFields(layer, fields ?? null)
          : readResolvedRecord(layer, fields ?? null, childIds, reread?.changed),
      )
      // `visibleOnly` leaves out hidden descendants and everything below them, but a hidden layer
      // that was asked for by its id still gets its own row.
      if (!subtree || (visibleOnly && !layer.get('visible'))) return
      for (const child of layer.children) if (!visibleOnly || child.get('visible')) add(child)
    }
    // Runs before the loop so that `rough` reads, which skip the layout below, also start from
    // updated derived state.
    engine.updateDerivedState()
    // The index is needed because `reread.known` runs parallel to `layerIds`: `known[at]` is the
    // record that the caller holds for `layerIds[at]`.
    for (let at = 0; at < layerIds.length; at++) {
      const layer = engine.doc.layer(layerIds[at] as string)
      if (!layer) continue
      // the caller doesn't have the latest record that was returned for this layer, so any field may have changed since
      if (reread && lastReportedRecord(layer) !== reread.known[at]) reread.changed.add(ANY_FIELD)
      // Completing the layout can leave the engine out of date, hence the second check. A page
      // read with `subtree` is laid out as a whole, because its descendants are about to be read
      // too.
      if (!rough) {
        engine.completeLayoutAround(layer)
        if (!engine.isUpToDate) engine.updateDerivedState()
        if (subtree && layer.node.type === 'CANVAS') engine.layOutPage(layer.node)
      }
      add(layer)
    }
    return rows
  },

  readFacets(engine, layerIds, facetNames) {
    // Without layers this is an empty list, and without facets it is one null per layer. Neither
    // case uses the packed form below.
    if (!layerIds.length || !facetNames.length) return layerIds.map(() => null)
    // return one row of numbers per layer, which the user interface decodes
    const asked = [...new Set(facetNames)]
      .map((name) => ({ name, ...FACETS[name] }))
      .sort((a, b) => a.id - b.id)
    // The sum starts at 1 because the first column tells whether the layer was found. Two facets
    // with 2 and 3 slots give a width of 6, so the row of the layer at index 2 starts at 12.
    const width = asked.reduce((sum, { slots }) => sum + slots.length, 1)
    const rows = new Float64Array(layerIds.length * width)
    for (const [i, ref] of layerIds.entries()) {
      const layer = layOutAndGetLayer(engine, ref)
      // The array starts out filled with zeros, so a layer that isn't found keeps 0 in its first
      // column and the later rows stay in place.
      if (!layer) continue
      let at = i * width
      rows[at++] = 1
      for (const { slots } of asked) {
        writeFieldColumns(layer, slots, rows, at)
        at += slots.length
      }
    }
    // `asked` names the facets in column order, which is sorted by id and free of duplicates. It
    // can differ from `facetNames`, so columns must be located with this list.
    return { rows, width, asked: asked.map(({ name }) => name) } as never
  },

  pages: (engine) =>
    engine.doc.pages.map((page): PageRow => {
      const rec = page.rec
      return {
        guid: page.key,
        name: rec.name ?? '',
        backgroundColor: rec.backgroundColor ?? DEFAULT_PAGE_COLOR,
        backgroundOpacity: rec.backgroundOpacity ?? 1,
        backgroundEnabled: rec.backgroundEnabled ?? true,
      }
    }),

  // The selection is copied, so the answer stays as it is when the selection changes later.
  getSelection: (engine) => ({ pageId: engine.pageKey ?? '', refs: [...engine.selection] }),

  layerTree: (engine, pageId) => readLayerTreeRows(engine, pageId),
  // Returns what changed on a page since a version, or null if there is no such page. Pass the
  // returned `version` as `sinceVersion` next time.
  layerChanges(engine, pageId, sinceVersion): LayerChanges | null {
    const node = engine.doc.node(pageId)
    if (!node) return null
    const delta = engine.layerLog.since(node, sinceVersion)
    // Without a delta, the caller has to replace all its rows. That is why `removed` can be empty
    // here.
    if (!delta)
      return {
        full: true,
        version: engine.layerLog.version,
        // computed only when read, as some lists load their rows separately
        get nodes() {
          // Each access walks the page again, so read `nodes` once and keep the result.
          return readLayerTreeRows(engine, pageId)
        },
        removed: [],
      }
    // Each entry of `delta.changed` pairs a layer with whether its child list may have changed. An
    // instance can add several rows.
    return {
      full: false,
      version: engine.layerLog.version,
      nodes: [...delta.changed].flatMap(([each, listed]) => readChangedRows(engine, each, listed)),
      removed: delta.removed,
    }
  },
  layerRows(engine, pageId, layerIds) {
    engine.updateDerivedState()
    // Layers that are missing or on another page are dropped, so there can be fewer rows than ids.
    // No layout is completed here, because the structure fields don't depend on it.
    const layers = engine.layers(layerIds).filter((layer) => pageOf(layer)?.key === pageId)
    return {
      version: engine.layerLog.version,
      nodes: layers.map((layer) => readResolvedRecord(layer, STRUCTURE_FIELDS, true)),
    }
  },
  // Packs a page's layer tree into parallel columns: the same index in `ids`, `parents` and
  // `kinds` describes one layer. `parents` holds row indexes, with -1 for the page. A parent's row
  // always comes before those of its children, so one forward pass can rebuild the tree.
  layerOutline(engine, pageId): LayerOutline | null {
    const node = pageId === undefined ? engine.page : engine.doc.node(pageId)
    if (!node) return null
    engine.updateDerivedState()
    const ids: string[] = []
    const parents: number[] = []
    const kinds: number[] = []
    const types: string[] = []
    const typeIndex = new Map<string, number>()
    const add = (layer: Layer, parent: number): number => {
      const { rec } = layer.node
      // most layers look exactly as their record says, so read their fields directly from it
      const plain = !layer.containingInstance && rec.type !== 'INSTANCE' && !rec.isSlotContent
      const type = plain ? layer.node.type : layer.get('type')
      // Types are numbered in the order in which they first appear, and `types` translates the
      // numbers back.
      let index = typeIndex.get(type)
      if (index === undefined) {
        typeIndex.set(type, (index = types.length))
        types.push(type)
      }
      let flags = 0
      if (layer.containingInstance) flags |= OUTLINE_FLAGS.derived
      if (isAutoLayoutMode(plain ? rec.stackMode : layer.get('stackMode'))) flags |= OUTLINE_FLAGS.flow
      if (type === 'FRAME') {
        const of = (field: 'resizeToFit' | 'isStateGroup' | 'isSlot' | 'isSlotContent') =>
          plain ? rec[field] : layer.get(field)
        if (of('resizeToFit')) flags |= OUTLINE_FLAGS.group
        if (of('isStateGroup')) flags |= OUTLINE_FLAGS.stateGroup
        if (of('isSlot') || of('isSlotContent')) flags |= OUTLINE_FLAGS.slotHost
      }
      ids.push(layer.id)
      parents.push(parent)
      // The low 8 bits hold the type index and the higher bits the flags, so the index must stay
      // below 256. For example, index 3 with flags 5 gives 3 + 1280 = 1283.
      kinds.push(index | (flags << 8))
      return ids.length - 1
    }
    const addShown = (layer: Layer, parent: number) => {
      const at = add(layer, parent)
      for (const child of layer.children) addShown(child, at)
    }
    // the first row is the page itself, and its children are the top-level layers
    addShown(node, -1)
    return {
      version: engine.layerLog.version,
      ids,
      parents: Int32Array.from(parents),
      kinds: Int32Array.from(kinds),
      types,
    }
  },

  hitTest(engine, x, y) {
    // Dividing by the zoom converts 2 screen pixels to page units, which is 0.5 at zoom 4.
    return visibleLayersAt(engine, engine.toPage(x, y), 2 / engine.camera.zoom).map((layer) => layer.id)
  },
  screenToWorld: (engine, x, y) => engine.toPage(x, y),
  getCamera: (engine) => ({ ...engine.camera }),
  inkAt: (engine, at) =>
    contrastingFillAt(engine, at)[0]!.color as { r: number; g: number; b: number; a: number },
  viewCenter(engine) {
    const { x, y, width, height } = uncoveredCanvasBox(engine)
    return engine.toPage(x + width / 2, y + height / 2)
  },
  // Returns the uncovered part of the canvas in page units, or null while the viewport has no
  // width. The bottom bar is measured in screen pixels, so it is subtracted before dividing: 600
  // high with a bar of 40 at zoom 2 gives 280.
  viewBox(engine) {
    if (!engine.viewport.width) return null
    const { x, y, width, height } = uncoveredCanvasBox(engine)
    const { zoom } = engine.camera
    return { ...engine.toPage(x, y), width: width / zoom, height: (height - engine.bottomBar) / zoom }
  },

  idle: (engine) => !engine.busy,
  undoState: (engine) => engine.undoState(),
  undoAt: (engine) => engine.steps.undoAt,
  newGuid(engine) {
    const { sessionID, localID } = engine.doc.newGuid()
    return `${sessionID}:${localID}`
  },
  blob: (engine, index) => engine.doc.blob(index),

  // Returns the box around all the layers that exist, or null if none of them does.
  pageBox(engine, layerIds) {
    let box: Box | null = null
    for (const ref of layerIds) {
      const layer = layOutAndGetLayer(engine, ref)
      if (layer) box = extendBox(box, boundingBoxOnPage(layer))
    }
    return box
  },
  // Lists the layers with image paints, hidden ones included. The page's own paints aren't
  // searched, as the walk starts at its top-level layers.
  images(engine, pageId) {
    const node = pageId === undefined ? engine.page : engine.doc.node(pageId)
    if (!node) return []
    const found: { ref: string; hashes: string[] }[] = []
    const visit = (layer: Layer) => {
      // Hashes aren't deduplicated: an image used in both the fill and the stroke is listed twice.
      const hashes = [...layer.get('fillPaints'), ...layer.get('strokePaints')].flatMap((paint) =>
        paint.type === 'IMAGE' && paint.image?.hash ? [bytesToHex(paint.image.hash)] : [],
      )
      if (hashes.length) found.push({ ref: layer.id, hashes })
      for (const child of layer.children) visit(child)
    }
    for (const layer of node.nodes) visit(layer)
    return found
  },

  // The zeros are defaults that the later spreads override. Without a canvas, the last spread adds
  // nothing.
  stats: (engine): EngineStats => ({
    gfx: 'none',
    nodes: engine.doc.size,
    frame: 0,
    layers: 0,
    pictures: 0,
    tiles: 0,
    objects: 0,
    ...workCounts,
    ...textStats(),
    ...hooks.countSharedLayers(engine.doc),
    ...engine.canvas?.stats(),
  }),
  takeLacking: (engine) => engine.doc.takeNewMissingIds(),
  // Does pending work for roughly `maxMs` and returns whether to call again. An active player
  // takes the whole slice, so page layout waits until it stops.
  deriveNext(engine, maxMs) {
    const until = performance.now() + maxMs
    if (engine.player?.active) return engine.player.prepareNext(until)
    for (const page of engine.pagesWithoutLayout()) {
      // The time is checked only between pages, so a single large page can exceed the limit.
      if (performance.now() >= until) return true
      engine.preparePageLayout(page)
      engine.updateDerivedState()
    }
    if (engine.hasPendingLayout) engine.continuePendingLayout(until)
    // Derived fields are prepared only once no layout is pending, because `||` stops at the first
    // true value.
    return engine.hasPendingLayout || prepareDerivedFields(engine.doc, until)
  },
  setPartial(engine, { subset }) {
    engine.doc.isSubset = subset
  },
} satisfies CallTable

/** Returns a layer with its layout completed, even if its page was never shown. */
function layOutAndGetLayer(engine: EngineInstance, layerId: string): Layer | null {
  const layer = engine.doc.layer(layerId)
  if (!layer) return null
  engine.completeLayoutAround(layer)
  engine.updateDerivedState()
  return layer
}

/**
 * Lays out the whole page first, since the rows include `size`. The page itself is the first row,
 * and an unknown page gives an empty list.
 */
function readLayerTreeRows(engine: EngineInstance, pageId: string | undefined): NodeRecord[] {
  const node = pageId === undefined ? engine.page : engine.doc.node(pageId)
  if (!node) return []
  engine.layOutPage(node)
  const rows: NodeRecord[] = []
  const visit = (layer: Layer) => {
    rows.push(readResolvedRecord(layer, ROW_FIELDS, true))
    for (const child of layer.children) visit(child)
  }
  visit(node)
  return rows
}

/**
 * Pads each byte to two digits, so 1 and 255 give `01ff`. Without the padding, different bytes
 * could give the same text.
 */
export function bytesToHex(bytes: Uint8Array): string {
  let text = ''
  for (const byte of bytes) text += byte.toString(16).padStart(2, '0')
  return text
}
