import { useCallback, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { type Rgba, srgbToP3 } from '../../../shared/design/color.ts'
import { useLogoutOnQuitNotice } from '../../account/use-short-session-notice.ts'
import { earlyInputOfPage } from '../../boot/early-input.ts'
import {
  EmptyState,
  ReturnFocusProvider,
  ScreenColorConverter,
  ToastHost,
  TooltipManager,
  useApplyTheme,
  useT,
} from '../../design/index.ts'
import { EditorContext, type EditorController } from '../controller/controller.ts'
import '../features/all.ts'
import { replayEarlyInput } from '../input/early-input.ts'
import { DelayedProgressBar } from '../route/DelayedProgressBar.tsx'
import type { DocumentSource } from '../source/document-source.ts'
import './editor.css'
import { type InitialView, openEditor } from './open-editor.ts'
import { CanvasLayers, CanvasViewContents, LeftSidebar, Overlays, PageSlots, RightSidebar } from './Slots.tsx'
import { UnsavedNotice } from './UnsavedNotice.tsx'

export interface EditorAppProps {
  /** The document to edit. Null while it is being opened; the editor shows empty panels until then. */
  source: DocumentSource | null
  /** Whether no file was requested yet. The page then shows no progress bar. */
  waiting?: boolean
  /** Leaves the editor and goes to the file browser. */
  onBackToFiles?: () => void
  /** Called when the document is visible on the canvas. Panels and tools appear after that. */
  onFirstFrame?: () => void
  onReady?: (ed: EditorController) => void
  initialView?: InitialView
}

/** The result of opening a document: its editor, or an error. */
interface OpeningResult {
  source: DocumentSource
  ed: EditorController | null
  error: string | null
}

const doNothing = () => {}
const engineTheme = (theme: 'light' | 'dark') => (theme === 'light' ? 'LIGHT' : 'DARK')

/** The editor of one document, with the canvas at the back and the panels and overlays in front of it. */
export function EditorApp({
  source,
  waiting = false,
  onBackToFiles,
  onFirstFrame,
  onReady,
  initialView = 'fit',
}: EditorAppProps) {
  const t = useT()
  const { resolved: theme } = useApplyTheme()
  const area = useRef<HTMLDivElement>(null)
  const view = useRef<HTMLDivElement>(null)
  const [outcome, setOutcome] = useState<OpeningResult | null>(null)
  const current = outcome?.source === source ? outcome : null
  const ed = current?.ed ?? null
  const [drawn, setDrawn] = useState<DocumentSource | null>(null)
  // keep these values in a ref instead of the effect's dependencies, so that a change of the theme doesn't open the
  // file again
  const latest = useRef({ theme, initialView })
  latest.current = { theme, initialView }

  useEffect(() => {
    const [areaElement, viewElement] = [area.current, view.current]
    if (!source || !areaElement || !viewElement) return
    const given = new AbortController()
    let close = () => {}
    let pictureAt = 0
    let whole: Promise<void> | undefined
    const options = {
      theme: engineTheme(latest.current.theme),
      initialView: latest.current.initialView,
      // render at once, otherwise the progress bar would cover the document until everything is set up
      onPicture: () => {
        flushSync(() => setDrawn(source))
        pictureAt = performance.now()
        whole = earlyInputOfPage().whole()
      },
      onFirstFrame,
    } as const
    openEditor(source, { area: areaElement, view: viewElement }, options, given.signal).then(
      (opened) => {
        if (given.signal.aborted) return opened?.close()
        if (!opened) return
        close = opened.close
        // render at once, otherwise the first frames of a large document would delay the panels
        flushSync(() => setOutcome({ source, ed: opened.ed, error: null }))
        const play = () => void replayEarlyInput(earlyInputOfPage(), opened.ed, pictureAt)
        void whole?.then(play)
        earlyInputOfPage().onMore(play)
      },
      (reason) => {
        console.error('editor:', reason)
        const error = reason instanceof Error ? reason.message : String(reason)
        if (given.signal.aborted) return
        earlyInputOfPage().drop()
        setOutcome({ source, ed: null, error })
      },
    )
    return () => {
      given.abort()
      earlyInputOfPage().onMore(null)
      close()
    }
  }, [source])

  useLogoutOnQuitNotice()
  useEffect(() => {
    if (ed && !ed.engine.destroyed) ed.engine.setTheme(engineTheme(theme))
  }, [ed, theme])
  useEffect(() => ed?.setBackToFiles(onBackToFiles ?? null), [ed, onBackToFiles])
  useEffect(() => {
    if (ed) onReady?.(ed)
  }, [ed])
  useEffect(() => {
    if (!ed) return
    // Pass images to the engine only after the first frames, because large images would delay these. The first frames
    // show blurred placeholders instead.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => ed.images.releaseUploads())
    })
    const hidden = setTimeout(() => ed.images.releaseUploads(), 1000)
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(hidden)
    }
  }, [ed])
  useEffect(() => {
    // when the user pinches, or turns the wheel with a modifier key, zoom only the canvas and not the whole page
    const keep = (event: WheelEvent) => {
      if (event.ctrlKey || event.metaKey) event.preventDefault()
    }
    window.addEventListener('wheel', keep, { passive: false })
    return () => window.removeEventListener('wheel', keep)
  }, [])

  const fromScreen = useCallback(
    (color: Rgba) =>
      ed?.engine.colorProfile === 'DISPLAY_P3' ? { ...color, ...srgbToP3(color.r, color.g, color.b) } : color,
    [ed],
  )

  return (
    <EditorContext value={ed}>
      <ScreenColorConverter value={fromScreen}>
        <ReturnFocusProvider value={ed?.focusCanvas ?? doNothing}>
          <div className="editor" data-editor="">
            <div className="editor-canvas" data-canvas-area="" ref={area}>
              {ed ? (
                <CanvasLayers />
              ) : waiting || (drawn && drawn === source && !current) ? null : (
                <div className="editor-status" role="status" data-canvas-opening="">
                  {current?.error ? (
                    <EmptyState
                      size="page"
                      icon="24.file"
                      title={t('The file could not be opened: {error}', { error: current.error })}
                    />
                  ) : (
                    <DelayedProgressBar />
                  )}
                </div>
              )}
            </div>
            <div className="editor-chrome" data-chrome="">
              {ed ? <LeftSidebar /> : <div className="editor-placeholder" data-side="left" />}
              <div className="editor-view" data-canvas-view="" ref={view}>
                {ed && <CanvasViewContents />}
              </div>
              {ed ? <RightSidebar /> : <div className="editor-placeholder" data-side="right" />}
            </div>
            {ed && <Overlays />}
            {ed && <UnsavedNotice />}
          </div>
          <PageSlots />
          <TooltipManager />
          <ToastHost />
        </ReturnFocusProvider>
      </ScreenColorConverter>
    </EditorContext>
  )
}
