/*
 * Renders the sidebar content that summarises the whole social board and offers shortcuts into it.
 * Everything shown is worked out during rendering from the board that `useSocialBoard` returns, so
 * the component keeps no state of its own. From there, its buttons lead to three places: the
 * camera moves to a grid, the posts with problems become the selection, or the export dialog opens
 * with the approved posts.
 */
import { tp } from '../../../../../shared/i18n/index.ts'
import {
  POST_STATUSES,
  platformName,
  type SectionGrid,
  STATUS_LABEL,
} from '../../../../../shared/social/index.ts'
import { isBrandLibraryAvailable, useBrands } from '../../../../brands/brands-repository.ts'
import { Button, PanelSection, useT } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { selectOnTheirPage } from '../../../controller/select.ts'
import { BrandPicker } from '../../../social/BrandPicker.tsx'
import { layoutOfBoard, postsInOrder, useSocialBoard } from '../../../social/board.ts'
import { animateCameraTo, canvasSize } from '../../../social/board-camera.ts'
import { formatName } from '../../../social/format-name.ts'
import { canExport, openExportDialog } from '../../../social/post-menu.ts'

/**
 * Centres the camera on the grid at the largest zoom, up to 1, at which it fits with a margin of
 * 120 in width and 160 in height. On a canvas of 1120 × 960, a grid of 2000 × 400 gives min(1000 /
 * 2000, 800 / 400, 1) = 0.5.
 */
function zoomToGrid(ed: EditorController, { x, y, width, height }: SectionGrid) {
  const room = canvasSize()
  // A grid without height counts as 1 high, which keeps the division finite. The last argument
  // stops a small grid from being enlarged beyond its real size.
  const zoom = Math.min((room.width - 120) / width, (room.height - 160) / Math.max(1, height), 1)
  animateCameraTo(ed, { x: x + width / 2, y: y + height / 2, zoom })
}

/**
 * The right panel while nothing on the board is selected. It shows the brand, the number of posts in each status, the
 * grids, problems, and a button for exporting.
 */
export function BoardPanel() {
  const t = useT()
  const ed = useEditor()
  const board = useSocialBoard()
  // render again when the brands have been loaded, because they define formats of their own
  useBrands()
  const exportable = useUi(() => canExport(ed))
  const { posts } = board
  const n = posts.length
  // Each grid keeps the platform of its section, because `label` needs it for formats that have no
  // name.
  const grids = layoutOfBoard(board).sections.flatMap(({ platform, grids: list }) =>
    list.map((grid) => ({ platform, grid })),
  )
  // A format without a name is labelled with its platform and a generic size. If the platform has
  // no name either, "Other sizes" takes its place.
  const label = (platform: string, formatId: string) => {
    const name = formatName(formatId)
    return name ? t(name) : `${platformName(platform) ?? t('Other sizes')} · ${t('Other size')}`
  }
  const idsOf = (list: typeof posts) => list.map(({ id }) => id)
  // This counts posts, not problems: a post with three problems adds one to the number shown.
  const troubled = posts.filter(({ data }) => data.problems.length > 0)
  // The set only answers whether a post is approved. The order comes from `postsInOrder`, so the
  // export dialog gets the posts as they follow each other on the board. With the order c, a, b
  // and approved posts a and c, the result is c, a.
  const isApproved = new Set(idsOf(posts.filter(({ data }) => data.status === 'approved')))
  const approved = postsInOrder(board).filter((id) => isApproved.has(id))
  return (
    <>
      {isBrandLibraryAvailable() && (
        <PanelSection title={t('Brand')}>
          <div className="social-board-brand">
            <BrandPicker />
          </div>
        </PanelSection>
      )}
      <PanelSection
        title={t('Status')}
        actions={<small className="design-quiet">{tp(n, '{n} design', '{n} designs')}</small>}
      >
        {n > 0 ? (
          <ul className="social-statuses">
            {POST_STATUSES.map((status) => {
              // The list is only rendered for n > 0, so the width of the bar never divides by
              // zero. With 3 of 12 posts in a status, the bar is 25% wide.
              const count = posts.filter(({ data }) => data.status === status).length
              return (
                <li key={status} data-status={status}>
                  <span>{t(STATUS_LABEL[status])}</span>
                  <small>{count}</small>
                  <i>
                    <b style={{ width: `${(count / n) * 100}%` }} />
                  </i>
                </li>
              )
            })}
          </ul>
        ) : (
          <p className="social-note">{t('No designs yet.')}</p>
        )}
      </PanelSection>
      {n > 0 && (
        <PanelSection title={t('Grids')}>
          <div className="social-grids">
            {grids.map(({ platform, grid }) => (
              <button key={grid.formatId} type="button" onClick={() => zoomToGrid(ed, grid)}>
                <span>{label(platform, grid.formatId)}</span>
                <small>{grid.ids.length}</small>
              </button>
            ))}
          </div>
        </PanelSection>
      )}
      {troubled.length > 0 && (
        <PanelSection title={t('Problems')}>
          <p className="social-note">
            {tp(
              troubled.length,
              '{n} design has problems the review found.',
              '{n} designs have problems the review found.',
            )}
          </p>
          <div className="social-actions">
            <Button onClick={() => selectOnTheirPage(ed, idsOf(troubled), true)}>{t('Select them')}</Button>
          </div>
        </PanelSection>
      )}
      {exportable && (
        <PanelSection title={t('Export')}>
          <p className="social-note">
            {approved.length > 0
              ? tp(
                  approved.length,
                  "{n} approved design, with the platforms' presets.",
                  "{n} approved designs, with the platforms' presets.",
                )
              : t('Approve designs in their Post tab to export them together.')}
          </p>
          <div className="social-actions">
            <Button disabled={!approved.length} onClick={() => openExportDialog(ed, approved)}>
              {t('Export approved…')}
            </Button>
          </div>
        </PanelSection>
      )}
    </>
  )
}
