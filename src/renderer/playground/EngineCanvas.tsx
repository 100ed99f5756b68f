/*
 * Creates an engine on a canvas, loads the document, attaches the input controller and hands the
 * engine to `onReady`. Creation is asynchronous, so the effect shares `gone` and `end` with its
 * cleanup, and an engine that arrives after the cleanup is destroyed at once. Callers should keep
 * the props in the effect's list stable, because a new object or function there replaces the
 * engine.
 */
import { type CSSProperties, useEffect, useRef } from 'react'
import { type CreateOptions, createEngine, type Engine } from '../../../engine/index.ts'
import type { EngineMessage } from '../../shared/schema/index.ts'
import { CanvasController } from '../editor/input/index.ts'

interface Props {
  document: EngineMessage
  options: CreateOptions
  fit?: boolean
  onReady(engine: Engine): void
  onError(error: Error): void
  style?: CSSProperties
}

/** A canvas with a separate engine, which shows the given document. */
export function EngineCanvas({ document, options, fit = true, onReady, onError, style }: Props) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const element = canvas.current
    if (!element) return
    let gone = false
    let end: (() => void) | null = null
    createEngine(element, options)
      .then((engine) => {
        if (gone) return engine.destroy()
        // Set before loading, so that the cleanup can destroy the engine even if `load` or
        // `attach` throws.
        end = () => engine.destroy()
        engine.load(document)
        const detach = new CanvasController(element, engine).attach()
        end = () => {
          detach()
          engine.destroy()
        }
        if (fit) engine.command('ZOOM_TO_FIT')
        element.focus({ preventScroll: true })
        onReady(engine)
      })
      .catch((error: unknown) => {
        if (!gone) onError(error instanceof Error ? error : new Error(String(error)))
      })
    return () => {
      gone = true
      end?.()
    }
  }, [document, options, fit, onReady, onError])
  return (
    <canvas
      id="engine-canvas"
      ref={canvas}
      style={{ display: 'block', width: '100%', height: '100%', ...style }}
    />
  )
}
