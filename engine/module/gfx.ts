import type { EngineOptions } from '../engine.ts'
import type { EngineModule } from './module.ts'

/**
 * Which graphics back-end an engine draws with. The drawing library has no WebGPU build yet, so every canvas runs on
 * WebGL2; who may use WebGPU once it has one is settled here already.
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

/** The first Firefox whose WebGPU draws without gaps. */
const LEAST_FIREFOX = 141

/** Why WebGPU stays off on a platform, or null. */
export function webgpuPlatformBlock(userAgent: string): string | null {
  const firefox = /Firefox\/(\d+)/.exec(userAgent)
  if (firefox) return Number(firefox[1]) < LEAST_FIREFOX ? `Firefox ${firefox[1]}` : null
  if (/Android|iPhone|iPad|iPod/.test(userAgent)) return 'mobile'
  if (userAgent.includes('Safari/') && !/Chrome\/|Chromium\/|Edg\//.test(userAgent)) return 'Safari'
  if (userAgent.includes('Linux') && !userAgent.includes('Mirelo/')) return 'Linux'
  return null
}

export interface Adapter {
  vendor: string
  architecture: string
  description: string
  isFallback?: boolean
  featureLevel?: string
}

/** Adapters known to draw wrongly, by parts of their names. */
const BLOCKED: Partial<Record<'vendor' | 'architecture' | 'description', string>>[] = [
  { vendor: 'qualcomm', architecture: 'adreno-6xx' },
  { description: 'SwiftShader' },
]

/** Why an adapter is refused, or null. */
export function blocklisted(adapter: Adapter, windows: boolean): string | null {
  const { vendor, architecture } = adapter
  if (adapter.isFallback) return 'software adapter'
  if (adapter.featureLevel === 'compatibility') return 'compatibility mode'
  if (windows && /intel/i.test(vendor) && (architecture === 'gen-7' || architecture === 'gen-8'))
    return `blocklisted (intel ${architecture})`
  for (const entry of BLOCKED)
    if (Object.entries(entry).every(([field, part]) => adapter[field as keyof typeof entry]?.includes(part)))
      return `blocklisted (${vendor || '?'} ${architecture})`
  return null
}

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
  return hadNoCard() || !webgl2Info() || hasSoftwareWebGL2() ? 'software' : 'webgl2'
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
  if (!askingAgain) setTimeout(webgl2Info, ASKED_AGAIN_MS)
  askingAgain = true
  return true
}

function keepAnswer(info: WebGLInfo | null) {
  if (typeof document === 'undefined') return
  try {
    if (SOFTWARE.test(info?.renderer ?? '')) localStorage.setItem(NO_CARD_KEY, navigator.userAgent)
    else localStorage.removeItem(NO_CARD_KEY)
  } catch {
    // each page asks by itself then
  }
}

export const hasSoftwareWebGL2 = (): boolean => SOFTWARE.test(webgl2Info()?.renderer ?? '')

export interface WebGLInfo {
  renderer: string
  vendor: string
  maxTextureSize: number
}
export interface WebGLProbe extends WebGLInfo {
  status: 'webgl2_not_supported' | 'webgl2_disallow_list' | 'webgl2_software_rendering' | 'webgl2_success'
}

export function webgl2Status(webgl2: WebGLInfo | null, webgl1: WebGLInfo | null): WebGLProbe['status'] {
  if (!webgl2) return 'webgl2_not_supported'
  if (!webgl2.renderer || /radeon/i.test(webgl2.renderer)) return 'webgl2_disallow_list'
  if (/swiftshader/i.test(webgl2.renderer) && webgl1 && webgl1.renderer !== webgl2.renderer)
    return 'webgl2_software_rendering'
  return 'webgl2_success'
}

let probe: WebGLProbe | null = null
let known: WebGLInfo | null | undefined

function webgl2Info(): WebGLInfo | null {
  if (known === undefined) {
    known = contextInfo('webgl2')
    keepAnswer(known)
  }
  return known
}

/** What this browser's WebGL2 runs on; asked once a page. */
export function probeWebGL2(): WebGLProbe {
  if (!probe) {
    const webgl2 = webgl2Info()
    const webgl1 = webgl2 && /swiftshader/i.test(webgl2.renderer) ? contextInfo('webgl') : null
    probe = { renderer: '', vendor: '', maxTextureSize: 0, ...webgl2, status: webgl2Status(webgl2, webgl1) }
  }
  return probe
}

function contextInfo(kind: 'webgl2' | 'webgl'): WebGLInfo | null {
  if (typeof document === 'undefined') return null
  const gl = document.createElement('canvas').getContext(kind) as WebGL2RenderingContext | null
  if (!gl) return null
  const names = gl.getExtension('WEBGL_debug_renderer_info')
  const info = {
    renderer: String(gl.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : gl.RENDERER) ?? ''),
    vendor: String(gl.getParameter(names ? names.UNMASKED_VENDOR_WEBGL : gl.VENDOR) ?? ''),
    maxTextureSize: Number(gl.getParameter(gl.MAX_TEXTURE_SIZE)) || 0,
  }
  gl.getExtension('WEBGL_lose_context')?.loseContext()
  return info
}
