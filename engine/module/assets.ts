import type { CanvasKit } from 'canvaskit-wasm'

/** What the module consists of: the drawing library, the shaping library, the face that ships with it. */
export interface ModuleAssets {
  kit: CanvasKit
  harfbuzz: BufferSource | WebAssembly.Module
  faces: Uint8Array[]
}

const IN_NODE = typeof process === 'object' && !!process.versions?.node && typeof window === 'undefined'

export async function loadAssets(): Promise<ModuleAssets> {
  if (!IN_NODE) return (await import('./assets-page.ts')).load()
  // out of the bundler's sight: pages have no file system
  const path = './assets-node.ts'
  return (await import(/* @vite-ignore */ path)).load()
}
