import type { Plugin } from 'vite'

interface Patch {
  file: RegExp
  from: RegExp
  to: string
}

/** Changes to the code of packages, to make pages start faster. The packages have no options for this. */
const PATCHES: Patch[] = [
  // pass the compiled WebAssembly module to the drawing library. Otherwise, the library would fetch and compile it on
  // the page's thread
  {
    file: /canvaskit-wasm.bin.full.canvaskit\.js$/,
    from: /var (\w+)=fetch\(\w+,\{credentials:"same-origin"\}\);return await WebAssembly\.instantiateStreaming\(\1,(\w+)\)/,
    to: 'return{instance:await WebAssembly.instantiate(moduleArg.compiled,$2)}',
  },
  // unpack the table of line breaks only when a text first needs it, which is rare
  {
    file: /linebreak.src.linebreaker\.js$/,
    from: /const classTrie = new UnicodeTrie\(data\);/,
    to: 'let classTrie = { get: (codePoint) => (classTrie = new UnicodeTrie(data)).get(codePoint) };',
  },
]

/**
 * Vite plugins that apply the patches. If a package was updated and no longer contains the text to replace, the build
 * fails.
 */
export const packagePatches: Plugin[] = PATCHES.map(({ file, from, to }) => ({
  name: 'package-patch',
  enforce: 'pre',
  transform: {
    filter: { id: file },
    handler(code, id) {
      if (!from.test(code)) this.error(`${id} has changed: its patch no longer fits`)
      return { code: code.replace(from, to), map: null }
    },
  },
}))
