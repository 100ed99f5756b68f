import { memo, useEffect, useMemo, useRef } from 'react'
import { IconButton, ScrollArea, tooltipProps, useT } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { LayerThumb } from '../../../layers/LayerThumb.tsx'
import { layerThumbnailsOf } from '../../../layers/layer-thumbnails.ts'
import { isBoardShown, postsInOrder, useSocialBoard } from '../../../social/board.ts'
import {
  focusPost,
  setSocialView,
  useFocusCameraOnPost,
  useFocusedPostId,
} from '../../../social/board-camera.ts'
import { NewPostButton } from '../toolbar/SocialToolbarSlot.tsx'
import './alone.css'

/** Moves the view to the post that is open, and shows a list of all posts for switching between them. */
export function OpenPostNavigator() {
  const ed = useEditor()
  const focus = useFocusedPostId()
  useFocusCameraOnPost(focus)
  const alone = useUi((ui) => ui.socialView === 'asset')
  return alone && isBoardShown(ed) ? <PostList focus={focus} /> : null
}

function PostList({ focus: openPostId }: { focus: string | null }) {
  const t = useT()
  const ed = useEditor()
  const board = useSocialBoard()
  // the button that leads back to the grid is usually in the navigation strip; show it here while that is hidden
  const railAway = useUi((ui) => ui.navMinimized === true || ui.uiMinimized)
  const rows = useMemo(() => {
    const byId = new Map(board.posts.map((post) => [post.id, post]))
    return postsInOrder(board).flatMap((id) => byId.get(id) ?? [])
  }, [board])
  return (
    <nav className="social-posts" aria-label={t('Posts')}>
      {railAway && (
        <IconButton icon="24.view.grid" label={t('Grid view')} onClick={() => setSocialView(ed, 'grid')} />
      )}
      <NewPostButton placement="bottom" />
      <ScrollArea className="social-posts-list">
        <ul aria-label={t('Posts')}>
          {rows.map(({ id, name }) => (
            <PostListItem key={id} ed={ed} id={id} name={name} selected={id === openPostId} />
          ))}
        </ul>
      </ScrollArea>
    </nav>
  )
}

interface PostCellProps {
  ed: EditorController
  id: string
  name: string
  selected: boolean
}

/** A post in the list. It's memoised, so that only posts that have changed are rendered again. */
const PostListItem = memo(function PostCell({ ed, id, name, selected }: PostCellProps) {
  const cell = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (selected) cell.current?.scrollIntoView({ block: 'nearest' })
  }, [selected])
  return (
    <li>
      <button
        ref={cell}
        type="button"
        aria-label={name}
        aria-current={selected || undefined}
        {...tooltipProps(name, undefined, 'right')}
        onClick={() => focusPost(ed, id)}
      >
        <PostThumbnail post={id} />
      </button>
    </li>
  )
})

/**
 * A small image of a post. With `asPlaced`, it's rotated as on the page. Screen readers skip the image, so lists must
 * name the post themselves.
 */
export function PostThumbnail({
  post,
  asPlaced: keepsPageRotation = false,
}: {
  post: string
  asPlaced?: boolean
}) {
  const ed = useEditor()
  const placed = keepsPageRotation && ed.engine.readNode(post, { fields: ['transform'] })?.transform
  const transform = placed
    ? `matrix(${placed.m00}, ${placed.m10}, ${placed.m01}, ${placed.m11}, 0, 0)`
    : undefined
  return (
    <span className="social-thumb" style={{ transform }} aria-hidden>
      <LayerThumb thumbs={layerThumbnailsOf(ed)} node={post} icon="24.frame" />
    </span>
  )
}
