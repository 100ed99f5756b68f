import type { ReactNode } from 'react'
import { tx } from '../../../shared/i18n/index.ts'
import { useT } from '../../boot/locale.ts'
import { Button } from '../basic/Button.tsx'
import { Select } from '../menus/Select.tsx'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import type { PaintEdit } from './use-paint-edit.ts'

export const SCALE_MODES = [
  { value: 'FILL', label: 'Fill' },
  { value: 'FIT', label: 'Fit' },
  { value: 'CROP', label: 'Crop' },
  { value: 'TILE', label: 'Tile' },
] as const

export interface MediaInputs {
  imageUrl?: string | null
  onChooseImage?: () => void
  /** Opens the tool that generates images. If images can't be generated, this is null and the button is hidden. */
  onMakeImage?: (() => void) | null
  /** Whether the "Crop" mode is hidden, because the image is used in layers of different sizes. */
  uncropped?: boolean
  /** Shown instead of the preview image, such as a playing video or an image that is being cropped. */
  imagePreview?: ReactNode
  /** Controls below the preview. */
  imageControls?: ReactNode
  /** A button next to the scale mode. */
  imageAction?: ReactNode
}

const BACKGROUND_BY_MODE: Readonly<Record<string, string>> = {
  FIT: 'center / contain no-repeat',
  TILE: 'top left repeat',
}

export function ImagePaintEditor({ edit, ...props }: MediaInputs & { edit: PaintEdit }) {
  const t = useT()
  const { imageUrl, onChooseImage, onMakeImage } = props
  const { value } = edit
  const mode = value.imageScaleMode ?? 'FILL'
  const canMake = Boolean(onMakeImage) && !imageUrl
  return (
    <div className="ds-media">
      <div className="ds-picker-row">
        <Select
          label={t('Image scale mode')}
          variant="ghost"
          width={96}
          value={mode}
          options={SCALE_MODES.filter(
            ({ value }) => value !== 'CROP' || value === mode || !props.uncropped,
          ).map((option) => ({
            value: option.value as string,
            label: tx('picture', option.label),
          }))}
          onChange={(imageScaleMode) =>
            edit.send({ ...value, imageScaleMode }, { final: true, source: 'pick' })
          }
        />
        <span className="ds-picker-end">{props.imageAction}</span>
      </div>
      {props.imagePreview ?? (
        <div className="ds-media-preview">
          <div
            role="img"
            aria-label={imageUrl ? t('Image preview') : t('No image')}
            data-empty={imageUrl ? undefined : ''}
            style={
              imageUrl
                ? {
                    background: `url(${JSON.stringify(imageUrl)}) ${BACKGROUND_BY_MODE[mode] ?? 'center / cover no-repeat'}`,
                  }
                : undefined
            }
          />
          <span className="ds-media-actions">
            <Button variant="primary" disabled={!onChooseImage} onClick={onChooseImage}>
              {t('Upload from computer')}
            </Button>
            {value.type === 'IMAGE' && onMakeImage !== null && (
              <Button
                icon="24.sparkle"
                aria-disabled={!canMake || undefined}
                onClick={() => canMake && onMakeImage?.()}
                {...(!canMake && tooltipProps(t('Current selection has a fill')))}
              >
                {t('Make an image')}
              </Button>
            )}
          </span>
        </div>
      )}
      {props.imageControls}
    </div>
  )
}
