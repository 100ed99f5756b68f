import { type Engine, type NodeRecord, OK } from '../../../../engine/index.ts'
import { deepEqual } from '../../../shared/document/index.ts'
import { isIdInsideInstance, isInstance } from '../../../shared/document/layer-kinds.ts'
import { tracksOf } from '../../../shared/geometry/grid-tracks.ts'
import {
  type ConversionCounts,
  NOTHING_CONVERTED,
  type PlainDocument,
} from '../../../shared/store/plain-documents.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { viewDocument } from '../sides/document-view.ts'

/** Replaces artwork that other programs don't support with layers that look the same in those programs. */

type EditingEngine = Pick<
  Engine,
  | 'pages'
  | 'readNodes'
  | 'readNode'
  | 'componentInfo'
  | 'runCommand'
  | 'setProps'
  | 'setCurrentPage'
  | 'exportNodes'
>

const ARTWORK_FIELDS = [
  ...['strokeBrush', 'textPathStart', 'stackMode', 'locked'],
  ...['gridColumns', 'gridRows', 'gridColumnSizes', 'gridRowSizes'],
]

const hasSizedGrid = (node: NodeRecord) =>
  node.stackMode === 'GRID' &&
  (['columns', 'rows'] as const).some((axis) =>
    tracksOf(node, axis).some(({ sizing }) => sizing.type !== 'FLEX' || sizing.value !== 1),
  )

/**
 * Returns the layers with unsupported artwork, grouped by page. `shown` contains the layers inside instances. Their
 * artwork can only be replaced in the component.
 */
function findUnsupportedArtwork(engine: Pick<EditingEngine, 'pages' | 'readNodes'>) {
  return engine.pages().flatMap(({ guid: page }) => {
    const nodes = engine.readNodes([page], { fields: ARTWORK_FIELDS, subtree: true, rough: true })
    const own = nodes.filter(({ guid }) => !isIdInsideInstance(guid))
    const idsOf = (layers: NodeRecord[]) => layers.map(({ guid }) => guid)
    const isPath = ({ type, textPathStart }: NodeRecord) => type === 'TEXT_PATH' && textPathStart
    const found = {
      page,
      brushes: idsOf(own.filter(({ strokeBrush }) => strokeBrush)),
      paths: idsOf(own.filter(isPath)),
      grids: idsOf(own.filter((node) => hasSizedGrid(node) && !isInstance(node))),
      shown: nodes.filter((node) =>
        isIdInsideInstance(node.guid)
          ? node.strokeBrush || isPath(node) || hasSizedGrid(node)
          : isInstance(node) && hasSizedGrid(node),
      ),
    }
    const { brushes, paths, grids, shown } = found
    return brushes.length + paths.length + grids.length + shown.length > 0 ? [found] : []
  })
}

/** Fields that may differ between a layer in an instance and its component without changing how the artwork looks. */
const FIELDS_THAT_MAY_DIFFER: ReadonlySet<string> = new Set([
  'guid',
  'parentIndex',
  'childIds',
  'derived',
  'name',
  'transform',
  'visible',
])

/** Whether a layer inside an instance looks like its component's layer, with all its children in the same positions. */
function matchesSourceLayer(engine: EditingEngine, instanceLayerId: string, sourceLayerId: string): boolean {
  const [here, there] = engine.readNodes([instanceLayerId, sourceLayerId], { childIds: true }) as [
    NodeRecord,
    NodeRecord?,
  ]
  if (!there) return false
  const boxesOf = ({ childIds = [] }: NodeRecord) =>
    engine
      .readNodes(childIds, { fields: ['transform', 'size'] })
      .map(({ transform, size }) => [transform, size])
  if (hasSizedGrid(here)) return deepEqual(here.size, there.size) && deepEqual(boxesOf(here), boxesOf(there))
  return Object.keys({ ...here, ...there }).every(
    (field) => FIELDS_THAT_MAY_DIFFER.has(field) || deepEqual(here[field as never], there[field as never]),
  )
}

/**
 * Returns the instances that have to be detached before the artwork in their component is replaced, because they would
 * look wrong afterwards. These instances show the artwork in another size, style or text, or their component can't be
 * changed in this file.
 */
