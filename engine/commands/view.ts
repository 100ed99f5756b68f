/*
 * Moves the camera over the page and removes ruler guides. The zoom commands work out a target
 * camera from a zoom level, a box or a frame, and pass it to one shared function that either jumps
 * there or starts an animation. A running animation is kept in `engine.glide`, and its target is
 * where the next zoom step starts. Guide commands write the page's remaining guides through
 * `engine.steps.write`, which the camera commands don't use.
 */
import { anything, layerRefs, number, optional, text } from '../../src/shared/calls/arguments.ts'
import { isGroup } from '../../src/shared/document/layer-kinds.ts'
import { extendBox, transformedBounds, transformPoint } from '../../src/shared/geometry/matrix.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { boundingBoxOnPage, withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import { CameraAnimation, cameraToFit, clampZoom, uncoveredCanvasBox } from '../input/camera.ts'
import { selectionBox } from '../input/selection-box.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { ownPaintedBoxOf } from '../look/painted-bounds.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { defineCommand } from './command.ts'

const MAX_ZOOM_ARGS = { most: optional(number('the largest zoom; 1 is 100 %')) }
const ANIMATE_ARGS = { animate: optional(anything('true, or how long in ms')) }

/**
 * Does nothing while a program is acting, so a running animation then goes on too. Otherwise the
 * old animation is dropped first, whether the new move jumps or animates. Without a canvas the
 * camera jumps even if `animate` is set.
 */
function moveCameraTo(engine: EngineInstance, to: { x: number; y: number; zoom: number }, animate: unknown) {
  if (engine.isProgramActing) return
  engine.glide = null
  if (animate && engine.canvas) {
    engine.glide = new CameraAnimation(engine, to)
    engine.redraw()
  } else engine.setCamera(to)
}

/**
 * Returns the box that fills the view when the user zooms to a layer. For text on a path, it includes characters
 * outside the layer's box.
 */
function boxToZoomTo(engine: EngineInstance, layer: Layer): Box {
  if (layer.get('type') !== 'TEXT_PATH') return boundingBoxOnPage(layer)
  const { x, y, width, height } = ownPaintedBoxOf(layer, [])
  // The painted box is in the layer's own coordinates, so it has to go through the page matrix
  // before it can be compared with other boxes on the page.
  return transformedBounds(engine.doc.pageMatrix(layer), x, y, width, height)
}

/** Returns the box around everything visible on the page, including strokes and effects. Null for an empty page. */
export function pageContentBox(engine: EngineInstance): Box | null {
  const page = engine.page
  if (!page) return null
  const focus = engine.focused
  if (focus) return boundingBoxOnPage(focus)
  const { layers, end, boxes } = pageSceneOf(engine, page)
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  // Each layer has four numbers in `boxes`: left, top, right and bottom. The loop jumps from `i`
  // to `end[i]`, so the boxes of entries in between aren't read.
  for (let i = 0; i < layers.length; i = end[i]!) {
    const at = i * 4
    // the boxes of hidden layers are inverted, with the left side at the right, so they never extend the result
    if (boxes[at]! < left) left = boxes[at]!
    if (boxes[at + 1]! < top) top = boxes[at + 1]!
    if (boxes[at + 2]! > right) right = boxes[at + 2]!
    if (boxes[at + 3]! > bottom) bottom = boxes[at + 3]!
  }
  // Without any visible box, `right` is still -Infinity and `left` Infinity, which gives null. A
  // box without width still counts.
  return right >= left ? { x: left, y: top, width: right - left, height: bottom - top } : null
}

/**
 * Returns the camera from which the next zoom step starts: the target of a running animation, so that quick key presses
 * add up.
 */
const targetCameraOf = (it: EngineInstance) => it.glide?.to ?? it.camera

function zoomTo(engine: EngineInstance, zoom: number, animate: unknown) {
  const to = clampZoom(zoom)
  const free = uncoveredCanvasBox(engine)
  let middle = { x: free.x + free.width / 2, y: free.y + free.height / 2 }
  const box = engine.view.keyboardZoomsIntoSelection ? selectionBox(engine) : null
  if (box) {
    // The centre is taken in the selection's own coordinates and then mapped to the page, so it's
    // also right for a rotated selection.
    const page = transformPoint(box.matrix, box.size.x / 2, box.size.y / 2)
    moveCameraTo(engine, { x: middle.x - page.x * to, y: middle.y - page.y * to, zoom: to }, animate)
    return
  }
  const now = targetCameraOf(engine)
  const grown = to / now.zoom
  // Keeps the page point in the middle of the uncovered canvas where it is. With the middle at x =
  // 500, the camera at x = 100 and a zoom from 1 to 2, the new x is 500 - 400 * 2 = -300; page
  // point 400 is then still at 400 * 2 - 300 = 500.
  middle = { x: middle.x - (middle.x - now.x) * grown, y: middle.y - (middle.y - now.y) * grown }
  moveCameraTo(engine, { ...middle, zoom: to }, animate)
}

/** Zooms to the next step: 50 %, 100 %, 200 % and so on. */
function zoomByStep(engine: EngineInstance, zoomIn: boolean, animate: unknown) {
  const at = Math.log2(targetCameraOf(engine).zoom)
  // Steps are whole powers of two. From 150 %, `at` is about 0.58, so zooming in gives 2 ** 1 =
  // 200 % and zooming out 2 ** 0 = 100 %. The 1e-6 absorbs rounding: a zoom a hair below 200 %
  // counts as 200 % and goes on to 400 %.
  const to = zoomIn ? Math.floor(at + 1e-6) + 1 : Math.ceil(at - 1e-6) - 1
  zoomTo(engine, 2 ** to, animate)
}

