import type { EngineOptions } from '../engine.ts'
import type { EngineModule } from './module.ts'

/**
 * The graphics back-end that the caller prefers. The drawing library has no WebGPU build yet, so every canvas uses
 * WebGL2 or draws on the processor.
 */
type Preference = NonNullable<EngineOptions['gfx']>

/** Returns the preferred back-end: `preference` unless it is "auto", otherwise the one set in the page's URL. */
export function resolveGfxPreference(preference: Preference, query = pageQuery()): Preference {
  if (preference !== 'auto') return preference
  try {
    const asked = new URLSearchParams(query)
    const gfx = asked.get('gfx')
    if (gfx === 'webgl' || gfx === 'webgl2' || asked.get('force-webgl2') === '1') return 'webgl2'
    if (gfx === 'webgpu' || asked.get('force-webgpu') === '1') return 'webgpu'
  } catch {}
  return 'auto'
}

const pageQuery = () => (typeof location === 'undefined' ? '' : location.search)

/** Matches the names of software renderers, which emulate a graphics card on the processor. */
const SOFTWARE_RENDERERS = /swiftshader|llvmpipe|softpipe|software|basic render/i

/** Returns the back-end for a canvas: WebGL2 with a graphics card, otherwise drawing on the processor. */
export async function selectBackend(
  module: EngineModule,
  preference: Preference,
): Promise<'webgl2' | 'software'> {
  module.engineGpuDevice = undefined
  return backendFor(preference)
}

/**
 * Chooses between WebGL2 and drawing on the processor. Without a stored result, the first call waits until the browser
 * has started its graphics process.
 */
export function backendFor(preference: Preference): 'webgl2' | 'software' {
  if (preference === 'software') return preference
  if (resolveGfxPreference(preference) === 'webgl2') return 'webgl2'
  return wasGraphicsCardMissing() || webgl2RendererName() === null || hasSoftwareWebGL2()
    ? 'software'
    : 'webgl2'
}

const NO_CARD_KEY = 'mirelo-no-graphics-card'
const RECHECK_DELAY_MS = 10_000
let isRecheckScheduled = false

/**
 * Whether an earlier check in this browser found no graphics card. Checking again now would delay the opening of a
 * file, and drawing on the processor always works. So the check is repeated 10 s later, and pages that are opened after
 * that use its result.
 */
function wasGraphicsCardMissing(): boolean {
  if (rendererName !== undefined || typeof document === 'undefined') return false
  try {
    if (localStorage.getItem(NO_CARD_KEY) !== navigator.userAgent) return false
  } catch {
    return false
  }
  if (!isRecheckScheduled) setTimeout(webgl2RendererName, RECHECK_DELAY_MS)
  isRecheckScheduled = true
  return true
}

function storeWhetherCardIsMissing(renderer: string | null) {
  if (typeof document === 'undefined') return
  try {
    if (SOFTWARE_RENDERERS.test(renderer ?? '')) localStorage.setItem(NO_CARD_KEY, navigator.userAgent)
    else localStorage.removeItem(NO_CARD_KEY)
  } catch {
    // Without storage, each page checks for a graphics card itself.
  }
}

export const hasSoftwareWebGL2 = (): boolean => SOFTWARE_RENDERERS.test(webgl2RendererName() ?? '')

/** Name of the WebGL2 renderer: null without WebGL2, undefined before the first check. */
let rendererName: string | null | undefined

/** Returns the name of the graphics card or software that runs this browser's WebGL2, null without WebGL2. */
function webgl2RendererName(): string | null {
  if (rendererName === undefined) {
    rendererName = queryRendererName()
    storeWhetherCardIsMissing(rendererName)
  }
  return rendererName
}

function queryRendererName(): string | null {
  if (typeof document === 'undefined') return null
  const gl = document.createElement('canvas').getContext('webgl2')
  if (!gl) return null
  const names = gl.getExtension('WEBGL_debug_renderer_info')
  const renderer = gl.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : gl.RENDERER)
  gl.getExtension('WEBGL_lose_context')?.loseContext()
  return String(renderer ?? '')
}
