import { type Engine, type NodeRecord, OK } from '../../../../engine/index.ts'
import { sameValue } from '../../../shared/document/index.ts'
import { isInner, isInstance } from '../../../shared/document/kinds.ts'
import { tracksOf } from '../../../shared/geometry/grid-tracks.ts'
import { NOTHING_TURNED, type PlainDocument, type Turned } from '../../../shared/store/turned.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { documentSide } from '../sides/side.ts'

/** What other programs can't keep as it is, as something that looks the same there. */

type Changing = Pick<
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

const FIELDS = [
  ...['strokeBrush', 'textPathStart', 'stackMode', 'locked'],
  ...['gridColumns', 'gridRows', 'gridColumnSizes', 'gridRowSizes'],
]

const hasSizedGrid = (node: NodeRecord) =>
  node.stackMode === 'GRID' &&
  (['columns', 'rows'] as const).some((axis) =>
    tracksOf(node, axis).some(({ sizing }) => sizing.type !== 'FLEX' || sizing.value !== 1),
  )

/** The layers that are concerned, by page. Those that instances show of a component are `shown`. */
function concerned(engine: Pick<Changing, 'pages' | 'readNodes'>) {
  return engine.pages().flatMap(({ guid: page }) => {
    const nodes = engine.readNodes([page], { fields: FIELDS, subtree: true, rough: true })
    const own = nodes.filter(({ guid }) => !isInner(guid))
    const idsOf = (layers: NodeRecord[]) => layers.map(({ guid }) => guid)
    const isPath = ({ type, textPathStart }: NodeRecord) => type === 'TEXT_PATH' && textPathStart
    const found = {
      page,
      brushes: idsOf(own.filter(({ strokeBrush }) => strokeBrush)),
      paths: idsOf(own.filter(isPath)),
      grids: idsOf(own.filter((node) => hasSizedGrid(node) && !isInstance(node))),
      shown: nodes.filter((node) =>
        isInner(node.guid)
          ? node.strokeBrush || isPath(node) || hasSizedGrid(node)
          : isInstance(node) && hasSizedGrid(node),
      ),
    }
    const { brushes, paths, grids, shown } = found
    return brushes.length + paths.length + grids.length + shown.length > 0 ? [found] : []
  })
}

/** What a layer may have of its own while it follows its component in everything that counts here. */
const OWN_FIELDS: ReadonlySet<string> = new Set([
  'guid',
  'parentIndex',
  'childIds',
  'derived',
  'name',
  'transform',
  'visible',
])

/** Whether a shown layer looks as its component's does, and has its layers in the same places. */
function isLike(engine: Changing, shown: string, source: string): boolean {
  const [here, there] = engine.readNodes([shown, source], { childIds: true }) as [NodeRecord, NodeRecord?]
  if (!there) return false
  const boxesOf = ({ childIds = [] }: NodeRecord) =>
    engine
      .readNodes(childIds, { fields: ['transform', 'size'] })
      .map(({ transform, size }) => [transform, size])
  if (hasSizedGrid(here)) return sameValue(here.size, there.size) && sameValue(boxesOf(here), boxesOf(there))
  return Object.keys({ ...here, ...there }).every(
    (field) => OWN_FIELDS.has(field) || sameValue(here[field as never], there[field as never]),
  )
}

/**
 * Instances that follow their component no longer once its artwork is turned into something else: they show another size
 * of it, another look or other words, or a component that can't be changed here.
 */
function apart(engine: Changing): { page: string; refs: string[] }[] {
  const found = concerned(engine)
  const turned = new Set(found.flatMap(({ brushes, paths, grids }) => [...brushes, ...paths, ...grids]))
  return found.flatMap(({ page, shown }) => {
    const refs = shown.flatMap(({ guid }) => {
      const { source, holder = guid, main } = engine.componentInfo(guid) ?? {}
      const origin = isInner(guid) ? source : main?.ref
      return origin && turned.has(origin) && isLike(engine, guid, origin) ? [] : holder
    })
    return refs.length > 0 ? [{ page, refs: [...new Set(refs)] }] : []
  })
}

/** Instances in instances. */
const MOST_NESTED = 16

/** Until a layer's letters are there: without them it would become nothing. */
async function drawn(engine: Changing, id: string) {
  const until = Date.now() + 10_000
  while (engine.exportNodes([id], { imageType: 'SVG' }).status === 'busy' && Date.now() < until)
    await new Promise((next) => setTimeout(next, 50))
}

/** Turns brush strokes and words on paths into outlines, and grids with sized tracks into layers in their places. */
export async function makePlain(engine: Changing): Promise<Turned> {
  const turned = { ...NOTHING_TURNED }
  // what lies in them may be instances again
  for (let depth = 0; depth < MOST_NESTED; depth++) {
    const instances = apart(engine)
    if (instances.length === 0) break
    for (const { page, refs } of instances) {
      engine.setCurrentPage(page)
      engine.runCommand('DETACH_INSTANCE', { refs })
    }
  }
  for (const { page, brushes, paths, grids } of concerned(engine)) {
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
        if (kind === 'paths') await drawn(engine, id)
        if (engine.runCommand(command, { refs: [id] }).status === OK) turned[kind]++
      }
  }
  return turned
}

/** The open document for programs that know less. */
async function plainDocument(ed: EditorController): Promise<PlainDocument> {
  const { engine } = ed
  if (concerned(engine).length === 0) return { document: null, turned: NOTHING_TURNED }
  // where a font is missing here, texts keep the letters that they came with
  const bytes = engine.encodeDocumentKiwi({ derived: true })
  const side = await documentSide(
    (hash) => ed.images.bytes(hash),
    (other) => other.loadKiwi(bytes),
  )
  try {
    const turned = await makePlain(side.engine)
    return { document: side.engine.encodeDocumentKiwi({ derived: true }), turned }
  } finally {
    side.end()
  }
}

/** Gives the store what the next local copy of the file is written from. Never fails: the copy has the rest anyway. */
export async function giveForCopy(ed: EditorController): Promise<Turned> {
  const { fileKey } = ed.source
  if (!fileKey) return NOTHING_TURNED
  try {
    const plain = await plainDocument(ed)
    await getStoreClient().files.givePlainDocument(fileKey, plain)
    return plain.turned
  } catch (error) {
    console.warn('editor: the copy loses artwork', error)
    return NOTHING_TURNED
  }
}
