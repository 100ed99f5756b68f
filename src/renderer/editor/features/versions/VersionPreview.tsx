import { useEffect, useRef, useState } from 'react'
import { createEngine, type Engine } from '../../../../../engine/index.ts'
import { Spinner, size, useT } from '../../../design/index.ts'
import { currentTheme } from '../../../design/theme.ts'
import { syncViewportInsets } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { shownVersionOf } from '../../controller/shown-version.ts'
import { fonts } from '../../fonts/index.ts'
import { CanvasController } from '../../input/index.ts'
import { closeHistory } from './history.ts'

/** Shows an earlier version of the file over the canvas. The user can move around in it, but not change it. */
export function VersionPreview() {
  const id = useUi((ui) => ui.historyVersion)
  return id ? <VersionPreviewCanvas id={id} /> : null
}

/**
 * Displays versions of the file. The same engine shows all versions, so the camera stays in place when the user selects
 * another one.
 */
class VersionViewer {
  #engine: Promise<Engine> | null = null
  #controller: CanvasController | null = null
  #forgetInsets = () => {}
  #ended = false
  #wanted = ''

  constructor(
    private readonly ed: EditorController,
    private readonly canvas: HTMLCanvasElement,
  ) {}

  /** Shows a version. Resolves to false if the user selected another one or closed the preview in the meantime. */
  async show(versionId: string): Promise<boolean> {
    const { ed } = this
    this.#wanted = versionId
    const isLate = () => this.#ended || this.#wanted !== versionId
    const document = await ed.source.openVersion!(versionId)
    if (isLate()) return false
    const isFirst = this.#engine === null
    this.#engine ??= this.#start()
    const engine = await this.#engine
    if (isLate()) return false
    if (engine.load(document) !== 0) throw new Error('the version could not be read')
    engine.setViewerMode(true)
    engine.setTool('HAND')
    const looked = shownVersionOf(ed)
    // Show the page that the user was looking at, if it exists in this version.
    const wanted = looked.get().shown?.page ?? ed.store.page
    const pages = engine.pages().map(({ guid }) => guid)
    const page = pages.find((guid) => guid === wanted) ?? pages[0] ?? ''
    engine.setCurrentPage(page)
    if (isFirst) engine.setCamera(ed.engine.getCamera())
    looked.set({ shown: { id: versionId, engine, page } })
    return true
  }

  async #start(): Promise<Engine> {
    const theme = currentTheme().resolved === 'light' ? 'LIGHT' : 'DARK'
    const engine = await createEngine(this.canvas, { fonts, sessionID: 1, theme })
    if (this.#ended) engine.destroy()
    else {
      engine.setImageSource((hash) => this.ed.images.bytes(hash))
      this.#controller = new CanvasController(this.canvas, engine)
      this.#controller.attach()
      // Commands such as "Zoom to fit" must use only the part of the canvas that no panel covers.
      const view = document.querySelector<HTMLElement>('[data-canvas-view]')
      if (view) this.#forgetInsets = syncViewportInsets(engine, this.canvas, view)
      engine.setBottomBar(size.toolbar + size['toolbar-bottom'])
    }
    return engine
  }

  destroy() {
    this.#ended = true
    shownVersionOf(this.ed).set({ shown: null })
    this.#controller?.detach()
    this.#forgetInsets()
    this.#engine?.then(
      (engine) => engine.destroyed || engine.destroy(),
      () => {},
    )
  }
}

function VersionPreviewCanvas({ id }: { id: string }) {
  const t = useT()
  const ed = useEditor()
  const place = useRef<HTMLDivElement>(null)
  const viewer = useRef<VersionViewer | null>(null)
  const [state, setState] = useState<'loading' | 'shown' | 'failed'>('loading')
  useEffect(() => {
    // Create a new canvas each time, because a canvas can't be drawn on again after its engine was destroyed.
    const canvas = document.createElement('canvas')
    canvas.id = 'version-preview-canvas'
    canvas.setAttribute('aria-label', t('Version preview'))
    place.current!.prepend(canvas)
    const made = new VersionViewer(ed, canvas)
    viewer.current = made
    return () => {
      made.destroy()
      canvas.remove()
    }
  }, [ed])
  useEffect(() => {
    let wanted = true
    setState('loading')
    viewer.current!.show(id).then(
      (shown) => wanted && shown && setState('shown'),
      (error) => {
        console.warn("version history: couldn't open the version", error)
        if (wanted) setState('failed')
      },
    )
    return () => {
      wanted = false
    }
  }, [id, ed])
  return (
    // Keys pressed here must not reach the document behind the preview.
    <div
      ref={place}
      className="version-preview"
      onKeyDown={(event) => {
        event.stopPropagation()
        if (event.key === 'Escape') closeHistory(ed)
      }}
    >
      {state === 'loading' && <Spinner size={24} />}
      {state === 'failed' && <p>{t("This version couldn't be opened")}</p>}
    </div>
  )
}
