import type { CanvasKit } from 'canvaskit-wasm'
import { CALL_NAMES, emptyResultOf } from '../calls/empty-results.ts'
import { runCallOrEmptyResult } from '../calls/run-call.ts'
import { loadPageFrom } from '../calls/writes.ts'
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
import type { MediaElement } from '../paint/media-frames.ts'
import { hooks } from '../parts.ts'
import { freeTextCaches, startTextEngine, texts } from '../text/texts.ts'
import type { ModuleAssets } from './assets.ts'

/** Maximum time per frame, in milliseconds, for laying out the rest of a page that is already visible. */
const MAX_LAYOUT_MS = 24

/** Version of the module's exports. Loading fails if it differs from the version that the wrapper expects. */
export const ABI_VERSION = 1

type Export = (...args: never[]) => unknown

/**
 * The engine module: its memory, the functions exported as `_engine_…`, and fields that pages set on it. It runs in the
 * page's own JavaScript, so documents, messages and records are passed as objects. Only data for the drawing library
 * (fonts, encoded images, raw pixels) is copied into its WebAssembly memory.
 */
export interface EngineModule {
  readonly HEAPU8: Uint8Array
  readonly kit: CanvasKit
  engineGpuDevice?: unknown
  engineBitmaps: Map<number, unknown>
  engineColorSpace: 'srgb' | 'display-p3'
  onEngineGfxFailure?: (selector: string, reason: string) => void
  /** Called once when the drawing library has crashed. All engines of the module are unusable then. */
  onAbort?: (what: string, memoryBytes: number) => void
  [name: `_engine_${string}`]: Export
}

interface Heap {
  HEAPU8: Uint8Array
  _malloc(size: number): number
  _free(address: number): void
}

const instances = new Map<number, EngineInstance>()
/** The canvas painters by engine handle. Engines without a canvas have none. */
const canvases = new Map<number, CanvasPainter>()
let nextHandle = 1

export async function createModule({ kit, harfbuzz, faces }: ModuleAssets): Promise<EngineModule> {
  setKit(kit)
  await startTextEngine(harfbuzz, faces)
  const heap = kit as unknown as Heap
  let lastError = ''
  let result: unknown = null
  let current: EngineInstance | null = null
  const { fonts } = texts()
  fonts.onRequest = (family, style) => {
    const asking = current ?? instances.values().next().value
    asking?.emit({ type: 'REQUEST_FONT', family, style })
  }
  fonts.onBound = () => {
    for (const it of instances.values()) it.updateForNewFonts()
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
   * Wraps an exported function so that its exceptions don't reach the page. If it throws, the wrapped function returns
   * the result of `failed` instead. After a crash of the drawing library, all engines are ended.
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
        // An error that repeats in every frame is logged only once.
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
    return it.player?.active ? it.player.waits : it.hasPendingLayout
  })
  put('tick', (handle: number) => {
    const it = instances.get(handle)
    const canvas = canvases.get(handle)
    if (!it || !canvas) return 0
    it.input?.scrollAtCanvasEdge()
    if (it.glide && !it.glide.step()) it.glide = null
    // Prototype animations advance first, since they change what this frame shows.
    it.player?.tick()
    // While a prototype plays, its player requests the layout that it needs. So pending layout continues here only if
    // no prototype plays.
    if (it.hasPendingLayout && !it.player?.active && !it.busy && !it.dirty && !canvas.unfinished)
      it.continuePendingLayout(performance.now() + MAX_LAYOUT_MS)
    it.updateDerivedState()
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
    if (it.hasPendingLayout && !it.player?.active) return 0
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
  put('contextLost', (handle: number) => canvases.get(handle)?.handleContextLost())
  put('contextRestored', (handle: number) => canvases.get(handle)?.contextRestored())
  put('purgeMemory', (handle: number) => {
    instances.get(handle)?.freeSharedLayers('all')
    canvases.get(handle)?.purge()
    freeTextCaches(kit)
  })

  put('presentMediaFrame', (handle: number, id: string, report: MediaReport & { bitmap: number }) => {
    const it = instances.get(handle)
    if (!it) return E_HANDLE
    const layer = it.doc.layer(id)
    if (!layer) return E_NOT_FOUND
    if (it.player?.active && !it.player.handleMediaReport(id, report)) return E_NOT_FOUND
    const element = module.engineBitmaps.get(report.bitmap) as MediaElement | undefined
    // Without an element the report only has a new playback time, so there is nothing to draw.
    const canvas = canvases.get(handle)
    return !element || !canvas || canvas.showMediaFrame(layer, element) ? OK : E_MEMORY
  })
  put('forgetVideo', (handle: number, element: MediaElement) => canvases.get(handle)?.forgetMedia(element))

  put('setFallbackFonts', (families: readonly string[]) => {
    fonts.fallbackFamilies = families
  })
  put('fontAddTake', (bytes: Uint8Array, index: number) => fonts.add(bytes, index))
  put('fontBind', (family: string, style: string, handle: number) => fonts.bind(family, style, handle))
  put('fontMissing', (family: string, style: string) => fonts.setMissing(family, style))

  for (const name of CALL_NAMES) {
    const empty = (status: Status) => emptyResultOf(name, status)
    const run = (handle: number, ...args: never[]) => {
      const it = instances.get(handle)
      const call = hooks.calls[name] as ((it: EngineInstance, ...args: unknown[]) => unknown) | undefined
      if (!it) return empty(E_HANDLE)
      if (!call) return empty(E_UNSUPPORTED)
      const outer = current
      current = it
      it.lastError = ''
      try {
        result = runCallOrEmptyResult(it, () => call(it, ...args), empty)
        if (it.lastError) {
          lastError = it.lastError
          // The caller only receives a status number. The console has the reason, for the developer of the calling
          // code.
          console.warn(`[engine] ${name}: ${lastError}`)
        }
        return result
      } catch (error) {
        // If the call itself had started a write, this write has already been rolled back.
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
    return it && source ? loadPageFrom(it, source, page) : E_HANDLE
  })
  return module
}

export function snakeCase(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
}
