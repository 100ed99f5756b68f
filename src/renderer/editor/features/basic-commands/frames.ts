import type { NodeRecord } from '../../../../../engine/index.ts'
import { isAutoLayoutMode, isDesign, isFrame, isInstance } from '../../../../shared/document/layer-kinds.ts'
import { transformPoint } from '../../../../shared/geometry/matrix.ts'
import { runEngineCommand } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerAndAncestors, layerToPageTransform, topLevelLayerOf } from '../../controller/geometry.ts'
import { isSinglePostShown } from '../../controller/select.ts'
import { type Direction, setFlowDirection } from '../../panel/layout/flow-direction.ts'
import { chosenThumbnailFrameId } from '../../session/thumbnail.ts'
import { isBoardShown, postsInOrder, socialOf } from '../../social/board.ts'

const childrenOf = (ed: EditorController, page: string): NodeRecord[] =>
  ed.engine.readNodes(ed.engine.readNode(page, { fields: [], childIds: true })?.childIds ?? [], {
    fields: ['visible', 'resizeToFit', 'size'],
  })

/**
 * Returns the frames in the order in which "Find next frame" visits them: posts of a board in reading order, other
 * frames from front to back.
 */
const framesInOrder = (ed: EditorController): NodeRecord[] =>
  isBoardShown(ed)
    ? ed.engine.readNodes(postsInOrder(socialOf(ed).get()), { fields: ['size'] })
    : childrenOf(ed, ed.store.page)
        .filter((node) => node.visible !== false && isDesign(node))
        .reverse()

/** Selects the next (1) or previous (-1) frame and centres it in the view, without changing the zoom. */
export function selectAdjacentFrame(ed: EditorController, step: 1 | -1): void {
  const frames = framesInOrder(ed)
  const around = new Set([...layerAndAncestors(ed, ed.selection[0])].map(({ guid }) => guid))
  const at = frames.findIndex(({ guid }) => around.has(guid))
  const next = at < 0 ? (step > 0 ? 0 : frames.length - 1) : (at + step + frames.length) % frames.length
  const frame = frames[next]
  if (!frame) return
  ed.engine.setSelection([frame.guid])
  // when a single post is shown, the view follows the selection by itself
  if (!frame.size || isSinglePostShown(ed)) return
  const middle = transformPoint(layerToPageTransform(ed, frame.guid), frame.size.x / 2, frame.size.y / 2)
  ed.engine.centerOn(middle.x, middle.y, ed.store.camera.zoom)
}

/** Returns all visible top-level layers of the page that don't contain a selected layer. */
export function unselectedTopLevelLayers(ed: EditorController): string[] {
  const held = new Set(ed.selection.map((ref) => topLevelLayerOf(ed, ref)?.guid))
  if (held.size === 0) return []
  return childrenOf(ed, ed.store.page)
    .filter(({ guid, visible }) => visible !== false && !held.has(guid))
    .map(({ guid }) => guid)
}

export function canUseSelectionAsThumbnail(ed: EditorController): boolean {
  const [ref, ...others] = ed.store.selection.refs
  if (!ref || others.length > 0) return false
  const node = ed.engine.readNode(ref, { fields: ['parentIndex', 'resizeToFit'] })
  return (
    node !== null &&
    isFrame(node) &&
    !isInstance(node) &&
    node.parentIndex?.guid === ed.store.page &&
    chosenThumbnailFrameId(ed) !== ref
  )
}

/**
 * Applies auto layout in this direction to the selection. If this isn't a single frame with auto layout, a new frame is
 * created around it first.
 */
export function applyAutoLayoutToSelection(ed: EditorController, flowDirection: Direction): void {
  if (ed.selection.length === 0) return
  ed.batch(flowDirection === 'GRID' ? 'Add grid layout' : 'Add auto layout', () => {
    const [only, ...more] = ed.engine.readNodes(ed.selection, { fields: ['stackMode'] })
    const hasLayout = more.length === 0 && isAutoLayoutMode(only?.stackMode)
    if (
      !hasLayout &&
      !runEngineCommand(ed, 'ADD_AUTO_LAYOUT', {
        direction: flowDirection === 'GRID' ? 'VERTICAL' : flowDirection,
      })
    )
      return
    setFlowDirection(ed, ed.selection, flowDirection)
  })
}
