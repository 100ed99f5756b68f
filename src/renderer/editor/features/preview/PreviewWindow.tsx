import { type PointerEvent as ReactPointerEvent, useEffect, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Engine, PresentState } from '../../../../../engine/index.ts'
import { capturePointer } from '../../../../shared/design/interaction.ts'
import { deviceScreenSize } from '../../../../shared/prototype/devices.ts'
import type { Vector } from '../../../../shared/schema/index.ts'
import { Icon, IconButton, MenuButton, OverlayWindow, useT } from '../../../design/index.ts'
import { deviceImageOf } from '../../../present/device/device-images.ts'
import { PresentationView } from '../../../present/PresentationView.tsx'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { fonts } from '../../fonts/index.ts'
import { createEditorPresentationSource, handOverPlayerEngine } from '../presentation/source.ts'
import { screenContaining } from '../presentation/start.ts'
import { startPreviewHeaderDrag } from './header-drag.ts'
import { applyPreviewOption, type PreviewChoices, previewMenuEntries } from './options.ts'
import { openPreviewWindow } from './pop-out.ts'
import './preview.css'
import {
  type Edge,
  HEADER_HEIGHT,
  initialViewerSize,
  type PreviewBox,
  resizeBoxToViewer,
  resizePreviewBox,
} from './sizing.ts'
import { ThemeSwitch } from './theme.tsx'

export interface Preview {
  page: string
  node: string | null
}

const EDGES: readonly Edge[] = [
  'top',
  'bottom',
  'left',
  'right',
  'top-left',
  'top-right',
  'bottom-left',
  'bottom-right',
]
/** Initial distance between the preview and the edge of the editor, in px. */
const MARGIN = 24

/**
 * Returns the size of the previewed screen. This is the size of the device that is chosen for the page. If none is
 * chosen, it's the size of the frame.
 */
function previewedScreenSize(ed: EditorController, screenId: string | null): Vector {
  const device = deviceScreenSize(
    ed.engine.readNode(ed.store.page, { fields: ['prototypeDevice'] })?.prototypeDevice,
  )
  const size = device ?? (screenId ? ed.engine.readNode(screenId, { fields: ['size'] })?.size : null)
  return size && size.x > 0 && size.y > 0 ? size : { x: 375, y: 812 }
}

function initialPreviewBox(ed: EditorController, screenId: string | null): PreviewBox {
  const room = { x: innerWidth / 3, y: innerHeight - HEADER_HEIGHT - 4 * MARGIN }
  const { x: w, y: h } = initialViewerSize(previewedScreenSize(ed, screenId), room)
  return { x: innerWidth - w - 240 - MARGIN, y: 2 * MARGIN + 32, w, h: h + HEADER_HEIGHT }
}

/**
 * Plays the page's prototype while the user edits it. The preview is in front of the canvas or in a separate window of
 * the system.
 */
