import type { CanvasKit } from 'canvaskit-wasm'
import { CALL_NAMES, emptyAnswer } from '../calls/names.ts'
import { answered } from '../calls/table.ts'
import { loadPageOf } from '../calls/writes.ts'
import {
  E_HANDLE,
  E_INTERNAL,
  E_MEMORY,
  E_NOT_FOUND,
  E_UNSUPPORTED,
  type EngineEvent,
  type MediaReport,
  OK,
  type Status,
  TICK_NEEDS_RENDER,
} from '../engine.ts'
import { CanvasInput } from '../input/input.ts'
import { EngineInstance, type InstanceOptions } from '../instance.ts'
import { setKit } from '../look/kit.ts'
import { CanvasPainter } from '../paint/canvas.ts'
import type { MediaElement } from '../paint/media.ts'
import { hooks } from '../parts.ts'
import { purgeTexts, startText, texts } from '../text/texts.ts'
import type { ModuleAssets } from './assets.ts'

/** Of each frame, for the layout of a page that shows already. */
const LAYOUT_MS = 24

/** Must equal the wrapper's number. */
export const ABI_VERSION = 1

type Export = (...args: never[]) => unknown

/**
 * The engine module: memory, exports named `_engine_…`, and the fields pages set on it. It lives in the page's own
 * memory, so documents, messages and records cross as values; only what ends in the drawing library (fonts,
 * encoded pictures, raw pixels) is copied into its heap.
 */
export interface EngineModule {
  readonly HEAPU8: Uint8Array
  readonly kit: CanvasKit
  engineGpuDevice?: unknown
  engineBitmaps: Map<number, unknown>
  engineColorSpace: 'srgb' | 'display-p3'
  onEngineGfxFailure?: (selector: string, reason: string) => void
  /** Called once when the drawing library can't go on. */
  onAbort?: (what: string, memoryBytes: number) => void
  [name: `_engine_${string}`]: Export
}

interface Heap {
  HEAPU8: Uint8Array
  _malloc(size: number): number
  _free(address: number): void
}

const instances = new Map<number, EngineInstance>()
/** Those of the instances that have one. */
const canvases = new Map<number, CanvasPainter>()
let nextHandle = 1

