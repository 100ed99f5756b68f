/*
 * Shows a panel with format buttons while the page's board has no posts and the user hasn't closed
 * the panel. A format button creates the post first and then moves the camera, because the target
 * is taken from the layout that includes the new post. Closing and the template button only write
 * to the UI state. In view-only mode the format buttons are disabled and the hint about agents is
 * hidden.
 */
import { findFormat } from '../../../../../shared/social/index.ts'
import { Button, IconButton, useT } from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { componentForSlot } from '../../../registry.ts'
import { isBoardShown, layoutOfBoard, socialOf, useSocialBoard } from '../../../social/board.ts'
import { animateCameraTo, viewFittingSection } from '../../../social/board-camera.ts'
import { hasAgentsPanel } from '../../../social/post-menu.ts'
import { createAndSelectPost } from '../toolbar/new-post.ts'

declare module '../../../controller/ui-state.ts' {
  interface EditorUiState {
    /**
     * Optional, so a missing value counts as not closed. It lives in the UI state rather than in
     * the component, so it outlasts unmounting.
     */
    socialStarterClosed?: boolean
  }
}

/**
 * The order here is the order of the buttons. An id that `findFormat` doesn't know yields no
 * button instead of an error.
 */
const STARTER_FORMATS = ['instagram.post', 'instagram.story', 'instagram.reel', 'linkedin.landscape']

/** Offers formats and templates for the first post of an empty board. */
export function BoardStarter() {
  const t = useT()
  const ed = useEditor()
  const { page, posts, others } = useSocialBoard()
  const closed = useUi((ui) => ui.socialStarterClosed === true)
  const viewOnly = useUi((ui) => ui.viewOnly === true)
  // This return has to stay below the hooks, which React must call in the same order on each
  // render.
  if (!page || posts.length > 0 || closed) return null
  return (
    <section
      className="social-starter"
      data-beside={others ? '' : undefined}
      aria-label={t('Start the board')}
    >
      <header>
        <h2>{t('No designs on this board yet — what shall we start with?')}</h2>
        <IconButton
          icon="24.close.small"
          label={t('Close')}
          onClick={() => ed.ui.set({ socialStarterClosed: true })}
        />
      </header>
      <div className="social-starter-formats">
        {STARTER_FORMATS.flatMap((id) => findFormat(id) ?? []).map(({ id, name, width, height }) => (
          <Button
            key={id}
            size="large"
            icon="24.plus.small"
            disabled={viewOnly}
            tooltip={`${width} × ${height}`}
            onClick={() => {
              // on a page that isn't a board, the new post can be outside the view, so zoom to it
              createAndSelectPost(ed, id, { zoom: !isBoardShown(ed) })
              // show the new post together with the free space for the next one
              const [section] = layoutOfBoard(socialOf(ed).get()).sections
              // The layout is read afresh above, since the values from the render predate the new
              // post. The first section is enough because the board was empty before, and a
              // section is taken to have at least one grid.
              if (section && isBoardShown(ed))
                animateCameraTo(ed, viewFittingSection(section.grids[0]!.frame))
            }}
          >
            {t(name)}
          </Button>
        ))}
        {componentForSlot('left.social-templates') && (
          <Button
            size="large"
            icon="24.window.layout"
            onClick={() => ed.ui.set({ railTab: 'templates', variablesOpen: false })}
          >
            {t('Start from a template')}
          </Button>
        )}
      </div>
      {hasAgentsPanel() && !viewOnly && (
        <p className="social-starter-hint">
          {t('or tell the agent on the left — its designs land in their grids here')}
        </p>
      )}
    </section>
  )
}
