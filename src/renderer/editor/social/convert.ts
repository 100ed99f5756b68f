import type { Brand } from '../../../shared/brands/records.ts'
import { IDENTITY_MATRIX, moveCornerTo } from '../../../shared/geometry/matrix.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import {
  BOARD,
  type ConversionPlan,
  type ConvertCandidates,
  type ConvertChoices,
  type ConvertInput,
  type ConvertNode,
  createPostData,
  findConvertibleFrames,
  parseConversionPlan,
  planConversion,
} from '../../../shared/social/index.ts'
import { showToast } from '../../design/index.ts'
import { openFileTab } from '../../files/open-file.ts'
import type { EditorController } from '../controller/controller.ts'
import { layerAndAncestors } from '../controller/geometry.ts'
import { isSocialFile, setMode } from '../controller/modes.ts'
import { perFileService } from '../file-services.ts'
import type { FileOperations } from '../source/document-source.ts'
import { canWritePosts, layerBounds } from './board.ts'
import { viewFittingBoard } from './board-camera.ts'
import { runCommandOrThrow } from './brand-library/run-or-throw.ts'
import { newStepRunner, readPost, type UndoStepRunner, writePost } from './post-data.ts'

/**
 * Converts a design file, or a copy of it, to a Social file, whose pages are boards. Frames that have the size of a
 * post become posts.
 */

const LABEL = 'Convert to Social file'
const FIELDS = ['name', 'size', 'transform']
const CONTAINER_TYPES = ['FRAME', 'SECTION']

function readNodesForConversion(
  { engine }: EditorController,
  parentId: string,
  withChildren: boolean,
): ConvertNode[] {
  const ids = engine.readNode(parentId, { fields: [], childIds: true })?.childIds ?? []
  const nodes = engine.readNodes(ids, { fields: FIELDS, childIds: true })
  return nodes.map(({ guid: id, type, name = '', childIds, ...node }) => ({
    id,
    name,
    type,
    ...layerBounds(node),
    ...(withChildren &&
      CONTAINER_TYPES.includes(type) &&
      childIds?.length && { children: readNodesForConversion({ engine } as EditorController, id, false) }),
  }))
}

/** Returns the page that contains the file's thumbnail, or null. New files have a separate page for it. */
export function findThumbnailPageId(ed: EditorController): string | null {
  const node = ed.engine.readNode('0:0', { fields: ['thumbnailInfo'] })?.thumbnailInfo?.nodeID
  if (!node) return null
  for (const up of layerAndAncestors(ed, node)) if (up.type === 'CANVAS') return up.guid
  return null
}

const readConvertInput = (ed: EditorController, brands: readonly Brand[]): ConvertInput => ({
  pages: ed.engine
    .pages()
    .map(({ guid: id, name }) => ({ id, name, nodes: readNodesForConversion(ed, id, true) })),
  thumbnailPageId: findThumbnailPageId(ed),
  brands,
})
export const findInEditor = (ed: EditorController, brands: readonly Brand[]): ConvertCandidates =>
  findConvertibleFrames(readConvertInput(ed, brands))

export const canConvertToSocial = (ed: EditorController): boolean =>
  !isSocialFile(ed) && ed.source.fileOps !== undefined && canWritePosts(ed)
export const canConvertInPlace = (ed: EditorController): boolean =>
  ed.source.fileOps?.canChangeKind() === true

/**
 * Moves the children of a container out of it, in front of the container. The first of them in reading order is at the
 * top. Returns whether the container is empty now.
 */
function moveChildrenOut(
  { engine }: EditorController,
  { id, children }: { id: string; children: readonly string[] },
) {
  const node = engine.readNode(id, { fields: ['parentIndex'], childIds: true })
  const parent = node?.parentIndex?.guid
  if (!node || !parent) return false
  const inside = node.childIds ?? []
  const planned = children.filter((child) => inside.includes(child))
  for (const child of [...planned, ...inside.filter((each) => !planned.includes(each))]) {
    const siblings = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
    engine.moveNodes([child], parent, siblings.indexOf(id) + 1)
  }
  return !engine.readNode(id, { fields: [], childIds: true })?.childIds?.length
}

/**
 * Applies a conversion plan as one undo step, and returns the number of posts. Missing layers are skipped and existing
 * posts are kept, so the same plan can safely be applied twice.
 */
