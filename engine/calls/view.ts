/*
 * Answers the calls that decide how the document is shown and that feed user input to the engine.
 * Calls that change the visible area store their value inside `keepViewCentredDuring`. The calls
 * that set or scroll the camera clear `engine.glide` first. Pointer and key calls go to
 * `engine.input` and answer 0 while there is none.
 */
import { zoomToFit } from '../commands/view.ts'
import { E_BUSY, E_READONLY, OK } from '../engine.ts'
import { clampZoom, handleWheel, keepViewCentredDuring, uncoveredCanvasBox } from '../input/camera.ts'
import { guideAt } from '../input/gestures/guide.ts'
import { decodeModifiers } from '../input/input.ts'
import type { CallTable } from './run-call.ts'

export const viewCalls = {
  setViewport(engine, width, height, pixelRatio, pixelWidth, pixelHeight) {
    const { width: w, height: h } = engine.viewport
    // The flag is true only if the width or height changes. A new pixel ratio alone passes false,
    // but still replaces the stored viewport.
    keepViewCentredDuring(engine, width !== w || height !== h, () => {
      engine.viewport = { width, height, ratio: pixelRatio, pixelWidth, pixelHeight }
    })
    engine.canvas?.updateSurfaceSize()
    engine.redraw()
  },
  setViewportInsets(engine, left, top, right, bottom) {
    keepViewCentredDuring(engine, false, () => {
      engine.insets = [left, top, right, bottom]
    })
    engine.redraw()
  },
  setBottomBar(engine, coveredHeight) {
    engine.bottomBar = coveredHeight
  },
  setRightCard(engine, coveredWidth) {
    keepViewCentredDuring(engine, false, () => {
      engine.rightCard = coveredWidth
    })
  },
  setBoardCard(engine, coveredHeight) {
    // Must be worked out before the old height is overwritten. Going from 0 to 200 is new and may
    // zoom again; going from 200 to 300 isn't.
    const isNew = !engine.boardCard && coveredHeight > 0
    engine.boardCard = coveredHeight
    // when a file opens, the board is shown before its card has appeared, so zoom again to leave room for the card
    if (isNew && engine.zoomToFitCamera === engine.camera && !engine.glide) zoomToFit(engine)
  },
  setCamera(engine, { x, y, zoom }) {
    engine.glide = null
    // NaN fails `zoom > 0` as well, so it is ignored along with zero and negative zooms. The glide
    // has ended by then, even if the request is ignored.
    if (!(Number.isFinite(x) && Number.isFinite(y) && zoom > 0)) return
    const clamped = clampZoom(zoom)
    if (clamped === zoom) return engine.setCamera({ x, y, zoom })
    // keep the centre of the requested view if its zoom is out of range
    const middleX = engine.viewport.width / 2
    const middleY = engine.viewport.height / 2
    // With a middle of 400, an `x` of 100 and a zoom clamped to half, the new `x` is 400 - 300 *
    // 0.5 = 250. The same page point stays in the middle.
    const ratio = clamped / zoom
    engine.setCamera({
      x: middleX - (middleX - x) * ratio,
      y: middleY - (middleY - y) * ratio,
      zoom: clamped,
    })
  },
  centerOn(engine, pageX, pageY, zoom) {
    engine.glide = null
    const to = clampZoom(zoom)
    // The point goes to the middle of the part that nothing covers, not of the whole canvas. For a
    // free box from 0 to 800, page x 100 and zoom 2, the camera's `x` becomes 400 - 200 = 200.
    const free = uncoveredCanvasBox(engine)
    engine.setCamera({
      x: free.x + free.width / 2 - pageX * to,
      y: free.y + free.height / 2 - pageY * to,
      zoom: to,
    })
  },
  setTool(engine, tool) {
    if (engine.mode) engine.setMode(null)
    engine.setTool(tool)
  },
  setNudge(engine, small, big) {
    engine.nudge = { small, big }
  },
  setCoalesceMoves(engine, on) {
    if (engine.input) engine.input.coalesce = on
  },
  pointer(engine, type, x, y, button, buttons, modifiers, pressure, clickCount, deviceKind, time) {
    return (
      engine.input?.handlePointer({
        type,
        x,
        y,
        page: engine.toPage(x, y),
        button,
        buttons,
        pressure,
        clicks: clickCount,
        kind: deviceKind,
        time,
        ...decodeModifiers(modifiers),
      }) ?? 0
    )
  },
  wheel(engine, x, y, dx, dy, deltaMode, _modifiers, flags) {
    engine.glide = null
    engine.input?.flush()
    handleWheel(engine, x, y, dx, dy, deltaMode, flags)
  },
  key: (engine, phase, code, key, modifiers, repeat = false) =>
    engine.input?.handleKey({ phase, code, key, repeat, ...decodeModifiers(modifiers) }) ?? 0,
  blur: (engine) => engine.input?.handleBlur(),
  startGuide(engine, axis, _x, _y, rulerThickness) {
    if (engine.readOnly) return E_READONLY
    // Unlike writes that only an open gesture blocks, a guide can't start during an open step of
    // any kind.
    if (engine.steps.open) return E_BUSY
    engine.input?.startGuideDrag(axis, rulerThickness)
    return OK
  },
  guideAt(engine, x, y) {
    const guid = guideAt(engine, x, y)?.guid
    return guid ? `${guid.sessionID}:${guid.localID}` : null
  },
  setPresence(engine, peers) {
    engine.peers = peers
    engine.redraw()
  },
  setLocalChat(engine, text, point = null, opacity = 1) {
    engine.chat = text === null ? null : { text, point, opacity }
    engine.redraw()
  },
  setFocus(engine, node) {
    engine.focus = node
    engine.canvas?.discardCachedPixels()
  },
} satisfies CallTable
