/*
 * Shows one changed layer in two versions and, while conflicts are being resolved, the merge
 * outcome as a third image. The main component asks a hook for the loading state of each version,
 * and the pictures that have loaded together determine one common frame. That frame, with the zoom
 * factor, is passed down to the stage and the images, so that all of them are drawn at the same
 * scale. In side by side mode each version gets its own figure with its own spinner or message,
 * while overlay mode stacks the first two versions in a single stage.
 */
import { type CSSProperties, useState } from 'react'
import type { MergeChunk } from '../../../../../shared/merge/index.ts'
import type { MergePreview, Picks } from '../../../../../shared/store/index.ts'
import {
  Button,
  EmptyState,
  IconButton,
  SegmentedControl,
  Slider,
  Spinner,
  useT,
} from '../../../../design/index.ts'
import {
  type MergeDocuments,
  type SideImage,
  type SideImageState,
  type SideName,
  useSideImage,
} from './sides.ts'

/**
 * The order of the two sides matters: the first is the left figure, or the bottom image in an
 * overlay. The second is drawn after it, and the opacity slider fades only that one.
 */
export interface ComparedSide {
  side: SideName
  caption: string
}

interface ChunkCompareProps {
  docs: MergeDocuments
  preview: MergePreview
  chunk: MergeChunk
  sides: readonly [ComparedSide, ComparedSide]
  /**
   * The side that the user chose for each conflict, to show the merge result as a third image. Null while conflicts are
   * undecided.
   */
  picks?: Picks | null
  /** Whether the user can switch from two separate images to an overlay. */
  modes?: boolean
}

/**
 * Zooming multiplies or divides by the step and then clamps. From 1, zooming in gives 1.5, 2.25,
 * 3.375 and then 4 instead of 5.06. Zooming out again from 4 gives 2.67, so the steps don't
 * retrace themselves after a clamp; the Fit button returns to exactly 1.
 */
const ZOOM_STEP = 1.5
const MIN_ZOOM = 0.25
const MAX_ZOOM = 4

/**
 * The size of the largest image in px, and the zoom factor. All images use the same scale, so that a layer that grew
 * looks larger.
 */
type ImageFrame = { width: number; height: number; zoom: number }

/**
 * Skips versions that are loading, have failed, or are ready without a picture. The overlay calls
 * it with a single state to get a list of zero or one image.
 */
const loadedImagesOf = (shots: readonly SideImageState[]) =>
  shots.flatMap((shot) => (shot.state === 'ready' && shot.picture ? [shot.picture] : []))

