import type { CanvasKit } from 'canvaskit-wasm'

/**
 * What the engine module is created from: the drawing library, the text shaping library and the font files that ship
 * with the application.
 */
export interface ModuleAssets {
  kit: CanvasKit
  harfbuzz: BufferSource | WebAssembly.Module
  faces: Uint8Array[]
}

const IN_NODE = typeof process === 'object' && !!process.versions?.node && typeof window === 'undefined'

export async function loadAssets(): Promise<ModuleAssets> {
  if (!IN_NODE) return (await import('./assets-page.ts')).load()
  // The path is a variable so that the bundler doesn't include this file: it needs a file system, which pages don't
  // have.
  const path = './assets-node.ts'
  return (await import(/* @vite-ignore */ path)).load()
}