function applyConversion(ed: EditorController, runStep: UndoStepRunner, plan: ConversionPlan): number {
  const { engine, store } = ed
  const isPage = (id: string) => engine.readNode(id, { fields: [] })?.type === 'CANVAS'
  return runStep(LABEL, () => {
    const pages = plan.pages.filter(({ pageId }) => isPage(pageId))
    let count = 0
    for (const { pageId, brandId, unwrap: containers, posts } of pages) {
      const empty = containers.filter((container) => moveChildrenOut(ed, container)).map(({ id }) => id)
      if (empty.length) runCommandOrThrow(ed, 'DELETE', { refs: empty })
      let x = 0
      for (const { id, formatId } of posts) {
        const node = engine.readNode(id, { fields: ['parentIndex', 'transform', 'size'] })
        if (node?.parentIndex?.guid !== pageId) continue
        count++
        if (readPost(ed, id)) continue
        writePost(ed, id, createPostData(formatId, { brandId }))
        if (!isSocialFile(ed)) continue
        // put all posts into one row, because the board's grids take them in that order
        const { transform = IDENTITY_MATRIX, size = { x: 0, y: 0 } } = node
        engine.setProps([id], { transform: moveCornerTo(transform, size, { x, y: 0 }) })
        x += layerBounds(node).width + BOARD.gap
      }
    }
    const gone = plan.removePages.filter(isPage)
    const staying = engine.pages().filter(({ guid }) => !gone.includes(guid))
    if (gone.length && staying.length) {
      const shown = pages.find(({ pageId }) => !gone.includes(pageId))?.pageId ?? staying[0]!.guid
      if (gone.includes(store.page)) engine.setCurrentPage(shown)
      for (const page of gone) runCommandOrThrow(ed, 'DELETE_PAGE', { page })
    }
    return count
  })
}

/** Fits the whole board into the view, with its headings. */
function showBoard(ed: EditorController): void {
  const view = viewFittingBoard(ed)
  if (view) ed.engine.centerOn(view.x, view.y, view.zoom)
}

const conversionStateOf = perFileService((_: EditorController) => ({ done: false }))

/**
 * Applies the conversion plan that is stored with the file, and returns the number of posts. A file has such a plan if
 * it is a copy made for a conversion, or if its conversion was interrupted. The plan is deleted when the result is
 * saved.
 */
export async function applyPendingConversion(ed: EditorController): Promise<number> {
  const plan = parseConversionPlan(ed.source.uiState?.socialConvert)
  const once = conversionStateOf(ed)
  if (!plan || once.done || !isSocialFile(ed) || !canWritePosts(ed)) return 0
  once.done = true
  if (!(await ed.whenFree())) return 0
  const count = applyConversion(ed, newStepRunner(ed), plan)
  const first = plan.pages.find(({ pageId }) => ed.engine.readNode(pageId, { fields: [] }))?.pageId
  if (first && first !== ed.store.page) ed.engine.setCurrentPage(first)
  showBoard(ed)
  if (count)
    showToast({ message: tp(count, 'Converted {n} design to a post', 'Converted {n} designs to posts') })
  await ed.source.flush()
  ed.source.setUiState?.({ socialConvert: null })
  return count
}

/**
 * Converts the file itself, not a copy. The plan is stored with the file until the end, so that an interrupted
 * conversion continues when the file is opened again.
 */
async function convertInPlace(
  ed: EditorController,
  fileOps: FileOperations,
  plan: ConversionPlan,
): Promise<boolean> {
  const { source } = ed
  if (!canConvertInPlace(ed) || !plan.pages.length) return false
  await source.saveVersion?.({ title: t('Before converting to Social file') })
  const keepPlan = (socialConvert: ConversionPlan | null) =>
    fileOps.setUiStateOf(fileOps.fileKey, { socialConvert })
  await keepPlan(plan)
  const back = () => {
    setMode(ed, 'design')
    return fileOps.setEditorType('design').then(() => keepPlan(null))
  }
  try {
    // change the type first: if that is refused, nothing else has changed
    await fileOps.setEditorType('buzz')
    if (!(await ed.whenFree())) {
      await back()
      return false
    }
    // switch to the board first, so that it arranges the posts in the same undo step
    setMode(ed, 'social')
    applyConversion(ed, newStepRunner(ed), plan)
  } catch (error) {
    await back().catch(() => {})
    throw error
  }
  showBoard(ed)
  await source.flush()
  await keepPlan(null)
  return true
}

/**
 * Converts the open file, or a copy of it. Returns the key of the Social file, or null if there was nothing to convert.
 */
export async function convertToSocialFile(
  ed: EditorController,
  candidates: ConvertCandidates,
  choices: ConvertChoices,
  mode: 'copy' | 'convert',
): Promise<string | null> {
  const { source, engine } = ed
  const { fileOps } = source
  if (!fileOps || !canConvertToSocial(ed)) return null
  if (mode === 'convert') {
    const converted = await convertInPlace(ed, fileOps, planConversion(candidates, choices))
    return converted ? fileOps.fileKey : null
  }
  const plan = planConversion(candidates, choices, { allPages: engine.pages().map(({ guid }) => guid) })
  const [first] = plan.pages
  if (!first) return null
  await source.flush()
  const name = ed.ui.get().fileName || source.fileName
  const copy = await fileOps.duplicateAs({ editorType: 'buzz', name })
  await fileOps.setUiStateOf(copy.fileKey, { socialConvert: plan, currentPageId: first.pageId })
  await openFileTab(copy.fileKey, { title: copy.name, newTab: false }).catch(() =>
    showToast({ message: t('Made the Social file “{name}”', { name: copy.name }) }),
  )
  return copy.fileKey
}
