/** A read-only copy of a file, for whoever has its address: `?preview&p=ID`, or one HTML file by itself. */
import { useEffect, useRef, useState } from 'react'
import { createEngine, type Engine } from '../../../engine/index.ts'
import { codeSections, sectionsText } from '../../shared/dev/code.ts'
import { renderEngineExport } from '../../shared/export/pipeline.ts'
import { dateText } from '../../shared/i18n/times.ts'
import { applyLocale, LOCALE_STORAGE_KEY } from '../boot/locale.ts'
import {
  Button,
  CodeBlock,
  EmptyState,
  Icon,
  IconButton,
  Select,
  Spinner,
  ToastHost,
  TooltipManager,
  useT,
  useThemeRoot,
} from '../design/index.ts'
import { CanvasController } from '../editor/input/canvas-controller.ts'
import { ViewerDoc } from '../editor/inspect/viewer-doc.ts'
import { kept } from '../kept.ts'
import { measure } from '../present/use-engine.ts'
import { type LoadedPreview, loadPreview } from './load.ts'
import './preview.css'

/** Whoever opens it has no settings here: it speaks their browser's language. */
async function loadInTheirLanguage(): Promise<LoadedPreview> {
  if (kept(LOCALE_STORAGE_KEY) === null) await applyLocale(navigator.language.slice(0, 2)).catch(() => {})
  return loadPreview()
}

export default function PreviewRoute() {
  useThemeRoot()
  const t = useT()
  const [preview, setPreview] = useState<LoadedPreview | { error: string } | null>(null)
  useEffect(() => {
    loadInTheirLanguage().then(setPreview, (error: Error) => setPreview({ error: error.message }))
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

/** The engine on the canvas, with the shown page in it. */
function usePreviewEngine({ document, image, manifest }: LoadedPreview, page: string) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const [engine, setEngine] = useState<Engine | null>(null)
  const [error, setError] = useState<string | null>(null)
  const { inspect } = manifest.options
  useEffect(() => {
    const element = canvas.current!
    const ends: (() => void)[] = []
    let isGone = false
    createEngine(element, { theme: 'LIGHT', wire: 'kiwi' })
      .then((made) => {
        ends.push(() => made.destroy())
        if (isGone) return made.destroy()
        made.setImageSource(image)
        made.loadKiwi(document)
        made.setViewerMode(true, { inspect })
        const watch = new ResizeObserver(() => element.clientWidth && measure(made, element))
        watch.observe(element)
        measure(made, element)
        ends.unshift(new CanvasController(element, made).attach(), () => watch.disconnect())
        setEngine(made)
      })
      .catch((reason: Error) => setError(reason.message))
    return () => {
      isGone = true
      for (const end of ends) end()
    }
  }, [document, image, inspect])
  useEffect(() => {
    if (!engine || engine.destroyed) return
    engine.setCurrentPage(page)
    engine.command('ZOOM_TO_FIT')
  }, [engine, page])
  return { canvas, engine, error }
}

function Viewer({ preview }: { preview: LoadedPreview }) {
  const t = useT()
  const { fileName, pages, options, expiresAt } = preview.manifest
  const [page, setPage] = useState(pages[0]?.id ?? '')
  const { canvas, engine, error } = usePreviewEngine(preview, page)
  const [selected, setSelected] = useState<string | null>(null)
  useEffect(() => {
    document.title = fileName
  }, [fileName])
  useEffect(
    () =>
      engine?.on('SELECTION_CHANGED', (event) =>
        setSelected((event as { refs?: string[] }).refs?.[0] ?? null),
      ),
    [engine],
  )
  const frames = pages.find(({ id }) => id === page)?.frames ?? []
  /** Chosen in the list, perhaps while the engine was still on its way. */
  const [asked, setAsked] = useState<{ frame: string } | null>(null)
  useEffect(() => {
    if (!engine || engine.destroyed || !asked) return
    engine.setSelection([asked.frame])
    engine.command('ZOOM_TO_SELECTION')
  }, [engine, asked])
  return (
    <div className="preview">
      <header className="preview-bar">
        <b>{fileName}</b>
        {expiresAt !== null && (
          <span className="preview-note">{t('Until {date}', { date: dateText(expiresAt) })}</span>
        )}
        <span className="preview-gap" />
        <IconButton icon="24.minus" label={t('Zoom out')} onClick={() => engine?.command('ZOOM_OUT')} />
        <IconButton icon="24.plus" label={t('Zoom in')} onClick={() => engine?.command('ZOOM_IN')} />
        <Button onClick={() => engine?.command('ZOOM_TO_FIT')}>{t('Zoom to fit')}</Button>
      </header>
      <nav className="preview-left" aria-label={t('Pages')}>
        {pages.length > 1 && (
          <Select
            label={t('Page')}
            value={page}
            options={pages.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={setPage}
          />
        )}
        <ul>
          {frames.map(({ id, name }) => (
            <li key={id}>
              <button type="button" aria-current={id === selected} onClick={() => setAsked({ frame: id })}>
                <Icon name="16.frame" />
                <span>{name || t('Untitled')}</span>
              </button>
            </li>
          ))}
        </ul>
      </nav>
      <main className="preview-canvas">
        {error && <EmptyState size="page" icon="24.file" title={error} />}
        <canvas ref={canvas} tabIndex={0} aria-label={fileName} />
      </main>
      {(options.inspect || options.export) && (
        <aside className="preview-right" aria-label={t('Inspect')}>
          {engine && selected ? (
            <Inspector engine={engine} layer={selected} preview={preview} />
          ) : (
            <p className="preview-note">{t('Select a layer to see how it is built.')}</p>
          )}
        </aside>
      )}
    </div>
  )
}

const SCALE = 2

function Inspector({ engine, layer, preview }: { engine: Engine; layer: string; preview: LoadedPreview }) {
  const t = useT()
  const input = new ViewerDoc(engine).inspect(layer)
  if (!input) return null
  const { name, size } = input.node
  const { inspect, export: exports } = preview.manifest.options
  const save = async (imageType: 'PNG' | 'SVG') => {
    const constraint = { type: 'CONTENT_SCALE', value: imageType === 'PNG' ? SCALE : 1 } as const
    const { bytes } = await renderEngineExport(engine, preview.image, [layer], { imageType, constraint })
    if (!bytes) return
    const link = document.createElement('a')
    link.href = URL.createObjectURL(new Blob([bytes as BlobPart]))
    link.download = `${(name || t('Untitled')).replace(/[/\\:]/g, '-')}.${imageType.toLowerCase()}`
    link.click()
    setTimeout(() => URL.revokeObjectURL(link.href), 1000)
  }
  return (
    <>
      <h2>{name || t('Untitled')}</h2>
      {size && (
        <p className="preview-note">
          {Math.round(size.x * 100) / 100} × {Math.round(size.y * 100) / 100}
        </p>
      )}
      {inspect && <CodeBlock code={sectionsText(codeSections(input, 'css'))} />}
      {exports && (
        <footer>
          <Button onClick={() => void save('PNG')}>{t('Save as {format}', { format: 'PNG' })}</Button>
          <Button onClick={() => void save('SVG')}>{t('Save as {format}', { format: 'SVG' })}</Button>
        </footer>
      )}
    </>
  )
}
