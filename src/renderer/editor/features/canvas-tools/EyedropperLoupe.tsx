/*
 * Shows a magnifier beside the pointer while the eyedropper tool is active. Pointer moves schedule
 * a frame, which reads the canvas pixels around the latest position, keeps the middle colour and
 * its match in React state, and draws the pixels straight into the loupe's own canvas. Leaving the
 * tool removes the listener and clears the state.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { preferredColorFormat } from '../../../design/index.ts'
import { useEditor, useTopic } from '../../controller/hooks.ts'
import {
  type ColorMatch,
  findMatchingVariableOrStyle,
  formatColor,
  middlePixelColor,
  type Rgb,
  renderPixelsAround,
} from './eyedropper.ts'
import './loupe.css'

/** Number of canvas pixels across the loupe. */
const PIXELS_ACROSS = 11
/** Size in px at which the loupe shows each canvas pixel. */
const PIXEL_SIZE = 9
/** Distance between the pointer and the loupe, in px. */
const POINTER_GAP = 16

interface PickedPixel {
  x: number
  y: number
  color: Rgb
  match: ColorMatch | null
}

/**
 * The magnifier next to the pointer while the user picks a colour. It shows the canvas pixels around the pointer, and
 * the name or value of the colour in the middle.
 */
export function EyedropperLoupe() {
  const ed = useEditor()
  const tool = useTopic(ed.store, 'tool', (store) => store.tool)
  const [seen, setSeen] = useState<PickedPixel | null>(null)
  const surface = useRef<HTMLCanvasElement>(null)
  const picking = tool === 'EYEDROPPER'
  // Read once each time picking starts, so the format stays the same during a pick.
  const format = useMemo(() => (picking ? preferredColorFormat() : 'hex'), [picking])
  useEffect(() => {
    if (!picking) return
    let frame = 0
    let last: PointerEvent | null = null
    const look = () => {
      frame = 0
      const { canvas, engine } = ed
      // The engine may have been destroyed between the pointer move and this frame.
      if (!last || !canvas || engine.destroyed) return
      if (last.target !== canvas) return setSeen(null)
      const box = canvas.getBoundingClientRect()
      const pixels = renderPixelsAround(ed, last.clientX - box.left, last.clientY - box.top, PIXELS_ACROSS)
      if (!pixels) return setSeen(null)
      const color = middlePixelColor(pixels)
      setSeen({
        x: last.clientX,
        y: last.clientY,
        color,
        match: findMatchingVariableOrStyle(ed, color, ed.selection[0]),
      })
      // The loupe is only hidden, not unmounted, while `seen` is null, so its canvas exists even
      // before the first colour is shown.
      surface.current
        ?.getContext('2d')
        ?.putImageData(new ImageData(pixels.pixels, pixels.width, pixels.height), 0, 0)
    }
    const move = (event: PointerEvent) => {
      last = event
      // Several moves before a frame share one read, which uses the last position.
      frame ||= requestAnimationFrame(look)
    }
    window.addEventListener('pointermove', move)
    return () => {
      window.removeEventListener('pointermove', move)
      cancelAnimationFrame(frame)
      // Otherwise the next pick would first show the loupe at its old position.
      setSeen(null)
    }
  }, [ed, picking])
  if (!picking) return null
  const { x = 0, y = 0, color, match } = seen ?? {}
  const side = PIXELS_ACROSS * PIXEL_SIZE
  // Moves the loupe to the other side of the pointer where it would leave the window. It is 11 * 9
  // = 99 px wide, so at x 900 in a 1000 px window it would end at 1015, and its left edge goes to
  // 900 - 16 - 99 = 785 instead.
  const flip = {
    x: x + POINTER_GAP + side > window.innerWidth,
    y: y + POINTER_GAP + side + 32 > window.innerHeight,
  }
  return (
    <div
      className="loupe"
      aria-hidden
      hidden={!seen}
      style={{
        left: flip.x ? x - POINTER_GAP - side : x + POINTER_GAP,
        top: flip.y ? y - POINTER_GAP - side - 28 : y + POINTER_GAP,
        width: side,
      }}
    >
      <canvas
        ref={surface}
        width={PIXELS_ACROSS}
        height={PIXELS_ACROSS}
        style={{ width: side, height: side }}
      />
      <span
        className="loupe-middle"
        style={{ width: PIXEL_SIZE, height: PIXEL_SIZE, top: (side - PIXEL_SIZE) / 2 }}
      />
      <span className="loupe-text">{match?.name ?? (color && formatColor(color, format))}</span>
    </div>
  )
}
