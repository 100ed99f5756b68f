import { type RefObject, useEffect, useRef, useState } from 'react'
import { createEngine, type Engine, type FontProvider } from '../../../engine/index.ts'
import { loadSource, type PresentationSource, subscribeToSource } from './source.ts'

interface Inputs {
  canvas: RefObject<HTMLCanvasElement | null>
  source: PresentationSource
  page?: string
  fonts?: FontProvider
  /** Returns whether a prototype is running on the engine. */
  presenting: () => boolean
  /** Called when the size of the canvas or the document has changed. */
  changed: () => void
}

/** Tells an engine the size of its canvas and the resolution of the window that contains it. */
export function updateViewport(engine: Engine, canvas: HTMLCanvasElement) {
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

/**
 * Returns the engine for a player's canvas. If the previous player has left its engine behind, that engine is used.
 * Otherwise, creates a new engine and loads the page into it.
 */
export function usePlayerEngine({
  canvas,
  source,
  page: pageId,
  fonts,
  presenting: isPresenting,
  changed: onChange,
}: Inputs) {
  const [ready, setReady] = useState<{ engine: Engine } | { error: string } | null>(null)
  const hear = useRef({ presenting: isPresenting, changed: onChange })
  hear.current = { presenting: isPresenting, changed: onChange }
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
        // pause the engine until the prototype runs: it would otherwise draw the whole page with all its screens
        engine.setPaused(true)
        engine.setPartial({ subset: !!source.partial, screens: true })
        await loadSource(engine, source, pageId)
        if (gone) return engine.destroy()
      }
      const own = engine
      const watch = new (element.ownerDocument.defaultView ?? window).ResizeObserver(() => {
        if (own.destroyed || !element.clientWidth || !element.clientHeight) return
        updateViewport(own, element)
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
        subscribeToSource(
          own,
          source,
          pageId,
          () => hear.current.presenting(),
          () => hear.current.changed(),
        ),
      )
      // gives tests and the browser's console access to the engine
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
      // if the engine is still being created, `open` destroys it later
      if (!engine || engine.destroyed || (!taken && ends.length === 1)) return
      if (!source.keepEngine?.(engine, !!taken && !shown)) engine.destroy()
    }
  }, [canvas, source, pageId, fonts])
  return ready
}
