import { setPastePosition } from '../../../shared/clipboard/index.ts'
import { boundsOfLayer, multiply, type Point, translation } from '../../../shared/geometry/matrix.ts'
import { t } from '../../../shared/i18n/index.ts'
import { DecodeError, decodeMessage, encodeMessage, type Message } from '../../../shared/schema/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { layerToPageTransform } from '../controller/geometry.ts'
import { frameForDropAt } from '../controller/place-layers.ts'
import { offerLibraryActions, usedLibraryKeys } from '../libraries/after-paste.ts'
import type { PasteMode } from './clipboard-state.ts'

/**
 * Adds pasted layers to the document and selects them. Returns their number, not counting layers inside others. With
 * `fitReplacedLayer`, a pasted layer that replaces another one takes that layer's size.
 */
export function pasteLayers(
  ed: EditorController,
  message: Message,
  mode: PasteMode | null,
  fitReplacedLayer = false,
): number {
  const count = insertLayers(ed, message, mode, fitReplacedLayer)
  ed.focusCanvas()
  return count
}

/** Pastes layers that are encoded as in the clipboard, and returns their number. It is 0 if the data can't be read. */
export function pasteEncodedLayers(ed: EditorController, bytes: Uint8Array, mode: PasteMode | null): number {
  const before = usedLibraryKeys(ed)
  const count = insertEncodedLayers(ed, bytes, mode)
  if (count > 0) offerLibraryActions(ed, before)
  return count
}

function insertEncodedLayers(ed: EditorController, bytes: Uint8Array, mode: PasteMode | null): number {
  if (!mode) {
    ed.focusCanvas()
    return ed.engine.pasteKiwi(bytes)
  }
  try {
    return pasteLayers(ed, decodeMessage(bytes), mode)
  } catch (error) {
    if (error instanceof DecodeError) return 0
    throw error
  }
}

function insertLayers(
  ed: EditorController,
  message: Message,
  mode: PasteMode | null,
  fitReplacedLayer: boolean,
): number {
  const { engine } = ed
  if (!mode) return engine.pasteKiwi(encodeMessage(message))
  if (mode.mode === 'point') {
    const { x, y, zoom } = engine.getCamera()
    const frame = frameForDropAt(ed, mode.x * zoom + x, mode.y * zoom + y)
    engine.setSelection(frame ? [frame] : [])
    return pasteAtPoint(ed, message, mode)
  }
  const selection = mode.refs.filter((ref) => ed.store.readNode(ref))
  const box = engine.pageBox(selection)
  if (!box) return engine.pasteKiwi(encodeMessage(message))
  return mode.mode === 'over'
    ? pasteOverSelection(ed, message, selection, box)
    : pasteToReplace(ed, message, selection, fitReplacedLayer)
}

const pasteAtPoint = (ed: EditorController, message: Message, point: Point) =>
  ed.engine.pasteKiwi(encodeMessage(setPastePosition(message, point)), { inPlace: true })

/**
 * Pastes layers at a point of the page, in front of the layer `layerId` or in its place. Returns their ids, or an empty
 * list if the parent of `layerId` can't contain them.
 */
function pasteNextToLayer(
  ed: EditorController,
  message: Message,
  layerId: string,
  point: Point,
  placement: 'inFrontOf' | 'inPlaceOf',
): string[] {
  const { engine } = ed
  const parent = ed.store.readNode(layerId)?.parentIndex?.guid
  if (!parent) return []
  // A variant stays a variant only if it is pasted into its component set.
  engine.setSelection(engine.readNode(parent)?.isStateGroup ? [parent] : [])
  if (pasteAtPoint(ed, message, point) === 0) return []
  const copies = ed.selection
  const siblings = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
  const index = siblings.filter((id) => !copies.includes(id)).indexOf(layerId) + 1
  if (engine.moveNodes(copies, parent, index, { [placement]: layerId }) > 0) return copies
  // The copy can't be in this parent, for example if it is an instance of the component that it was pasted into.
  engine.command('DELETE')
  return []
}

/**
 * Pastes as one undo step, and returns the number of pasted layers. Selects them, or restores the previous selection if
 * nothing was pasted.
 */
function pasteAsUndoStep(ed: EditorController, undoLabel: string, paste: () => string[]): number {
  const before = ed.selection
  const made = ed.batch(undoLabel, () => {
    const copies = paste()
    ed.engine.setSelection(copies.length > 0 ? copies : before)
    return copies
  })
  if (made.length === 0) showToast({ message: t("The layers can't go there") })
  return made.length
}

/**
 * Pastes layers in front of the selected ones, at the top left corner of the selection. A selected frame doesn't become
 * their parent.
 */
function pasteOverSelection(
  ed: EditorController,
  message: Message,
  selection: readonly string[],
  corner: Point,
): number {
  const order = new Map(
    ed.engine
      .readNodes(selection, { fields: ['parentIndex'] })
      .map((node) => [node.guid, node.parentIndex?.position ?? '']),
  )
  const front = selection.reduce((a, b) => ((order.get(b) ?? '') > (order.get(a) ?? '') ? b : a))
  return pasteAsUndoStep(ed, 'Paste over selection', () =>
    pasteNextToLayer(ed, message, front, corner, 'inFrontOf'),
  )
}

/**
 * If the replaced layer has a rotated parent, rotates the copies in the same way and moves them to the replaced layer's
 * corner.
 */
function applyParentRotation(ed: EditorController, replacedId: string, copyIds: readonly string[]) {
  const { transform, size, parentIndex } = ed.store.readNode(replacedId) ?? {}
  const parent = layerToPageTransform(ed, parentIndex?.guid ?? '')
  const corner = ed.engine.pageBox(copyIds)
  if (!transform || !size || !corner || (parent.m01 === 0 && parent.m10 === 0)) return
  const own = boundsOfLayer(transform, size)
  const shift = translation(own.x - corner.x, own.y - corner.y)
  for (const copy of copyIds)
    ed.engine.setProps([copy], { transform: multiply(shift, layerToPageTransform(ed, copy)) })
}

/** Gives copies the size and rotation of the layer that they replace. Returns false if that layer has no area. */
function fitCopiesToLayer(ed: EditorController, replacedId: string, copyIds: readonly string[]): boolean {
  const { transform, size } = ed.store.readNode(replacedId) ?? {}
  if (!transform || !size?.x || !size.y) return false
  const { x, y, width, height } = boundsOfLayer(transform, size)
  // If the replaced layer was mirrored, don't mirror the copies: their content must stay readable.
  const isMirrored = transform.m00 * transform.m11 < transform.m01 * transform.m10
  const room = isMirrored
    ? { transform: translation(x, y), size: { x: width, y: height } }
    : { transform, size }
  ed.engine.setProps(copyIds, room)
  return true
}

/** Replaces every selected layer that isn't locked with a copy, at the same position and in the same order. */
function pasteToReplace(
  ed: EditorController,
  message: Message,
  selection: readonly string[],
  fitReplacedLayer: boolean,
): number {
  return pasteAsUndoStep(ed, 'Paste to replace', () =>
    selection.flatMap((ref) => {
      const box = ed.engine.pageBox([ref])
      const copies =
        box && !ed.store.readNode(ref)?.locked ? pasteNextToLayer(ed, message, ref, box, 'inPlaceOf') : []
      if (copies.length === 0) return []
      if (!fitReplacedLayer || !fitCopiesToLayer(ed, ref, copies)) applyParentRotation(ed, ref, copies)
      ed.engine.command('DELETE', { refs: [ref] })
      return copies
    }),
  )
}
