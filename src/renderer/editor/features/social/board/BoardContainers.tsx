/*
 * Frames a board's posts by format with HTML elements laid over the canvas, as long as no single
 * post is open. The board's layout is turned into containers, and each container into background
 * strips, an outline, a card with name and post count, and a cell with the add button. Every
 * element carries its box as attributes, and one positioning hook works on the layer that holds
 * them all. The buttons also spread the canvas forwarding handlers.
 */
import { useMemo, useRef } from 'react'
import { BOARD } from '../../../../../shared/social/index.ts'
import { useLocale } from '../../../../boot/locale.ts'
import { useBrands } from '../../../../brands/brands-repository.ts'
import { IconButton, useT } from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { isBoardShown, layoutOfBoard, useSocialBoard } from '../../../social/board.ts'
import { canExport, openExportDialog } from '../../../social/post-menu.ts'
import { createAndSelectPost } from '../toolbar/new-post.ts'
import { boxAttribute, useCanvasElementPositioning } from './canvas-boxes.ts'
import { useCanvasForwardingHandlers } from './canvas-events.ts'
import { type BoardContainer, createContainers } from './containers.ts'
import './board.css'

/**
 * The containers on a board, each with the posts of one format. They show the format's name, and buttons for adding a
 * post and for exporting all.
 */
export function BoardContainers() {
  const ed = useEditor()
  const alone = useUi((ui) => ui.socialView === 'asset')
  // Both checks are needed, because a board can still count as shown while one of its posts is
  // open.
  return isBoardShown(ed) && !alone ? <ContainersLayer /> : null
}

/**
 * A component of its own, so that the layout and the positioning hook exist only while the
 * containers are visible.
 */
function ContainersLayer() {
  const locale = useLocale()
  const ed = useEditor()
  const board = useSocialBoard()
  const { brands } = useBrands()
  const layer = useRef<HTMLDivElement>(null)
  const containers = useMemo(() => {
    const posts = new Map(board.posts.map((post) => [post.id, post]))
    return createContainers(layoutOfBoard(board), posts)
    // `locale` and `brands` are dependencies, because the containers' names depend on the language and on the formats
    // that brands define
  }, [board, locale, brands])
  // The memoised array keeps its identity until the board, language or brands change, so it can
  // serve as a dependency here.
  useCanvasElementPositioning(ed, layer, [containers])
  return (
    <div ref={layer} className="social-containers">
      {containers.map(({ key, ...container }) => (
        <FormatContainer key={key} {...container} />
      ))}
    </div>
  )
}

/** Returns the areas of a container's background. It's drawn over the canvas, so the areas leave out the posts. */
function backgroundAreasOf({
  frame,
  ring,
  place,
  empty,
}: Pick<BoardContainer, 'frame' | 'ring' | 'place' | 'empty'>) {
  const { x, y, width: w, height: h } = frame
  const { pad } = BOARD
  // The first four areas are the edges. With a 100 × 80 frame at 0,0 and a pad of 10, they cover y
  // 0–10, y 70–80, x 0–10 and x 90–100. The side strips run the full height, so two strips overlap
  // in each corner.
  return [
    { x, y, w, h: pad },
    { x, y: y + h - pad, w, h: pad },
    { x, y, w: pad, h },
    { x: x + w - pad, y, w: pad, h },
    ...ring,
    place,
    ...empty,
  ]
}

/**
 * `rest` holds `ring` and `empty`, which only the background needs. The add button passes the last
 * id as `behind`, which is undefined for a container without posts.
 */
function FormatContainer({ formatId, name, ids, frame, place, ...rest }: Omit<BoardContainer, 'key'>) {
  const t = useT()
  const ed = useEditor()
  const through = useCanvasForwardingHandlers(ed)
  const viewOnly = useUi((ui) => ui.viewOnly === true)
  const exportable = useUi(() => canExport(ed))
  const { x, y, width, height } = frame
  return (
    <>
      <div className="social-ground">
        {backgroundAreasOf({ frame, place, ...rest }).map((area, i) => (
          <i key={i} {...boxAttribute(area)} />
        ))}
      </div>
      <div className="social-container" {...boxAttribute({ x, y, w: width, h: height })} />
      <div
        className="social-card"
        role="group"
        aria-label={name}
        {...boxAttribute({ x, y, w: width, above: 8 })}
      >
        <span>{name}</span>
        <small>{ids.length}</small>
        {exportable && (
          <IconButton
            icon="24.download"
            label={t('Export {name}', { name })}
            onClick={() => openExportDialog(ed, ids)}
            {...through}
          />
        )}
      </div>
      {!viewOnly && (
        <div className="social-place" {...boxAttribute(place)}>
          <IconButton
            icon="24.plus"
            label={t('New post in {name}', { name })}
            onClick={() => createAndSelectPost(ed, formatId, { behind: ids.at(-1), zoom: false })}
            {...through}
          />
        </div>
      )}
    </>
  )
}
