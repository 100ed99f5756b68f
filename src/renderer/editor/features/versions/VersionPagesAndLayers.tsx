/*
 * Shows the page list and layer tree of the engine that the version preview publishes through
 * `shownVersionOf`, and nothing while there is none. Data goes both ways through that store:
 * `Viewer.show` fills it, and choosing a page here writes the page back. Clicks on layers act on
 * the preview's engine and not on the document's, while the open and selected rows are local
 * state.
 */
import { useCallback, useMemo, useState, useSyncExternalStore } from 'react'
import { LayerRow, PageRow, PanelSection, size, useT, VirtualList } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { visibleRows } from '../../controller/layer-rows.ts'
import { createLayerTree } from '../../controller/layer-tree.ts'
import { type ShownVersion, shownVersionOf } from '../../controller/shown-version.ts'
import {
  editorLayerIcon,
  isBoldRow,
  layerIconShape,
  layerRowColors,
  layerTypeName,
  rowWithDetails,
} from '../../layers/layer-icons.ts'

/** Lists the pages and layers of the version that the user is looking at, in place of the document's own. */
export function VersionPagesAndLayers() {
  const store = shownVersionOf(useEditor())
  const { shown } = useSyncExternalStore(store.subscribe, store.get)
  if (!shown || shown.engine.destroyed) return null
  // The engine changes its page first, then the store gets a new object, so that subscribers
  // render with the engine already on that page. `Viewer.show` reads the page from the store
  // later, to keep it in the next version.
  const showPage = (page: string) => {
    shown.engine.setCurrentPage(page)
    store.set({ shown: { ...shown, page } })
  }
  return (
    <>
      <VersionPages shown={shown} onPage={showPage} />
      <VersionLayerTree key={`${shown.id} ${shown.page}`} shown={shown} />
    </>
  )
}

function VersionPages({ shown, onPage }: { shown: ShownVersion; onPage: (page: string) => void }) {
  const t = useT()
  // The id is needed here although the callback doesn't use it: the same engine loads one version
  // after another, so the engine alone wouldn't show that the pages changed.
  const pages = useMemo(() => shown.engine.pages(), [shown.engine, shown.id])
  return (
    <PanelSection title={t('Pages')} className="pages version-pages">
      {pages.map(({ guid, name }) => (
        <PageRow
          key={guid}
          id={guid}
          name={name}
          current={guid === shown.page}
          onSelect={() => onPage(guid)}
        />
      ))}
    </PanelSection>
  )
}

function VersionLayerTree({ shown: { engine, page } }: { shown: ShownVersion }) {
  const t = useT()
  // A new version can have the same engine and page id, which this `useMemo` wouldn't notice. The
  // parent's key, made of version and page, mounts the component anew instead. That also resets
  // the open and selected rows.
  const tree = useMemo(() => createLayerTree(engine, page), [engine, page])
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set())
  const [selected, select] = useState<string | null>(null)
  const rows = useMemo(() => visibleRows(tree, open), [tree, open])
  const renderRow = useCallback(
    (index: number) => {
      const { id, depth, expandable, expanded } = rows[index]!
      const row = tree.nodes.get(id)
      const look = rowWithDetails(tree, id)
      if (!row || !look) return null
      const parent = rowWithDetails(tree, row.parent)
      return (
        <LayerRow
          id={id}
          depth={depth}
          name={look.name ?? ''}
          icon={editorLayerIcon(look, parent)}
          iconLabel={t(layerTypeName(look, parent))}
          shape={layerIconShape(look)}
          {...layerRowColors(row)}
          expanded={expandable ? expanded : undefined}
          strong={isBoldRow(row, depth)}
          hidden={!look.visible}
          selected={id === selected}
          onClick={() => {
            select(id)
            // The double click's zoom command works on the engine's selection, which the clicks
            // before it have set here.
            engine.setSelection([id])
          }}
          onDoubleClick={() => engine.command('ZOOM_TO_SELECTION')}
          onToggleExpand={() => {
            const next = new Set(open)
            if (!next.delete(id)) next.add(id)
            setOpen(next)
          }}
        />
      )
    },
    [rows, tree, open, selected, engine, t],
  )
  return (
    <div className="layers">
      <VirtualList
        role="tree"
        label={t('Layers')}
        count={rows.length}
        rowHeight={size['layer-row']}
        renderRow={renderRow}
      />
    </div>
  )
}
