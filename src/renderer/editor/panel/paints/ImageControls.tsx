/*
 * Lets the user adjust and crop an image paint. The components keep no edited copy in state: each
 * change derives a new paint from the `paint` prop and hands it to `onChange`, where `final`
 * separates the steps of a drag from its end. The parent has to pass the changed paint back for
 * the controls to move.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef } from 'react'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { trackPointerInArea } from '../../../design/color/track-pointer.ts'
import { Slider, useT } from '../../../design/index.ts'
import { adjustmentValue, IMAGE_ADJUSTMENTS, type Paint, withImageAdjustment } from '../../images/paints.ts'
import { clampCropToImage, cropOf, cropZoom, undistortCrop, withCrop, zoomCrop } from './image-crop.ts'
import './paints.css'

type Change = (paint: Paint, info: ChangeInfo) => void

interface ImageControlsProps {
  paint: Paint
  onChange: Change
  onCancel?: () => void
}

/** Sliders for adjusting an image, for example its exposure and contrast. */
export function ImageAdjustments({ paint, onChange, onCancel }: ImageControlsProps) {
  return (
    <div className="image-controls">
      {IMAGE_ADJUSTMENTS.map(({ field, label }) => (
        <AdjustmentSlider
          key={field}
          label={label}
          value={adjustmentValue(paint, field)}
          onChange={(value, info) => onChange(withImageAdjustment(paint, field, value), info)}
          onCancel={onCancel}
        />
      ))}
    </div>
  )
}

interface AdjustmentProps {
  /** In English. It is translated when shown. */
  label: string
  /** From -100 to 100. */
  value: number
  onChange: (value: number, info: ChangeInfo) => void
  onCancel?: () => void
}

/**
 * The `data-set` attribute is left out at 0, which marks the adjustments that have been changed. A
 * double-click anywhere in the row resets the value to 0 as one finished change.
 */
function AdjustmentSlider({ label, value, onChange, onCancel }: AdjustmentProps) {
  const t = useT()
  return (
    <div
      className="adjustment"
      data-set={value === 0 ? undefined : ''}
      onDoubleClick={() => onChange(0, { final: true, source: 'pick' })}
    >
      <span>{t(label)}</span>
      <Slider label={t(label)} min={-100} max={100} value={value} onChange={onChange} onCancel={onCancel} />
      <output>{value}</output>
    </div>
  )
}

/**
 * Limits the slider only. An image that is already zoomed further, say 12 times, shows the slider
 * at 10 but the text "1200%".
 */
const MAX_ZOOM = 10
/**
 * A fraction of the image's width or height: an arrow key moves the frame by 1%, and with Shift by
 * 10%.
 */
const ARROW_KEY_STEP = 0.01

interface CropPadProps extends ImageControlsProps {
  url: string | null
  /** Size of the layer that shows the image. */
  layer?: { x: number; y: number }
}

/**
 * Shows a whole image with a frame around its visible part. The user can move the frame by dragging and change its size
 * with a slider.
 */
export function ImageCropper({ paint, url, layer, onChange, onCancel }: CropPadProps) {
  const t = useT()
  // Keeps what `trackPointerInArea` returned for the latest drag, and the effect below calls it on
  // unmount so that a drag doesn't outlive the cropper.
  const stop = useRef<() => void>(undefined)
  useEffect(() => () => stop.current?.(), [])
  // This has to come after the hooks, because React needs them to run in the same order on every
  // render.
  if (!url) return null
  const shown = cropOf(paint)
  // The frame is drawn from `shown`, the crop as it is stored, but moving and zooming start from
  // this corrected one.
  const crop = undistortCrop(shown, paint, layer)
  const { originalImageWidth: width = 1, originalImageHeight: height = 1 } = paint
  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    // The frame's parent is the whole picture, and its size on screen converts pixels to fractions
    // of the image.
    const picture = event.currentTarget.parentElement
    if (event.button !== 0 || !picture) return
    const box = picture.getBoundingClientRect()
    const { clientX, clientY } = event
    // If the drag ends before the pointer has moved, the unchanged paint is reported.
    let last = paint
    stop.current = trackPointerInArea(
      event,
      picture,
      (_fx, _fy, _dy, at) => {
        // Both the crop and the pointer position are those of the moment of pressing, so errors
        // don't add up over a drag. In a picture 200 pixels wide, moving by 50 pixels adds 0.25 to
        // x.
        const x = crop.x + (at.clientX - clientX) / box.width
        const y = crop.y + (at.clientY - clientY) / box.height
        last = withCrop(paint, clampCropToImage({ ...crop, x, y }))
        onChange(last, { final: false, source: 'drag' })
      },
      (cancelled) => (cancelled ? onCancel?.() : onChange(last, { final: true, source: 'drag' })),
    )
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const way = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] }[event.key]
    if (!way) return
    // Stops the arrow key from also scrolling the panel or reaching handlers further up. Other
    // keys have already returned and pass through.
    event.preventDefault()
    event.stopPropagation()
    const by = ARROW_KEY_STEP * (event.shiftKey ? 10 : 1)
    const [dx = 0, dy = 0] = way
    onChange(withCrop(paint, clampCropToImage({ ...crop, x: crop.x + dx * by, y: crop.y + dy * by })), {
      final: true,
      source: 'step',
    })
  }
  return (
    <div className="crop">
      <div className="crop-picture" style={{ aspectRatio: `${width} / ${height}` }}>
        <img src={url} alt="" draggable={false} />
        <div
          role="application"
          aria-label={t('Visible part')}
          tabIndex={0}
          className="crop-frame"
          style={{
            left: `${shown.x * 100}%`,
            top: `${shown.y * 100}%`,
            width: `${shown.w * 100}%`,
            height: `${shown.h * 100}%`,
          }}
          onKeyDown={onKeyDown}
          onPointerDown={onPointerDown}
        />
      </div>
      <div className="adjustment">
        <span>{t('Zoom')}</span>
        <Slider
          label={t('Zoom')}
          min={1}
          max={MAX_ZOOM}
          step={0.05}
          value={Math.min(MAX_ZOOM, Math.max(1, cropZoom(crop)))}
          onChange={(zoom, info) => onChange(withCrop(paint, zoomCrop(crop, zoom)), info)}
          onCancel={onCancel}
        />
        <output>{Math.round(cropZoom(crop) * 100)}%</output>
      </div>
    </div>
  )
}
