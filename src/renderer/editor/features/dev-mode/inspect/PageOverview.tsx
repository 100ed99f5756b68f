/*
 * Shows what Dev Mode displays while nothing is selected: the page's name, a hint about code, a
 * list of designs and a button for the variables table. The designs and the check for variables
 * are read from the engine during render and memoized with the viewer document as a dependency.
 * Clicking a design changes the engine's selection and then moves the view to it. Local state only
 * records whether the full list is shown and whether the variables dialog is open.
 */
import { useMemo, useState } from 'react'
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { layerTypeLabel } from '../../../../../shared/dev/box.ts'
import { isDesign, isGroup } from '../../../../../shared/document/layer-kinds.ts'
import { Button, Icon, PanelSection, useT } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useCurrentPage, useEditor, usePages } from '../../../controller/hooks.ts'
import { editorLayerIcon, type LayerRowDetails } from '../../../layers/layer-icons.ts'
import { CodeLanguageMenu, type CodeSettings } from '../code/CodeLanguageMenu.tsx'
import { useViewerDoc } from '../viewer-doc.ts'
import { VariablesDialog } from './VariablesDialog.tsx'

/** Number of designs that are listed before the user clicks "Show more". */
const MAX_LISTED_DESIGNS = 50

/**
 * Returns the designs on a page, frontmost first. Designs are the frames, components and sections directly on the page.
 */
function listDesignsOnPage({ engine }: EditorController, pageId: string): NodeRecord[] {
  // Only the child ids are needed here, so no fields are requested. If the page can't be read, the
  // list is empty.
  const ids = engine.readNode(pageId, { fields: [], childIds: true })?.childIds ?? []
  const fields = ['name', 'type', 'resizeToFit', 'isStateGroup', 'stackMode', 'stackWrap']
  // `toReversed` returns a copy, so the array from the engine keeps its order. The filter runs
  // last because it works on the records, not on the ids.
  return engine.readNodes(ids.toReversed(), { fields, rough: true }).filter(isDesign)
}

/** Shows the current page's designs and the file's variables while no layer is selected. */
export function PageOverview({ settings }: { settings: CodeSettings }) {
  const t = useT()
  const ed = useEditor()
  const doc = useViewerDoc()
  const page = useCurrentPage(ed.store)
  const name = usePages().find(({ guid }) => guid === page)?.name
  const [table, setTable] = useState(false)
  const [all, listAll] = useState(false)
  // The callback doesn't use `doc`. It is a dependency so that the designs are read again when the
  // viewer document is replaced.
  const designs = useMemo(() => listDesignsOnPage(ed, page), [ed, page, doc])
  const variables = useMemo(() => ed.engine.variables(null, { includeRemote: true }).length > 0, [ed, doc])
  // With 120 designs, 50 are listed and the button offers 70 more. With 50 or fewer, both lists
  // have the same length and the button is left out.
  const shown = all ? designs : designs.slice(0, MAX_LISTED_DESIGNS)
  return (
    <>
      <header className="dev-head">
        <div className="dev-head-name">
          <h2>{name || t('Page')}</h2>
        </div>
        <p className="dev-head-kind">
          <Icon name="16.document" />
          {t('Page')}
        </p>
      </header>
      <PanelSection title={t('Code')} actions={<CodeLanguageMenu {...settings} />}>
        <p className="dev-hint">{t('Select a layer to see its code.')}</p>
      </PanelSection>
      {designs.length > 0 && (
        <PanelSection title={t('Frames')}>
          <ul className="dev-rows">
            {shown.map((design) => (
              <li key={design.guid}>
                <button
                  type="button"
                  onClick={() => {
                    // Select first, because the zoom command takes no layer and works on the
                    // current selection.
                    ed.engine.setSelection([design.guid])
                    ed.engine.command('ZOOM_TO_SELECTION')
                  }}
                >
                  <Icon name={editorLayerIcon({ ...design, group: isGroup(design) } as LayerRowDetails)} />
                  <span>{design.name || t(layerTypeLabel(design))}</span>
                </button>
              </li>
            ))}
          </ul>
          {designs.length > shown.length && (
            <Button variant="ghost" onClick={() => listAll(true)}>
              {t('Show {count} more', { count: designs.length - shown.length })}
            </Button>
          )}
        </PanelSection>
      )}
      <PanelSection title={t('Variables')}>
        {variables ? (
          <Button fullWidth onClick={() => setTable(true)}>
            {t('Open variables table')}
          </Button>
        ) : (
          <p className="dev-hint">{t('This file has no variables.')}</p>
        )}
      </PanelSection>
      {table && <VariablesDialog onClose={() => setTable(false)} />}
    </>
  )
}
