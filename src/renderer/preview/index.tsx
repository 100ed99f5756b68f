/**
 * Shows a read-only copy of a file to everyone who has its link: `?preview&p=ID`. A preview can also be a single HTML
 * file that contains this page and the document.
 */
import { useEffect, useRef, useState } from 'react'
import { createEngine } from '../../../engine/index.ts'
import { formatDate } from '../../shared/i18n/times.ts'
import { applyLocale, LOCALE_STORAGE_KEY } from '../boot/locale.ts'
import {
  Button,
  EmptyState,
  IconButton,
  PanelSection,
  Select,
  Spinner,
  ToastHost,
  TooltipManager,
  useApplyTheme,
  useT,
} from '../design/index.ts'
import { readDeviceValue } from '../device-storage.ts'
import { EditorContext, type EditorController } from '../editor/controller/controller.ts'
import { HoverDistances } from '../editor/features/dev-mode/HoverDistances.tsx'
import { EditorLayers } from '../editor/features/left-panel/EditorLayers.tsx'
import { CanvasController } from '../editor/input/canvas-controller.ts'
import { updateViewport } from '../present/use-engine.ts'
import { Inspector } from './Inspector.tsx'
import { type LoadedPreview, loadPreview } from './load-preview.ts'
import { createPreviewEditor } from './preview-editor.ts'
import './preview.css'

/**
 * Loads the preview. If the viewer has never chosen a language on this device, the page uses the language of the
 * browser.
 */
async function applyLocaleAndLoadPreview(): Promise<LoadedPreview> {
  // The language is set before loading starts, so that error messages created while loading are
  // already translated. Only the first two letters are used: `de-AT` becomes `de`. If the language
  // can't be applied, the failure is ignored and the preview still loads.
  if (readDeviceValue(LOCALE_STORAGE_KEY) === null)
    await applyLocale(navigator.language.slice(0, 2)).catch(() => {})
  return loadPreview()
}

/**
 * Holds one of three states: null while loading, an object with `error` after a failure, or the
 * loaded preview. `Viewer` is mounted only in the last case, so the code below it can rely on a
 * complete preview.
 */
export default function PreviewRoute() {
  useApplyTheme()
  const t = useT()
  const [preview, setPreview] = useState<LoadedPreview | { error: string } | null>(null)
  useEffect(() => {
    // The second argument of `then` turns a rejection into state, and its message becomes the
    // title of the error page.
    applyLocaleAndLoadPreview().then(setPreview, (error: Error) => setPreview({ error: error.message }))
  }, [])
  return (
    <>
      {!preview ? (
        <div className="preview-wait">
          <Spinner label={t('Opening the preview')} />
        </div>
      ) : 'error' in preview ? (
        <EmptyState size="page" icon="24.file" title={preview.error} />
      ) : (
        <Viewer preview={preview} />
      )}
      <TooltipManager />
      <ToastHost />
    </>
  )
}

