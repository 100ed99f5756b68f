import { type Engine, OK } from '../../../../engine/index.ts'
import { isInner } from '../../../shared/document/kinds.ts'
import { tracksOf } from '../../../shared/geometry/grid-tracks.ts'
import { NOTHING_TURNED, type PlainDocument, type Turned } from '../../../shared/store/turned.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { documentSide } from '../sides/side.ts'

/** What other programs can't keep as it is, as something that looks the same there. */

type Changing = Pick<
  Engine,
  'pages' | 'readNodes' | 'readNode' | 'runCommand' | 'setProps' | 'setCurrentPage' | 'exportNodes'
>

const FIELDS = [
  ...['strokeBrush', 'textPathStart', 'stackMode', 'locked'],
  ...['gridColumns', 'gridRows', 'gridColumnSizes', 'gridRowSizes'],
]

/** The layers that are concerned, by page. Layers of instances follow their components. */
function concerned(engine: Pick<Changing, 'pages' | 'readNodes'>) {
  return engine.pages().flatMap(({ guid: page }) => {
    const nodes = engine
      .readNodes([page], { fields: FIELDS, subtree: true, rough: true })
      .filter(({ guid }) => !isInner(guid))
    const having = (test: (node: (typeof nodes)[number]) => unknown) =>
      nodes.filter(test).map(({ guid }) => guid)
    const isSized = (node: (typeof nodes)[number]) =>
      (['columns', 'rows'] as const).some((axis) =>
        tracksOf(node, axis).some(({ sizing }) => sizing.type !== 'FLEX' || sizing.value !== 1),
      )
    const found = {
      page,
      brushes: having(({ strokeBrush }) => strokeBrush),
      paths: having(({ type, textPathStart }) => type === 'TEXT_PATH' && textPathStart),
      grids: having((node) => node.stackMode === 'GRID' && isSized(node)),
    }
    return found.brushes.length + found.paths.length + found.grids.length > 0 ? [found] : []
  })
}

/** Until a layer's letters are there: without them it would become nothing. */
async function drawn(engine: Changing, id: string) {
  const until = Date.now() + 10_000
  while (engine.exportNodes([id], { imageType: 'SVG' }).status === 'busy' && Date.now() < until)
    await new Promise((next) => setTimeout(next, 50))
}

/** Turns brush strokes and words on paths into outlines, and grids with sized tracks into layers in their places. */
export async function makePlain(engine: Changing): Promise<Turned> {
  const turned = { ...NOTHING_TURNED }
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
  const bytes = engine.encodeDocumentKiwi()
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