export async function createModule({ kit, harfbuzz, faces }: ModuleAssets): Promise<EngineModule> {
  setKit(kit)
  await startText(harfbuzz, faces)
  const heap = kit as unknown as Heap
  let lastError = ''
  let result: unknown = null
  let current: EngineInstance | null = null
  const { fonts } = texts()
  fonts.onRequest = (family, style) => {
    const asking = current ?? instances.values().next().value
    asking?.raise({ type: 'REQUEST_FONT', family, style })
  }
  fonts.onBound = () => {
    for (const it of instances.values()) it.fontsChanged()
  }

  const module = {
    get HEAPU8() {
      return heap.HEAPU8
    },
    kit,
    engineBitmaps: new Map(),
    engineColorSpace: 'srgb',
  } as unknown as EngineModule

  /**
   * Keeps one failing call from taking the page along: it gives the answer that stands for failing. An aborted library
   * takes all engines with it.
   */
  function guard(run: (...args: never[]) => unknown, failed: (status: Status) => unknown): Export {
    return (...args) => {
      try {
        return run(...args)
      } catch (error) {
        const known = lastError
        lastError = error instanceof Error ? error.message : String(error)
        if (error instanceof WebAssembly.RuntimeError && lastError.startsWith('Aborted')) {
          for (const it of instances.values()) it.handle = 0
          instances.clear()
          canvases.clear()
          module.onAbort?.(lastError, heap.HEAPU8.length)
          return failed(E_HANDLE)
        }
        // what fails in every frame is said once
        if (lastError !== known) console.error('[engine]', error)
        return failed(E_INTERNAL)
      }
    }
  }
  const put = (
    name: string,
    run: (...args: never[]) => unknown,
    failed: (status: Status) => unknown = (status) => status,
  ) => {
    module[`_engine_${snakeCase(name)}`] = guard(run, failed)
  }

  put('abiVersion', () => ABI_VERSION)
  put('alloc', (size: number) => heap._malloc(size) >>> 0)
  put('free', (address: number) => heap._free(address))
  put('result', () => result)
  put('lastError', () => lastError)
  put('create', (canvas: HTMLCanvasElement | null, options: InstanceOptions & { gfx?: string }) => {
    const it = new EngineInstance(options, kit)
    it.handle = nextHandle++
    if (canvas) {
      const painter = new CanvasPainter(it, canvas, options.gfx === 'software')
      canvases.set(it.handle, painter)
      it.canvas = painter
      it.input = new CanvasInput(it)
    }
    instances.set(it.handle, it)
    return it.handle
  })
  put('destroy', (handle: number) => {
    const it = instances.get(handle)
    if (!it) return
    instances.delete(handle)
    it.handle = 0
    canvases.get(handle)?.destroy()
    canvases.delete(handle)
  })
  put('instance', (handle: number) => instances.get(handle) ?? null)
  put('hasEvents', (handle: number) => instances.get(handle)?.hasEvents ?? false)
  put(
    'takeEvents',
    (handle: number): EngineEvent[] => instances.get(handle)?.takeEvents() ?? [],
    () => [],
  )

  put('needsFrame', (handle: number) => {
    const it = instances.get(handle)
    const canvas = canvases.get(handle)
    if (!it || !canvas) return false
    if (it.dirty || it.glide !== null || canvas.unfinished || canvas.surrounds) return true
    return it.player?.active ? it.player.waits : it.owesLayout
  })
  put('tick', (handle: number) => {
    const it = instances.get(handle)
    const canvas = canvases.get(handle)
    if (!it || !canvas) return 0
    it.input?.tick()
    if (it.glide && !it.glide.step()) it.glide = null
    // the picture comes before everything else
    it.player?.tick()
    // a prototype shows one design at a time, and asks for that
    if (it.owesLayout && !it.player?.active && !it.busy && !it.dirty && !canvas.unfinished)
      it.layOutOwed(performance.now() + LAYOUT_MS)
    it.settle()
    if (canvas.surrounds && !it.dirty && !canvas.unfinished) canvas.surround()
    return it.dirty || canvas.unfinished ? TICK_NEEDS_RENDER : 0
  })
  put('render', (handle: number, again?: boolean) => {
    const it = instances.get(handle)
    const canvas = canvases.get(handle)
    if (!it || !canvas) return
    it.dirty = false
    canvas.render(again)
  })
  put('nextFrameDelay', (handle: number) => {
    const it = instances.get(handle)
    const canvas = canvases.get(handle)
    if (!it || !canvas) return -1
    if (it.dirty || it.glide || canvas.unfinished || canvas.surrounds) return 0
    if (it.owesLayout && !it.player?.active) return 0
    const wanted = [
      it.player?.nextFrame(),
      it.mode?.nextFrame?.(),
      ...hooks.chrome.map((layer) => layer.nextFrame?.(it)),
    ]
    const delays = wanted.filter((delay) => typeof delay === 'number')
    return delays.length > 0 ? Math.min(...delays) : -1
  })
  put('pause', (handle: number) => instances.get(handle)?.player?.pause())
  put('redraw', (handle: number) => instances.get(handle)?.redraw())
  put('gfxSwitch', (handle: number, canvas: HTMLCanvasElement) => {
    canvases.get(handle)?.moveTo(canvas)
    return 0
  })
  put('contextLost', (handle: number) => canvases.get(handle)?.contextLost())
  put('contextRestored', (handle: number) => canvases.get(handle)?.contextRestored())
  put('purgeMemory', (handle: number) => {
    instances.get(handle)?.release('all')
    canvases.get(handle)?.purge()
    purgeTexts(kit)
  })

  put('presentMediaFrame', (handle: number, id: string, report: MediaReport & { bitmap: number }) => {
    const it = instances.get(handle)
    if (!it) return E_HANDLE
    const layer = it.doc.layer(id)
    if (!layer) return E_NOT_FOUND
    if (it.player?.active && !it.player.mediaPlayed(id, report)) return E_NOT_FOUND
    const element = module.engineBitmaps.get(report.bitmap) as MediaElement | undefined
    // without an element only the time has changed
    const canvas = canvases.get(handle)
    return !element || !canvas || canvas.presentMedia(layer, element) ? OK : E_MEMORY
  })
  put('forgetVideo', (handle: number, element: MediaElement) => canvases.get(handle)?.forgetMedia(element))

  put('setFallbackFonts', (families: readonly string[]) => {
    fonts.fallbackFamilies = families
  })
  put('fontAddTake', (bytes: Uint8Array, index: number) => fonts.add(bytes, index))
  put('fontBind', (family: string, style: string, handle: number) => fonts.bind(family, style, handle))
  put('fontMissing', (family: string, style: string) => fonts.setMissing(family, style))

  for (const name of CALL_NAMES) {
    const empty = (status: Status) => emptyAnswer(name, status)
    const run = (handle: number, ...args: never[]) => {
      const it = instances.get(handle)
      const call = hooks.calls[name] as ((it: EngineInstance, ...args: unknown[]) => unknown) | undefined
      if (!it) return empty(E_HANDLE)
      if (!call) return empty(E_UNSUPPORTED)
      const outer = current
      current = it
      it.lastError = ''
      try {
        result = answered(it, () => call(it, ...args), empty)
        if (it.lastError) {
          lastError = it.lastError
          // the caller gets a number: whoever wrote it looks here for the reason
          console.warn(`[engine] ${name}: ${lastError}`)
        }
        return result
      } catch (error) {
        // a call that began a write of its own has taken it back already
        it.lastError = error instanceof Error ? error.message : String(error)
        throw error
      } finally {
        current = outer
      }
    }
    put(name, run, empty)
  }
  put('loadPageOf', (handle: number, other: number, page: string) => {
    const it = instances.get(handle)
    const source = instances.get(other)
    return it && source ? loadPageOf(it, source, page) : E_HANDLE
  })
  return module
}

export function snakeCase(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
}
