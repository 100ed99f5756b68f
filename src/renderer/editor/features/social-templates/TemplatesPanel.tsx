/*
 * Shows the templates in the left panel as a gallery from which they can be clicked or dragged
 * onto the canvas. `useTemplates` supplies the list and refreshes it when the document or the
 * libraries change; `useTemplateFilter` narrows it and determines a format for each entry. That
 * format is used for both the picture and the insertion. Pointer presses go to
 * `handleTemplatePress`, which reports a running drag back through `setDrag`, so that the gallery
 * can draw the preview in a portal.
 */
import { useMemo, useState, useSyncExternalStore } from 'react'
import { chooseVariant } from '../../../../shared/social/index.ts'
import {
  Badge,
  Button,
  EmptyState,
  Icon,
  ignoreDoubleClick,
  Portal,
  ScrollArea,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { requestStarterTemplates } from '../../agents/studio/board-actions.ts'
import { LibraryAssetPreview, LocalAssetPreview } from '../../components/asset-previews.tsx'
import { useDocumentVersion, useEditor, useUi } from '../../controller/hooks.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import { BrandPicker } from '../../social/BrandPicker.tsx'
import { canWritePosts } from '../../social/board.ts'
import { useBoardBrand } from '../../social/board-brand.ts'
import { hasAgentsPanel } from '../../social/post-menu.ts'
import { allTemplates, type TemplateEntry, templateVariants } from '../../social/templates/template-list.ts'
import { NavStrip } from '../left-panel/NavStrip.tsx'
import { useTemplateFilter } from './gallery-filter.tsx'
import { type DraggedTemplate, handleTemplatePress, insertTemplateAsPost } from './insert-template.ts'
import './templates.css'

/**
 * The templates are read again when a field in one of these groups changes (bits of `FieldGroup`). They depend on all
 * groups.
 */
const TEMPLATE_FIELD_GROUPS = 255

/** Returns the templates of this file, followed by those of its libraries. */
export function useTemplates(): TemplateEntry[] {
  const ed = useEditor()
  const libraries = librariesOf(ed)
  // React calls both functions without a receiver and compares the results of `get` by identity,
  // so `get` must return the same value until the libraries change.
  const state = useSyncExternalStore(libraries.subscribe, libraries.get)
  const version = useDocumentVersion(TEMPLATE_FIELD_GROUPS)
  // `allTemplates` takes only `ed`, which stays the same object when its content changes. `state`
  // and `version` are listed as signals that the result is outdated; without them, the gallery
  // would keep showing an old list. Otherwise the same array is returned, which spares reading the
  // templates on each render.
  return useMemo(() => allTemplates(ed), [ed, state, version])
}

export function TemplatesPanel() {
  const t = useT()
  // An unset `navMinimized` counts as not minimised, so the strip appears in this panel only after
  // the navigation has been explicitly minimised.
  const strip = useUi((ui) => ui.navMinimized === true)
  return (
    <section className="left-panel" aria-label={t('Templates')}>
      {strip && <NavStrip />}
      <header className="assets-header">
        <h2>{t('Templates')}</h2>
      </header>
      <TemplateGallery />
    </section>
  )
}

function TemplateGallery() {
  const t = useT()
  const ed = useEditor()
  const brand = useBoardBrand()
  const templates = useTemplates()
  // Null while nothing is dragged. During a drag it holds the pointer's position and the name for
  // the label that follows it. Its `box` is null where a drop isn't possible; then the label stays
  // visible but the outline of the post disappears.
  const [drag, setDrag] = useState<DraggedTemplate | null>(null)
  // `templates` is kept beside `shown` to tell two empty states apart: if templates exist but none
  // passes the filters, the message says so; only a list without any templates offers to add a
  // library.
  const { shown, controls } = useTemplateFilter(templates)
  return (
    <>
      <div className="templates-filters">
        <BrandPicker />
        {controls}
      </div>
      <ScrollArea className="templates-scroll">
        {shown.length ? (
          <ul className="templates">
            {shown.map(({ entry, formatId }) => {
              // Shared by the pointer and the keyboard handler, so both insert the same way.
              // `formatId` is also what `TemplateImage` gets, which keeps the picture in line with
              // the format that is requested on insertion.
              const placing = { brand, formatId }
              return (
                <li key={entry.key}>
                  <button
                    type="button"
                    className="template"
                    aria-label={entry.name}
                    onPointerDown={(event) => handleTemplatePress(ed, entry, event, placing, setDrag)}
                    // only for the keyboard and screen readers, whose clicks have no pointer events;
                    // `handleTemplatePress` handles clicks of the mouse
                    onClick={(event) => event.detail === 0 && void insertTemplateAsPost(ed, entry, placing)}
                    {...tooltipProps(entry.name)}
                  >
                    <span className="template-picture">
                      <TemplateImage entry={entry} formatId={formatId} />
                      {entry.data.animated && (
                        <Badge>
                          <Icon name="16.play" />
                        </Badge>
                      )}
                    </span>
                    <span className="template-name">{entry.name}</span>
                    {entry.libraryName && <small>{entry.libraryName}</small>}
                  </button>
                </li>
              )
            })}
          </ul>
        ) : templates.length ? (
          <EmptyState icon="24.filter" title={t('No template matches')} />
        ) : (
          <EmptyState
            icon="24.window.layout"
            title={t('No templates yet')}
            body={t(
              'Save a finished post as a template, or add a library that has some: they can be dragged from here.',
            )}
            action={{
              label: t('Add library'),
              // Opens the dialog for libraries through the UI state. Once a library with templates
              // has been added, `useTemplates` notices the change and this empty state gives way
              // to the list.
              onClick: () => ed.ui.set({ librariesDialog: { tab: 'libraries' } }),
            }}
          >
            {hasAgentsPanel() && canWritePosts(ed) && (
              <Button variant="ghost" onClick={ignoreDoubleClick(() => void requestStarterTemplates(ed))}>
                {t('Make starter templates')}
              </Button>
            )}
          </EmptyState>
        )}
      </ScrollArea>
      {drag && (
        <Portal>
          {drag.box && (
            <span
              className="template-drop"
              style={{
                left: drag.box.left,
                top: drag.box.top,
                width: drag.box.width,
                height: drag.box.height,
              }}
            >
              <b>{drag.box.label}</b>
            </span>
          )}
          <span className="template-ghost" style={{ translate: `${drag.x}px ${drag.y}px` }}>
            {drag.name}
          </span>
        </Portal>
      )}
    </>
  )
}

/**
 * Size requested for the preview image, the same for local templates and those from libraries.
 */
const PICTURE = 96

/**
 * Draws an entry from its node if it has one, otherwise from its library asset. With a node, the
 * variant is chosen for the format selected in the filter, so the picture changes along with it.
 * If neither gives an image, nothing is drawn and the button still shows the template's name.
 */
function TemplateImage({ entry, formatId }: { entry: TemplateEntry; formatId: string | null }) {
  const ed = useEditor()
  const { node, asset, data } = entry
  const variant = node && chooseVariant(templateVariants(ed, node, data), data, formatId)
  if (variant) return <LocalAssetPreview node={variant.id} kind="COMPONENT" size={PICTURE} />
  return asset ? <LibraryAssetPreview asset={asset} size={PICTURE} /> : null
}
