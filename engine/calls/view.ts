import { zoomToFit } from '../commands/view.ts'
import { E_BUSY, E_READONLY, OK } from '../engine.ts'
import { clampZoom, handleWheel, keepViewCentredDuring, uncoveredCanvasBox } from '../input/camera.ts'
import { guideAt } from '../input/gestures/guide.ts'
import { decodeModifiers } from '../input/input.ts'
import type { CallTable } from './run-call.ts'

export const viewCalls = {
  setViewport(it, width, height, ratio, pixelWidth, pixelHeight) {
    const { width: w, height: h } = it.viewport
    keepViewCentredDuring(it, width !== w || height !== h, () => {
      it.viewport = { width, height, ratio, pixelWidth, pixelHeight }
    })
    it.canvas?.updateSurfaceSize()
    it.redraw()
  },
  setViewportInsets(it, left, top, right, bottom) {
    keepViewCentredDuring(it, false, () => {
      it.insets = [left, top, right, bottom]
    })
    it.redraw()
  },
  setBottomBar(it, height) {
    it.bottomBar = height
  },
  setRightCard(it, width) {
    keepViewCentredDuring(it, false, () => {
      it.rightCard = width
    })
  },
  setBoardCard(it, height) {
    const isNew = !it.boardCard && height > 0
    it.boardCard = height
    // when a file opens, the board is shown before its card has appeared, so zoom again to leave room for the card
    if (isNew && it.zoomToFitCamera === it.camera && !it.glide) zoomToFit(it)
  },
  setCamera(it, { x, y, zoom }) {
    it.glide = null
    if (!(Number.isFinite(x) && Number.isFinite(y) && zoom > 0)) return
    const clamped = clampZoom(zoom)
    if (clamped === zoom) return it.setCamera({ x, y, zoom })
    // keep the centre of the requested view if its zoom is out of range
    const middleX = it.viewport.width / 2
    const middleY = it.viewport.height / 2
    const ratio = clamped / zoom
    it.setCamera({ x: middleX - (middleX - x) * ratio, y: middleY - (middleY - y) * ratio, zoom: clamped })
  },
  centerOn(it, x, y, zoom) {
    it.glide = null
    const to = clampZoom(zoom)
    const free = uncoveredCanvasBox(it)
    it.setCamera({
      x: free.x + free.width / 2 - x * to,
      y: free.y + free.height / 2 - y * to,
      zoom: to,
    })
  },
  setTool(it, tool) {
    if (it.mode) it.setMode(null)
    it.setTool(tool)
  },
  setNudge(it, small, big) {
    it.nudge = { small, big }
  },
  setCoalesceMoves(it, on) {
    if (it.input) it.input.coalesce = on
  },
  pointer(it, type, x, y, button, buttons, modifiers, pressure, clicks, kind, time) {
    return (
      it.input?.handlePointer({
        type,
        x,
        y,
        page: it.toPage(x, y),
        button,
        buttons,
        pressure,
        clicks,
        kind,
        time,
        ...decodeModifiers(modifiers),
      }) ?? 0
    )
  },
  wheel(it, x, y, dx, dy, deltaMode, _modifiers, flags) {
    it.glide = null
    it.input?.flush()
    handleWheel(it, x, y, dx, dy, deltaMode, flags)
  },
  key: (it, phase, code, key, modifiers, repeat = false) =>
    it.input?.key({ phase, code, key, repeat, ...decodeModifiers(modifiers) }) ?? 0,
  blur: (it) => it.input?.handleBlur(),
  startGuide(it, axis, _x, _y, thickness) {
    if (it.readOnly) return E_READONLY
    if (it.steps.open) return E_BUSY
    it.input?.startGuideDrag(axis, thickness)
    return OK
  },
  guideAt(it, x, y) {
    const guid = guideAt(it, x, y)?.guid
    return guid ? `${guid.sessionID}:${guid.localID}` : null
  },
  setPresence(it, peers) {
    it.peers = peers
    it.redraw()
  },
  setLocalChat(it, text, point = null, opacity = 1) {
    it.chat = text === null ? null : { text, point, opacity }
    it.redraw()
  },
  setFocus(it, node) {
    it.focus = node
    it.canvas?.discardCachedPixels()
  },
} satisfies CallTable
