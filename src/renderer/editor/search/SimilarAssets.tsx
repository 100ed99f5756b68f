/*
 * Draws one button per search hit, and a click hands that hit to `insertSearchResult`. The view
 * decides the layout: in the grid, one computed tile size sets both the columns and the picture
 * frames, while the list shows names without pictures.
 */
import { computeTileGrid } from '../../../shared/components/asset-lists.ts'
import type { SearchHit } from '../../../shared/store/index.ts'
import { PanelSection, showToast, useT } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { insertSearchResult } from './insert-result.ts'
import { StoredThumbnail } from './StoredThumbnail.tsx'

/**
 * Lists components that match a search by their meaning, in the style of the Assets panel. `width` is the panel's width
 * in px.
 */
export function SimilarAssets({
  ed,
  hits,
  view,
  width,
}: {
  ed: EditorController
  hits: readonly SearchHit[]
  view: 'grid' | 'list'
  width: number
}) {
  const t = useT()
  // `useT` has to stay above this return, because React needs the same hooks in every render, even
  // when the hits come and go.
  if (hits.length === 0) return null
  // Handles its own failures, since the click handler discards the promise. A falsy result gives a
  // plain message, an exception an error.
  const place = async (hit: SearchHit) => {
    try {
      if (await insertSearchResult(ed, hit)) ed.focusCanvas()
      else showToast({ message: t("The instance couldn't be inserted") })
    } catch (error) {
      console.error('editor: a similar component could not be placed', error)
      showToast({ kind: 'error', message: t("The library component couldn't be loaded") })
    }
  }
  // Null in the list view, which also switches off the thumbnails below.
  const cell = view === 'grid' ? computeTileGrid('grid', width) : null
  return (
    <PanelSection title={t('Similar')} className="assets-group">
      <div
        className="assets-block"
        data-view={view}
        style={cell ? { gridTemplateColumns: `repeat(${cell.columns}, ${cell.width}px)` } : undefined}
      >
        {hits.map((hit) => {
          // The label shows the part after the last slash, so "Buttons/Primary" becomes "Primary";
          // a name without a slash stays whole, as -1 + 1 is 0.
          const { fileKey, nodeId, name, fileName } = hit.doc
          return (
            <button
              key={`${fileKey}/${nodeId}`}
              type="button"
              className="asset"
              data-view={view}
              aria-label={name}
              title={`${name}\n${fileName}`}
              onClick={() => void place(hit)}
            >
              {cell && (
                <span
                  className="asset-picture similar-frame"
                  style={{ width: cell.width, height: cell.height }}
                >
                  <StoredThumbnail hit={hit} className="similar-picture" />
                </span>
              )}
              <span className="asset-name">{name.slice(name.lastIndexOf('/') + 1).trim()}</span>
            </button>
          )
        })}
      </div>
    </PanelSection>
  )
}
