import { type RefObject, useEffect, useRef, useState } from 'react'
import { createEngine, type Engine, type FontSupply } from '../../../engine/index.ts'
import { fill, followSource, type PresentationSource } from './source.ts'

interface Inputs {
  canvas: RefObject<HTMLCanvasElement | null>
  source: PresentationSource
  page?: string
  fonts?: FontSupply
  /** A prototype runs on the engine. */
  presenting: () => boolean
  /** The canvas has another size, or the document other layers. */
  changed: () => void
}

/** Tells an engine how large its canvas is, in the window that shows it. */
export function measure(engine: Engine, canvas: HTMLCanvasElement) {
  const { clientWidth, clientHeight, ownerDocument } = canvas
  const ratio = ownerDocument.defaultView?.devicePixelRatio || 1
  const [width, height] = [Math.max(1, clientWidth), Math.max(1, clientHeight)]
  engine.setViewport(
    width,
    height,
    ratio,
    Math.max(1, Math.round(width * ratio)),
    Math.max(1, Math.round(height * ratio)),
  )
}

/** The engine of one view: that of the view before, if it was handed on, else a new one with the page in it. */
export function useEngine({ canvas, source, page, fonts, presenting, changed }: Inputs) {
  const [ready, setReady] = useState<{ engine: Engine } | { error: string } | null>(null)
  const hear = useRef({ presenting, changed })
  hear.current = { presenting, changed }
  useEffect(() => {
    const element = canvas.current!
    let [gone, shown] = [false, false]
    const timer = setTimeout(() => {
      shown = true
    })
    const ends: (() => void)[] = [() => clearTimeout(timer)]
    const taken = source.takeEngine?.() ?? null
    let engine = taken
    const open = async () => {
      if (engine) engine.moveTo(element)
      else {
        engine = await createEngine(element, { theme: 'DARK', wire: 'kiwi', sessionID: 1, fonts })
        if (gone) return engine.destroy()
        if (source.images) engine.setImageSource(source.images)
        // until the prototype runs, a frame would show the canvas with all screens
        engine.setPaused(true)
        engine.setPartial({ subset: !!source.partial, screens: true })
        await fill(engine, source, page)
        if (gone) return engine.destroy()
      }
      const own = engine
      const watch = new (element.ownerDocument.defaultView ?? window).ResizeObserver(() => {
        if (own.destroyed || !element.clientWidth || !element.clientHeight) return
        measure(own, element)
        if (hear.current.presenting()) own.frameNow()
        hear.current.changed()
      })
      watch.observe(element)
      const lost = (event: Event) => {
        event.preventDefault()
        if (!own.destroyed) own.contextLost()
      }
      const restored = () => own.destroyed || own.contextRestored()
      element.addEventListener('webglcontextlost', lost)
      element.addEventListener('webglcontextrestored', restored)
      ends.push(
        () => watch.disconnect(),
        () => element.removeEventListener('webglcontextlost', lost),
        () => element.removeEventListener('webglcontextrestored', restored),
        followSource(
          own,
          source,
          page,
          () => hear.current.presenting(),
          () => hear.current.changed(),
        ),
      )
      // for tests and for whoever looks into a page
      const host = window as { __quorixPresent?: Engine }
      host.__quorixPresent = own
      ends.push(() => {
        if (host.__quorixPresent === own) delete host.__quorixPresent
      })
      setReady({ engine: own })
    }
    open().catch((error: Error) => {
      if (engine && !taken && !engine.destroyed) engine.destroy()
      if (!gone) setReady({ error: error.message })
    })
    return () => {
      gone = true
      for (const end of ends) end()
      setReady(null)
      // one that is still being made ends itself
      if (!engine || engine.destroyed || (!taken && ends.length === 1)) return
      if (!source.keepEngine?.(engine, !!taken && !shown)) engine.destroy()
    }
  }, [canvas, source, page, fonts])
  return ready
}