export function PreviewWindow({ page, node, open }: Preview & { open: boolean }) {
  const ed = useEditor()
  const t = useT()
  const source = useMemo(() => createEditorPresentationSource(ed, page), [ed, page])
  const [box, setBox] = useState(() => initialPreviewBox(ed, node))
  const [popout, setPopout] = useState<{ win: Window; root: HTMLElement } | null>(null)
  const [state, setState] = useState<PresentState | null>(null)
  const engine = useRef<Engine | null>(null)
  const surface = useRef<HTMLSpanElement>(null)
  const [follow, setFollow] = useState(false)
  const close = () => ed.ui.set({ preview: null })
  useEffect(() => () => popout?.win.close(), [popout])
  useEffect(() => {
    if (!open) setPopout(null)
  }, [open])

  useEffect(() => {
    if (!follow || !open) return
    return ed.store.subscribe('selection', () => {
      const frame = screenContaining(ed)
      if (frame && ed.store.page === page && frame !== ed.ui.get().preview?.node)
        ed.ui.set({ preview: { page, node: frame } })
    })
  }, [ed, follow, open, page])

  const popOut = async (from = box): Promise<Window | null> => {
    const opened = await openPreviewWindow(from)
    if (!opened) return null
    // continue the prototype in the other window, and back in the editor when that window closes
    handOverPlayerEngine(ed, page)
    opened.win.addEventListener('pagehide', () => {
      setPopout((current) => {
        if (current !== opened) return current
        handOverPlayerEngine(ed, page)
        close()
        return null
      })
    })
    setPopout(opened)
    opened.win.focus()
    return opened.win
  }
  const restart = () => {
    const own = engine.current
    // a prototype without any frame can't restart; it starts by itself when a frame is added
    if (!own || own.destroyed || (state?.active && !state.screen)) return
    own.presentStop()
    own.presentStart({ page, ...(node && { node }) })
  }
  /**
   * Returns the viewer's size at 100 %. This is the size of the screen, or of the device image around it, if one is
   * shown.
   */
  const wholeSize = (): Vector => {
    const size = previewedScreenSize(ed, node)
    const art = state?.bareDevice ? deviceImageOf(state.devicePreset) : null
    if (!art) return size
    const turned = art.hole.w > art.hole.h !== size.x > size.y
    const unit = (turned ? size.y : size.x) / art.hole.w
    return turned ? { x: art.h * unit, y: art.w * unit } : { x: art.w * unit, y: art.h * unit }
  }
  const resize = (viewer: Vector) => {
    if (!popout) return setBox(resizeBoxToViewer(box, viewer, { x: innerWidth, y: innerHeight }))
    const { win } = popout
    win.resizeTo(viewer.x + win.outerWidth - win.innerWidth, viewer.y + win.outerHeight - win.innerHeight)
  }
  const choices: PreviewChoices = {
    follow,
    toggleFollow: () => setFollow(!follow),
    showActualSize: () => resize(wholeSize()),
    fitProportions() {
      const { x, y } = wholeSize()
      resize({ x: box.w, y: (box.w * y) / x })
    },
  }
  const choose = (id: string) => {
    const own = engine.current
    if (!own || own.destroyed || !state) return
    applyPreviewOption(own, state, id, choices)
    own.canvas?.focus({ preventScroll: true })
  }
  const options = () => (state ? previewMenuEntries(state, choices) : [])
  const onEdge = (edge: Edge) => (event: ReactPointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    const [x, y, start] = [event.clientX, event.clientY, box]
    const handle = event.currentTarget
    capturePointer(handle, event.pointerId)
    const move = (to: PointerEvent) =>
      setBox(resizePreviewBox(start, edge, to.clientX - x, to.clientY - y, to.shiftKey))
    handle.addEventListener('pointermove', move)
    handle.addEventListener('lostpointercapture', () => handle.removeEventListener('pointermove', move), {
      once: true,
    })
    event.preventDefault()
  }

  const player = (
    <PresentationView
      inline
      hidden={!open}
      source={source}
      page={page}
      node={node ?? undefined}
      fonts={fonts}
      onClose={close}
      onRestart={restart}
      onReady={(ready) => {
        // the window is small, so start with a scale that fits the screen's width; the user can change it
        if (engine.current !== ready) ready.presentSetOptions({ scale: 'FIT_WIDTH' })
        engine.current = ready
      }}
      onState={setState}
    />
  )
  // This element receives the pointer events while the user drags the header. The header itself is removed if the
  // preview moves to another window.
  const drags = <span ref={surface} className="preview-drag" />
  if (popout)
    return (
      <>
        {drags}
        {createPortal(
          <OverlayWindow window={popout.win}>
            <div className="preview-alone">{player}</div>
          </OverlayWindow>,
          popout.root,
        )}
      </>
    )
  return (
    <>
      {drags}
      <section
        className="preview"
        data-presentation=""
        aria-label={t('Preview')}
        hidden={!open}
        style={{ left: box.x, top: box.y, width: box.w, height: box.h }}
      >
        <header
          className="preview-header"
          onPointerDown={(event) => {
            engine.current?.canvas?.focus({ preventScroll: true })
            startPreviewHeaderDrag(event, { box, surface: surface.current!, place: setBox, popOut })
          }}
        >
          <h2>{t('Preview')}</h2>
          <ThemeSwitch node={node} />
          <IconButton icon="24.refresh" label={t('Restart')} shortcut="R" onClick={restart} />
          <MenuButton label={t('Options')} align="end" entries={options} onSelect={choose} tooltip>
            <Icon name="24.adjust.small" />
          </MenuButton>
          <IconButton
            icon="24.external"
            label={t('Open in a window of its own')}
            onClick={() => void popOut()}
          />
          <IconButton icon="24.close" label={t('Close')} shortcut="Esc" onClick={close} />
        </header>
        <div className="preview-viewer">{player}</div>
        {EDGES.map((edge) => (
          <span key={edge} className="preview-edge" data-edge={edge} onPointerDown={onEdge(edge)} />
        ))}
      </section>
    </>
  )
}
