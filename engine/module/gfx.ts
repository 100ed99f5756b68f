import type { EngineOptions } from '../engine.ts'
import type { EngineModule } from './module.ts'

/**
 * Which graphics back-end an engine draws with. The drawing library has no WebGPU build yet, so every canvas runs on
 * WebGL2, or on the processor.
 */
type Preference = NonNullable<EngineOptions['gfx']>

/** An option other than "auto" rules, else the page's address. */
export function gfxPreference(option: Preference, query = pageQuery()): Preference {
  if (option !== 'auto') return option
  try {
    const asked = new URLSearchParams(query)
    const gfx = asked.get('gfx')
    if (gfx === 'webgl' || gfx === 'webgl2' || asked.get('force-webgl2') === '1') return 'webgl2'
    if (gfx === 'webgpu' || asked.get('force-webgpu') === '1') return 'webgpu'
  } catch {}
  return 'auto'
}

const pageQuery = () => (typeof location === 'undefined' ? '' : location.search)

/** Programs that stand in for a graphics card. */
const SOFTWARE = /swiftshader|llvmpipe|softpipe|software|basic render/i

/** Where a canvas's engine draws: with the card, or with the processor when there is none. */
export async function prepareGfx(module: EngineModule, option: Preference): Promise<'webgl2' | 'software'> {
  module.engineGpuDevice = undefined
  return backendFor(option)
}

/** Without a kept answer the first one waits for the browser's graphics to start. */
export function backendFor(option: Preference): 'webgl2' | 'software' {
  if (option === 'software') return option
  if (gfxPreference(option) === 'webgl2') return 'webgl2'
  return hadNoCard() || webgl2Renderer() === null || hasSoftwareWebGL2() ? 'software' : 'webgl2'
}

const NO_CARD_KEY = 'mirelo-no-graphics-card'
const ASKED_AGAIN_MS = 10_000
let askingAgain = false

/**
 * Whether this browser had no card when a page last asked: the question holds up an opening file, and drawing with
 * the processor works wherever the answer has changed. It is asked again later, for the pages that follow.
 */
function hadNoCard(): boolean {
  if (known !== undefined || typeof document === 'undefined') return false
  try {
    if (localStorage.getItem(NO_CARD_KEY) !== navigator.userAgent) return false
  } catch {
    return false
  }
  if (!askingAgain) setTimeout(webgl2Renderer, ASKED_AGAIN_MS)
  askingAgain = true
  return true
}

function keepAnswer(renderer: string | null) {
  if (typeof document === 'undefined') return
  try {
    if (SOFTWARE.test(renderer ?? '')) localStorage.setItem(NO_CARD_KEY, navigator.userAgent)
    else localStorage.removeItem(NO_CARD_KEY)
  } catch {
    // each page asks by itself then
  }
}

export const hasSoftwareWebGL2 = (): boolean => SOFTWARE.test(webgl2Renderer() ?? '')

/** Null without WebGL2, undefined before anybody asked. */
let known: string | null | undefined

/** What this browser's WebGL2 runs on. */
function webgl2Renderer(): string | null {
  if (known === undefined) {
    known = readRenderer()
    keepAnswer(known)
  }
  return known
}

function readRenderer(): string | null {
  if (typeof document === 'undefined') return null
  const gl = document.createElement('canvas').getContext('webgl2')
  if (!gl) return null
  const names = gl.getExtension('WEBGL_debug_renderer_info')
  const renderer = gl.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : gl.RENDERER)
  gl.getExtension('WEBGL_lose_context')?.loseContext()
  return String(renderer ?? '')
}