/** Creates the engine and the editor for the preview's canvas, and shows one of its pages. */
function usePreviewEditor(preview: LoadedPreview, pageId: string) {
  // The engine is created in one effect and the page is chosen in another, so switching pages
  // keeps the engine and the loaded document.
  const { document, image, manifest } = preview
  const canvas = useRef<HTMLCanvasElement>(null)
  const [ed, setEditor] = useState<EditorController | null>(null)
  const [error, setError] = useState<string | null>(null)
  const { inspect } = manifest.options
  useEffect(() => {
    // The canvas is rendered from the first render on, even before an editor exists, so the ref is
    // already set when this effect runs.
    const element = canvas.current!
    // Cleanup functions, run from first to last. Whatever uses the engine has to come before the
    // entry that destroys it.
    const ends: (() => void)[] = []
    let isGone = false
    createEngine(element, { theme: 'LIGHT', wire: 'kiwi' })
      .then((made) => {
        // Registered before the document is loaded: if a later step throws, the error is shown and
        // the cleanup can still destroy the engine.
        ends.push(() => made.destroy())
        // The component may have gone while the engine was being created. The cleanup has then
        // already run with an empty list, so the engine must be destroyed here.
        if (isGone) return made.destroy()
        // The image source is set before the document is loaded, so it is in place by the time the
        // engine has layers to draw.
        made.setImageSource(image)
        made.loadKiwi(document)
        made.setViewerMode(true, { inspect })
        // A canvas with a width of 0, for example while it is hidden, is skipped, so the engine
        // keeps its last real size.
        const watch = new ResizeObserver(() => element.clientWidth && updateViewport(made, element))
        watch.observe(element)
        updateViewport(made, element)
        const { ed, end } = createPreviewEditor(made, preview)
        // `unshift` puts these before the engine's own entry. Cleanup therefore detaches the
        // input, stops the observer, disposes of the editor and its store, and destroys the engine
        // last.
        ends.unshift(new CanvasController(element, made).attach(), () => watch.disconnect(), end)
        setEditor(ed)
      })
      .catch((reason: Error) => setError(reason.message))
    return () => {
      isGone = true
      for (const end of ends) end()
    }
  }, [preview, document, image, inspect])
  const engine = ed?.engine
  useEffect(() => {
    // After a cleanup the state still holds the old editor until a new one is ready, so the engine
    // found here may already be destroyed.
    if (!engine || engine.destroyed) return
    engine.setCurrentPage(pageId)
    // the inspector appears together with the editor and makes the canvas narrower: tell the engine the new size
    updateViewport(engine, canvas.current!)
    // Zooming comes after the size update, because the fit depends on the size of the viewport
    // that the engine knows.
    engine.command('ZOOM_TO_FIT')
  }, [engine, pageId])
  return { canvas, ed, engine, error }
}

function Viewer({ preview }: { preview: LoadedPreview }) {
  const t = useT()
  const { fileName, pages, options, expiresAt } = preview.manifest
  // Starts on the first page in the manifest. The page menu appears only if there are at least
  // two.
  const [page, setPage] = useState(pages[0]?.id ?? '')
  const { canvas, ed, engine, error } = usePreviewEditor(preview, page)
  useEffect(() => {
    document.title = fileName
  }, [fileName])
  // The canvas must be mounted before an editor can exist, so the parts that need the editor
  // appear later, each inside its own `EditorContext`. The inspector is shown if the manifest
  // allows inspecting or exporting. With `inspect` false and `export` true, for example, it opens
  // with exports only, and hover distances are left out. The key on the layer list gives it fresh
  // state for each page.
  return (
    <div className="preview">
      <header className="preview-bar">
        <b>{fileName}</b>
        {expiresAt !== null && (
          <span className="preview-note">{t('Until {date}', { date: formatDate(expiresAt) })}</span>
        )}
        <span className="preview-gap" />
        <IconButton icon="24.minus" label={t('Zoom out')} onClick={() => engine?.command('ZOOM_OUT')} />
        <IconButton icon="24.plus" label={t('Zoom in')} onClick={() => engine?.command('ZOOM_IN')} />
        <Button onClick={() => engine?.command('ZOOM_TO_FIT')}>{t('Zoom to fit')}</Button>
      </header>
      <nav className="preview-left" aria-label={t('Layers')}>
        {pages.length > 1 && (
          <Select
            label={t('Page')}
            value={page}
            options={pages.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={setPage}
          />
        )}
        {ed && (
          <EditorContext value={ed}>
            <PanelSection title={t('Layers')} className="dev-layers">
              <EditorLayers key={page} />
            </PanelSection>
          </EditorContext>
        )}
      </nav>
      <main className="preview-canvas">
        {error && <EmptyState size="page" icon="24.file" title={error} />}
        <canvas ref={canvas} tabIndex={0} aria-label={fileName} />
        {ed && options.inspect && (
          <EditorContext value={ed}>
            <HoverDistances />
          </EditorContext>
        )}
      </main>
      {ed && (options.inspect || options.export) && (
        <EditorContext value={ed}>
          <Inspector exportsOnly={!options.inspect} />
        </EditorContext>
      )}
    </div>
  )
}
