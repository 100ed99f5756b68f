/*
 * Draws the version in `ui.historyVersion` on a canvas of its own, with a second engine in viewer
 * mode. `Preview` creates the canvas and a `Viewer` once per editor, then calls `show` for each
 * new id. `show` loads the version and publishes the engine, version id and page through
 * `shownVersionOf(ed)`, where the page and layer lists read them. `end` must run when the preview
 * goes away: it empties that store and destroys the engine, even one that is still starting.
 */
import { useEffect, useRef, useState } from 'react'
import { createEngine, type Engine } from '../../../../../engine/index.ts'
import { Spinner, size, useT } from '../../../design/index.ts'
import { currentTheme } from '../../../design/theme.ts'
import { attachViewInsets } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { shownVersionOf } from '../../controller/shown-version.ts'
import { fonts } from '../../fonts/index.ts'
import { CanvasController } from '../../input/index.ts'
import { closeHistory } from './history.ts'

/** A version over the open document's canvas, to look around in. */
export function VersionPreview() {
  const id = useUi((ui) => ui.historyVersion)
  // Without a key, a change from one version id to another keeps `Preview` mounted and its engine
  // in use. A null id unmounts it, which ends the viewer.
  return id ? <Preview id={id} /> : null
}

/** One engine shows one version after another, so that the place a person looks at stays. */
class Viewer {
  /**
   * Holds the promise and not the engine, so that overlapping calls of `show` share one start.
   */
  #engine: Promise<Engine> | null = null
  #controller: CanvasController | null = null
  #forgetInsets = () => {}
  #ended = false
  #wanted = ''

  constructor(
    private readonly ed: EditorController,
    private readonly canvas: HTMLCanvasElement,
  ) {}

  /** False when another version was asked for meanwhile. */
  async show(id: string): Promise<boolean> {
    const { ed } = this
    this.#wanted = id
    // Checked after each await, because versions can arrive out of order. If A is asked for and
    // then B, the call for A finds B in `#wanted` and returns false before it loads anything into
    // the engine.
    const isLate = () => this.#ended || this.#wanted !== id
    const document = await ed.source.openVersion!(id)
    if (isLate()) return false
    const isFirst = this.#engine === null
    this.#engine ??= this.#start()
    const engine = await this.#engine
    if (isLate()) return false
    if (engine.load(document) !== 0) throw new Error('the version could not be read')
    engine.setViewerMode(true)
    engine.setTool('HAND')
    const looked = shownVersionOf(ed)
    // the page that somebody looks at stays, from one version to the next
    const wanted = looked.get().shown?.page ?? ed.store.page
    const pages = engine.pages().map(({ guid }) => guid)
    // With pages 1:0 and 2:0, a wanted 2:0 stays. If this version has no such page, the first one,
    // 1:0, is taken.
    const page = pages.find((guid) => guid === wanted) ?? pages[0] ?? ''
    engine.setCurrentPage(page)
    if (isFirst) engine.setCamera(ed.engine.getCamera())
    looked.set({ shown: { id, engine, page } })
    return true
  }

  async #start(): Promise<Engine> {
    const theme = currentTheme().resolved === 'light' ? 'LIGHT' : 'DARK'
    const engine = await createEngine(this.canvas, { fonts, sessionID: 1, theme })
    // `end` may have run while the engine was starting. The engine is still returned, but `show`
    // then stops because of `#ended`, and `end` skips it because it is already destroyed.
    if (this.#ended) engine.destroy()
    else {
      engine.setImageSource((hash) => this.ed.images.bytes(hash))
      this.#controller = new CanvasController(this.canvas, engine)
      this.#controller.attach()
      // what fits into the view isn't under the panels
      const view = document.querySelector<HTMLElement>('[data-canvas-view]')
      if (view) this.#forgetInsets = attachViewInsets(engine, this.canvas, view)
      engine.setBottomBar(size.toolbar + size['toolbar-bottom'])
    }
    return engine
  }

  end() {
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

function Preview({ id }: { id: string }) {
  const t = useT()
  const ed = useEditor()
  const place = useRef<HTMLDivElement>(null)
  const viewer = useRef<Viewer | null>(null)
  const [state, setState] = useState<'loading' | 'shown' | 'failed'>('loading')
  useEffect(() => {
    // a canvas whose engine ended can't be drawn on again
    const canvas = document.createElement('canvas')
    canvas.id = 'version-preview-canvas'
    canvas.setAttribute('aria-label', t('Version preview'))
    place.current!.prepend(canvas)
    const made = new Viewer(ed, canvas)
    viewer.current = made
    return () => {
      made.end()
      canvas.remove()
    }
  }, [ed])
  // Must stay below the effect that sets `viewer.current`, as effects run in order. `wanted` keeps
  // a late result or error of an earlier id from changing the state of the current one.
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
    // keys pressed here are not for the document behind it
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
