/** The decoder for HEIC photos, as far as `heic-tiff.ts` uses it. */
declare module 'libheif-js/libheif-wasm/libheif-bundle.mjs' {
  interface HeifImage {
    is_primary(): boolean
    get_width(): number
    get_height(): number
    display(to: Pixels, done: (drawn: Pixels | null) => void): void
    free(): void
  }
  interface Pixels {
    data: Uint8ClampedArray
    width: number
    height: number
  }
  const start: () => { HeifDecoder: new () => { decode(file: Uint8Array): HeifImage[] } }
  export default start
}
