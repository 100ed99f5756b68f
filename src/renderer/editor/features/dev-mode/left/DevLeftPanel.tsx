/*
 * Builds the left panel from the file header, the page list, the designs with a development status
 * and the layer tree. Page rows switch the engine's page, and the status section follows the
 * current page and selection that it reads through hooks. The sections share no local state: each
 * one reads the editor itself, and hides itself when it has nothing to offer.
 */
import { useMemo, useState } from 'react'
import { filterPagesByName } from '../../../../../shared/dev/panel/layers.ts'
import { readyForDevSectionContents } from '../../../../../shared/dev/review/ready.ts'
import {
  Button,
  IconButton,
  PageRow,
  PanelSection,
  ScrollArea,
  SearchField,
  useT,
} from '../../../../design/index.ts'
import { useCurrentPage, useEditor, useEngineSelection, usePages, useUi } from '../../../controller/hooks.ts'
import { EditorFileHeader } from '../../left-panel/EditorFileHeader.tsx'
import { EditorLayers } from '../../left-panel/EditorLayers.tsx'
import { NavStrip } from '../../left-panel/NavStrip.tsx'
import { useViewerDoc } from '../viewer-doc.ts'
import '../dev-mode.css'
import { StatusTag } from '../review/StatusTag.tsx'
import { boundsOfElement, canAnnotate, canHaveStatus, openFocusView, openStatusMenu } from '../state.ts'

/** The left panel of Dev Mode. It lists the pages, the designs that have a development status, and the layers. */
export function DevLeftPanel() {
  const t = useT()
  // The setting may be undefined, which counts as not minimized.
  const strip = useUi((ui) => ui.navMinimized === true)
  return (
    <section className="left-panel" aria-label={t('Layers panel')}>
      {strip && <NavStrip />}
      <EditorFileHeader />
      <PagesSection />
      <ReadyForDevSection />
      <PanelSection title={t('Layers')} className="dev-layers">
        <EditorLayers />
      </PanelSection>
    </section>
  )
}

function PagesSection() {
  const t = useT()
  const { engine, store } = useEditor()
  const pages = usePages()
  const current = useCurrentPage(store)
  // Null means that the search field is closed, and an empty string means that it is open without
  // a filter. Losing the focus closes the field and clears the filter. The page rows therefore
  // prevent the default action of a pointer press: otherwise the list could change under the
  // pointer before the click arrives.
  const [query, setQuery] = useState<string | null>(null)
  // With a single page there is nothing to switch to, so the section is hidden.
  if (pages.length < 2) return null
  return (
    <PanelSection
      title={t('Pages')}
      actions={
        <IconButton
          icon="24.search.small"
          label={t('Search pages')}
          aria-pressed={query !== null}
          // Keep the focus in the search field when the user presses this button. Otherwise, the field would close, and
          // the click would open it again.
          onPointerDown={(event) => event.preventDefault()}
          onClick={() => setQuery(query === null ? '' : null)}
        />
      }
    >
      {query !== null && (
        <div className="dev-search">
          <SearchField
            autoFocus
            label={t('Search pages')}
            value={query}
            onChange={setQuery}
            onBlur={() => setQuery(null)}
          />
        </div>
      )}
      <ScrollArea className="dev-pages">
        {filterPagesByName(pages, query ?? '').map(({ guid, name }) => (
          <PageRow
            key={guid}
            id={guid}
            name={name}
            current={guid === current}
            onPointerDown={(event) => event.preventDefault()}
            onSelect={() => {
              // A click on the current page must not reset the user's zoom and position. For
              // another page, the page is switched first so that the zoom command fits the new
              // content.
              if (guid === store.page) return
              engine.setCurrentPage(guid)
              engine.command('ZOOM_TO_FIT')
            }}
          />
        ))}
      </ScrollArea>
    </PanelSection>
  )
}

/** Lists the designs on the current page that have a development status, such as "Ready for dev". */
function ReadyForDevSection() {
  const t = useT()
  const ed = useEditor()
  const doc = useViewerDoc()
  const page = useCurrentPage(ed.store)
  const { refs } = useEngineSelection(ed.store)
  const [open, setOpen] = useState(true)
  // Evaluated inside the selector, so the answer is checked again when the UI state changes.
  const marks = useUi(() => canAnnotate(ed))
  // Adds up the designs with a status on all pages, not only the current one. Pages with 2, 0 and
  // 3 such designs give 5.
  const total = useMemo(
    () => ed.engine.pages().reduce((sum, { guid }) => sum + doc.devStatuses(guid).length, 0),
    [ed, doc],
  )
  // Only a single selected layer is offered for marking. With no layer or several layers selected,
  // the list is empty. Whether the layer can have a status is decided here, so the helper needs no
  // access to the editor.
  const section = readyForDevSectionContents({
    marked: doc.devStatuses(page),
    total,
    selected: refs.length === 1 ? refs.map((id) => ({ id, markable: canHaveStatus(ed, id) })) : [],
    marks,
  })
  if (!section) return null
  // `markable` is the layer that the button acts on. Null disables the button, and the click
  // handler checks it again before opening the status menu next to the button.
  const { markable, rows } = section
  return (
    <PanelSection title={t('Ready for development')} collapsible open={open} onOpenChange={setOpen}>
      {marks && (
        <Button
          fullWidth
          icon="24.dev-brackets"
          disabled={markable === null}
          onClick={({ currentTarget }) =>
            markable && openStatusMenu(ed, markable, boundsOfElement(currentTarget))
          }
        >
          {t('Mark as ready for dev')}
        </Button>
      )}
      {section.total !== null && (
        <button type="button" className="dev-design" onClick={() => ed.ui.set({ readyOpen: true })}>
          <span>{t('Ready for dev')}</span>
          <small>{section.total}</small>
        </button>
      )}
      <ScrollArea className="dev-pages">
        {rows.map(({ id, name, workflow, status }) => (
          <button key={id} type="button" className="dev-design" onClick={() => openFocusView(ed, id)}>
            <span>{name || t('Untitled')}</span>
            <StatusTag quiet workflow={workflow} status={status} />
          </button>
        ))}
      </ScrollArea>
    </PanelSection>
  )
}