/** Shows a changed layer in two versions, side by side or as an overlay. */
export function ChangeComparison({
  docs,
  preview,
  chunk,
  sides,
  picks: conflictPicks,
  modes: showModeSwitch = true,
}: ChunkCompareProps) {
  const t = useT()
  const [mode, setMode] = useState<'side' | 'overlay'>('side')
  const [opacity, setOpacity] = useState(50)
  const [zoom, setZoom] = useState(1)
  const first = useSideImage(docs, preview, sides[0].side, chunk.displayNode)
  const second = useSideImage(docs, preview, sides[1].side, chunk.displayNode)
  // Hooks must run on every render in the same order, so this one is called even if the caller
  // passes no picks. Undefined and null both become null here; the distinction between them
  // matters only for what is rendered below.
  const outcome = useSideImage(docs, preview, 'merged', chunk.displayNode, conflictPicks ?? null)
  const pictures = loadedImagesOf([first, second, outcome])
  // Width and height are maximized separately, so they can come from different images: 200×50 and
  // 100×300 give a frame of 200×300. The 1 keeps the frame valid before any image has loaded, when
  // the maximum of nothing would be -Infinity.
  const frame: ImageFrame = {
    width: Math.max(1, ...pictures.map(({ width }) => width)),
    height: Math.max(1, ...pictures.map(({ height }) => height)),
    zoom,
  }
  // Undefined picks leave out the third figure, null shows it with a hint to pick a side, and a
  // picks object shows the merge outcome. The overlay never draws the outcome. It reports an error
  // only if both sides failed; if one failed, the other is still drawn alone.
  return (
    <div className="branch-compare">
      <div className="branch-compare-bar">
        {showModeSwitch && (
          <SegmentedControl
            label={t('View')}
            value={mode}
            options={[
              { value: 'side', label: t('Side by side') },
              { value: 'overlay', label: t('Overlay') },
            ]}
            onChange={setMode}
          />
        )}
        {mode === 'overlay' && (
          <Slider label={t('Opacity')} value={opacity} min={0} max={100} onChange={setOpacity} />
        )}
        <span />
        <IconButton
          icon="24.minus.small"
          label={t('Zoom out')}
          onClick={() => setZoom(Math.max(MIN_ZOOM, zoom / ZOOM_STEP))}
        />
        <Button variant="ghost" onClick={() => setZoom(1)}>
          {t('Fit')}
        </Button>
        <IconButton
          icon="24.plus"
          label={t('Zoom in')}
          onClick={() => setZoom(Math.min(MAX_ZOOM, zoom * ZOOM_STEP))}
        />
      </div>
      {mode === 'side' ? (
        <div className="branch-sides">
          <VersionFigure shot={first} caption={sides[0].caption} frame={frame} />
          <VersionFigure shot={second} caption={sides[1].caption} frame={frame} />
          {conflictPicks !== undefined && (
            <VersionFigure
              shot={conflictPicks ? outcome : null}
              caption={t('After the merge')}
              none={conflictPicks ? t('state|Deleted') : t('Pick a side to see what comes out')}
              frame={frame}
            />
          )}
        </div>
      ) : first.state === 'error' && second.state === 'error' ? (
        <EmptyState icon="24.warning" title={t('Preview unavailable')} body={first.message} />
      ) : (
        <div className="branch-sides">
          <figure>
            <div className="branch-picture">
              <ImageStage frame={frame}>
                {loadedImagesOf([first]).map((picture) => (
                  <ScaledImage key="first" picture={picture} frame={frame} alt={sides[0].caption} />
                ))}
                {loadedImagesOf([second]).map((picture) => (
                  <ScaledImage
                    key="second"
                    picture={picture}
                    frame={frame}
                    alt={sides[1].caption}
                    opacity={opacity / 100}
                  />
                ))}
              </ImageStage>
            </div>
          </figure>
        </div>
      )}
    </div>
  )
}

interface FigureProps {
  /** Null while there is nothing to show, for example because conflicts are undecided. */
  shot: SideImageState | null
  /**
   * Also used as the alternative text of the image.
   */
  caption: string
  frame: ImageFrame
  /** The text to show if there is no image. */
  none?: string
}

/**
 * The order of the checks matters: a missing state comes first, because the later checks read its
 * fields. The empty text serves two cases, a missing state and a version that loaded without a
 * picture. Only the second has a fallback text.
 */
function VersionFigure({ shot: imageState, caption, frame, none: emptyText }: FigureProps) {
  const t = useT()
  return (
    <figure>
      <figcaption>{caption}</figcaption>
      <div className="branch-picture">
        {!imageState ? (
          <p>{emptyText}</p>
        ) : imageState.state === 'loading' ? (
          <Spinner size={16} />
        ) : imageState.state === 'error' ? (
          <p>{t('Preview unavailable')}</p>
        ) : imageState.picture ? (
          <ImageStage frame={frame}>
            <ScaledImage picture={imageState.picture} frame={frame} alt={caption} />
          </ImageStage>
        ) : (
          <p>{emptyText ?? t('Not in this version')}</p>
        )}
      </div>
    </figure>
  )
}

/**
 * Passes the frame to the stylesheet as custom properties. The ratio is a plain number, such as
 * 0.67 for 200×300. The cast is needed because the style type doesn't know custom property names.
 */
const ImageStage = ({
  frame: { width, height, zoom },
  children,
}: {
  frame: ImageFrame
  children: React.ReactNode
}) => (
  <div
    className="branch-stage"
    style={{ '--width': `${width}px`, '--ratio': width / height, '--zoom': zoom } as CSSProperties}
  >
    {children}
  </div>
)

interface ShownProps {
  picture: SideImage
  frame: ImageFrame
  alt: string
  opacity?: number
}

/**
 * The width is a share of the frame's width: an image 100 px wide in a frame of 200 px gets 50%.
 * Dividing by the image's own width instead would make every version look equally large. Without
 * an opacity, the style property stays unset.
 */
const ScaledImage = ({ picture, frame, alt, opacity }: ShownProps) => (
  <img
    src={picture.url}
    alt={alt}
    draggable={false}
    style={{ width: `${(100 * picture.width) / frame.width}%`, opacity }}
  />
)