function framesInReadingOrder(engine: EngineInstance): DocNode[] {
  const list = (engine.page?.nodes ?? []).filter(
    (node) => node.get('visible') && node.nodes.length > 0 && !isGroup(node),
  )
  // Sorts by the top position first; the left position only decides between frames at exactly the
  // same height.
  return [...list].sort((a, b) => a.transform.m12 - b.transform.m12 || a.transform.m02 - b.transform.m02)
}

function selectAndZoomToAdjacentFrame(engine: EngineInstance, step: number, animate: unknown) {
  const list = framesInReadingOrder(engine)
  if (!list.length) return
  const selected = engine.selected[0]
  const around = withAncestors(selected ?? null)
  // A selected layer deep inside a frame counts as that frame. Without a match `at` is -1, so a
  // step of 1 leads to the first frame.
  const at = list.findIndex((node) => around.includes(node))
  // Adding the length wraps backwards: from the first of three frames, (0 - 1 + 3) % 3 = 2 is the
  // last.
  const next = list[(at + step + list.length) % list.length] ?? list[0]!
  engine.select([next.key])
  moveCameraTo(engine, cameraToFit(engine, boundingBoxOnPage(next), 1), animate)
}

export function zoomToFit(engine: EngineInstance, animate?: unknown) {
  let box = pageContentBox(engine)
  // include the empty cells of a board's grids
  for (const { frame } of engine.focused ? [] : engine.board) {
    if (!frame) continue
    const [x, y, width, height] = frame
    box = extendBox(box, { x, y, width, height })
  }
  if (box) moveCameraTo(engine, cameraToFit(engine, box, 1, engine.boardCard), animate)
  else zoomTo(engine, 1, animate)
  engine.zoomToFitCamera = engine.camera
}

export const viewCommands: Record<string, Command> = {
  ZOOM_IN: defineCommand(undefined, ANIMATE_ARGS, (it, { animate }) => zoomByStep(it, true, animate)),
  ZOOM_OUT: defineCommand(undefined, ANIMATE_ARGS, (it, { animate }) => zoomByStep(it, false, animate)),
  ZOOM_TO_100: defineCommand(undefined, ANIMATE_ARGS, (it, { animate }) => zoomTo(it, 1, animate)),
  ZOOM_TO_FIT: defineCommand(undefined, ANIMATE_ARGS, (it, { animate }) => zoomToFit(it, animate)),
  ZOOM_TO_SELECTION: defineCommand(
    undefined,
    { refs: layerRefs, ...ANIMATE_ARGS, ...MAX_ZOOM_ARGS },
    (it, { animate, most }, refs) => {
      let box: Box | null = null
      for (const layer of it.layers(refs)) box = extendBox(box, boxToZoomTo(it, layer))
      // leave room for the bar at the top while one design is shown alone
      if (box) moveCameraTo(it, cameraToFit(it, box, most, it.focused ? it.boardCard : 0), animate)
    },
  ),
  ZOOM_TO_NEXT_FRAME: defineCommand(undefined, ANIMATE_ARGS, (it, { animate }) =>
    selectAndZoomToAdjacentFrame(it, 1, animate),
  ),
  ZOOM_TO_PREVIOUS_FRAME: defineCommand(undefined, ANIMATE_ARGS, (it, { animate }) =>
    selectAndZoomToAdjacentFrame(it, -1, animate),
  ),
  SHOW_ROTATION_ORIGIN: defineCommand(undefined, {}, (it) => {
    const box = selectionBox(it)
    // Works as a toggle: a point that is already set is cleared, and so it is when there's no
    // selection box.
    it.turningPoint =
      it.turningPoint || !box ? null : transformPoint(box.matrix, box.size.x / 2, box.size.y / 2)
    it.redraw()
  }),
}

/** Removes a ruler guide from the page. Returns false if the guide doesn't exist. */
export function removeGuide(engine: EngineInstance, id: string | null): boolean {
  const page = engine.page
  const old = page?.rec.guides ?? []
  // Guides without a `guid` can't be matched by id, so they stay.
  const left = old.filter(({ guid }) => !guid || guidKey(guid) !== id)
  engine.guide = null
  if (!page || left.length === old.length) return false
  // Removing the last guide unsets the field instead of storing an empty list.
  engine.steps.write!.set(page, { guides: left.length ? left : undefined })
  return true
}

const createRemoveGuidesCommand = (keepsAxis: (axis: string) => boolean) =>
  defineCommand('Remove guides', {}, (it) => {
    const page = it.page
    // A guide without an axis counts as X, so the command for vertical guides removes it and the
    // one for horizontal guides keeps it.
    const left = (page?.rec.guides ?? []).filter((guide) => keepsAxis(guide.axis ?? 'X'))
    if (page) it.steps.write!.set(page, { guides: left.length ? left : undefined })
  })

export const guideCommands: Record<string, Command> = {
  REMOVE_GUIDE: defineCommand(
    'Remove guide',
    { guide: optional(text('its id; else the one last clicked')) },
    (it, { guide }) => {
      // A given id wins over the guide clicked last. With neither, the id is null, which matches
      // no guide, and the command is refused.
      if (!removeGuide(it, guide ?? (it.guide && guidKey(it.guide)))) it.refuse({ code: 'not-found' })
    },
  ),
  REMOVE_HORIZONTAL_GUIDES: createRemoveGuidesCommand((axis) => axis !== 'Y'),
  REMOVE_VERTICAL_GUIDES: createRemoveGuidesCommand((axis) => axis === 'Y'),
}