function findInstancesToDetach(engine: EditingEngine): { page: string; refs: string[] }[] {
  const found = findUnsupportedArtwork(engine)
  const turned = new Set(found.flatMap(({ brushes, paths, grids }) => [...brushes, ...paths, ...grids]))
  return found.flatMap(({ page, shown }) => {
    const refs = shown.flatMap(({ guid }) => {
      const { source, holder = guid, main } = engine.componentInfo(guid) ?? {}
      const origin = isIdInsideInstance(guid) ? source : main?.ref
      return origin && turned.has(origin) && matchesSourceLayer(engine, guid, origin) ? [] : holder
    })
    return refs.length > 0 ? [{ page, refs: [...new Set(refs)] }] : []
  })
}

/** How many levels of instances inside instances are detached. */
const MAX_NESTED_INSTANCES = 16

/**
 * Waits until the glyphs of a text are loaded, for at most 10 s. Without them the text would turn into an empty
 * outline.
 */
async function waitForGlyphs(engine: EditingEngine, id: string) {
  const until = Date.now() + 10_000
  while (engine.exportNodes([id], { imageType: 'SVG' }).status === 'busy' && Date.now() < until)
    await new Promise((next) => setTimeout(next, 50))
}

/**
 * Replaces brush strokes and text on paths with outlines. Replaces grids whose rows or columns have their own sizes
 * with layers at fixed positions. Returns how many of each were replaced.
 */
export async function replaceUnsupportedArtwork(engine: EditingEngine): Promise<ConversionCounts> {
  const turned = { ...NOTHING_CONVERTED }
  // a detached instance can contain further instances that have to be detached, too
  for (let depth = 0; depth < MAX_NESTED_INSTANCES; depth++) {
    const instances = findInstancesToDetach(engine)
    if (instances.length === 0) break
    for (const { page, refs } of instances) {
      engine.setCurrentPage(page)
      engine.runCommand('DETACH_INSTANCE', { refs })
    }
  }
  for (const { page, brushes, paths, grids } of findUnsupportedArtwork(engine)) {
    engine.setCurrentPage(page)
    const unlock = (id: string) => {
      if (engine.readNode(id, { fields: ['locked'] })?.locked) engine.setProps([id], { locked: false })
    }
    for (const id of grids) if (engine.setProps([id], { stackMode: 'NONE' }) === OK) turned.grids++
    for (const [kind, ids, command] of [
      ['paths', paths, 'FLATTEN'],
      ['brushes', brushes, 'OUTLINE_STROKE'],
    ] as const)
      for (const id of ids) {
        unlock(id)
        if (kind === 'paths') await waitForGlyphs(engine, id)
        if (engine.runCommand(command, { refs: [id] }).status === OK) turned[kind]++
      }
  }
  return turned
}

/** Returns a copy of the open document in which artwork that other programs don't support is replaced. */
async function createCompatibleDocument(ed: EditorController): Promise<PlainDocument> {
  const { engine } = ed
  if (findUnsupportedArtwork(engine).length === 0) return { document: null, turned: NOTHING_CONVERTED }
  // includes the glyphs of texts, so that texts look the same even if their font is missing on this device
  const bytes = engine.encodeDocumentKiwi({ derived: true })
  const side = await viewDocument(
    (hash) => ed.images.bytes(hash),
    (other) => other.loadKiwi(bytes),
  )
  try {
    const turned = await replaceUnsupportedArtwork(side.engine)
    return { document: side.engine.encodeDocumentKiwi({ derived: true }), turned }
  } finally {
    side.end()
  }
}

/**
 * Passes a version of the document without unsupported artwork to the store, which writes the next local copy of the
 * file from it. Never throws: if this fails, the artwork is only missing in the local copy.
 */
export async function storeCompatibleDocument(ed: EditorController): Promise<ConversionCounts> {
  const { fileKey } = ed.source
  if (!fileKey) return NOTHING_CONVERTED
  try {
    const plain = await createCompatibleDocument(ed)
    await getStoreClient().files.givePlainDocument(fileKey, plain)
    return plain.turned
  } catch (error) {
    console.warn('editor: the copy loses artwork', error)
    return NOTHING_CONVERTED
  }
}
