/*
 * Shows an editable brand profile on the canvas and tells the engine how much height it takes up.
 * One component decides whether the card is wanted, and a second one places it at the frame of the
 * first grid in the board's layout. A resize observer passes the card's height plus the gap below
 * it to the engine, and the value returns to 0 when the card goes away.
 */
import { useEffect, useRef } from 'react'
import { tp } from '../../../../../shared/i18n/index.ts'
import { isBrandLibraryAvailable } from '../../../../brands/brands-repository.ts'
import { useT } from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { isBoardShown, layoutOfBoard, useSocialBoard } from '../../../social/board.ts'
import { pickAndSaveBrandAvatar, saveBrandProfile, useBrandProfile } from '../../../social/profile.ts'
import { boxAttribute, useCanvasElementPositioning } from '../board/canvas-boxes.ts'
import { useCanvasForwardingHandlers } from '../board/canvas-events.ts'
import { BrandAvatar, EditableField } from './parts.tsx'
import './preview.css'

/**
 * The profile of the board's brand, with its picture, name and description. It's shown on the canvas above the first
 * posts.
 */
export function BoardProfile() {
  const ed = useEditor()
  const alone = useUi((ui) => ui.socialView === 'asset')
  const { posts } = useSocialBoard()
  return isBrandLibraryAvailable() && isBoardShown(ed) && !alone && posts.length > 0 ? <ProfileCard /> : null
}

/**
 * The distance in px between the profile and the first container of posts below it. The container's name needs this
 * space.
 */
const DISTANCE_PX = 48

/**
 * Kept apart from `BoardProfile` so that these hooks, including the observer, run only while the
 * card is wanted.
 */
function ProfileCard() {
  const t = useT()
  const ed = useEditor()
  const board = useSocialBoard()
  const who = useBrandProfile()
  const through = useCanvasForwardingHandlers(ed)
  const writes = !useUi((ui) => ui.viewOnly === true)
  const layer = useRef<HTMLDivElement>(null)
  const frame = layoutOfBoard(board).sections[0]?.grids[0]?.frame
  useCanvasElementPositioning(ed, layer, [frame?.x, frame?.y])
  // Depends on `!frame` rather than `frame`. Without a frame nothing is rendered and there is no
  // card to observe, so the effect has to run again once a frame appears. A frame that merely
  // moves leaves the observer in place.
  useEffect(() => {
    const card = layer.current?.firstElementChild as HTMLElement | null | undefined
    if (!card) return
    const { engine } = ed
    const observer = new ResizeObserver(() => {
      if (!engine.destroyed) engine.setBoardCard(DISTANCE_PX + card.offsetHeight)
    })
    // Observing also triggers a first report, so the initial height needs no separate call. A card
    // 120 px high gives 48 + 120 = 168.
    observer.observe(card)
    return () => {
      observer.disconnect()
      // The engine may already be destroyed when this cleanup runs, so it's checked here too.
      if (!engine.destroyed) engine.setBoardCard(0)
    }
  }, [ed, !frame])
  // Has to stay below the hooks, since React needs them to run in the same order on every render.
  if (!frame) return null
  return (
    <div ref={layer} className="social-containers">
      <div className="canvas-profile" {...boxAttribute({ x: frame.x, y: frame.y, above: DISTANCE_PX })}>
        <button
          type="button"
          aria-label={t('Choose the profile picture')}
          disabled={!writes}
          onClick={() => void pickAndSaveBrandAvatar(ed, who)}
          {...through}
        >
          <BrandAvatar who={who} />
        </button>
        <div>
          <EditableField
            className="phone-name"
            label={t('Brand name')}
            value={who.brand?.name ?? ''}
            placeholder={who.name}
            maxLength={120}
            refusal={who.refusal}
            onCommit={(name) => void saveBrandProfile(ed, who, { name })}
          />
          <small>
            @{who.handle} · {tp(board.posts.length, '{n} design', '{n} designs')}
          </small>
          <EditableField
            className="phone-about"
            label={t('Description')}
            value={who.description}
            placeholder={t('Say what the brand is about')}
            maxLength={150}
            refusal={who.refusal}
            onCommit={(description) => void saveBrandProfile(ed, who, { description })}
          />
        </div>
      </div>
    </div>
  )
}
