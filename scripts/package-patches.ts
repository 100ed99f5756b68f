import type { Plugin } from 'vite'

interface Patch {
  file: RegExp
  from: RegExp
  to: string
}

/** What a page's start can't afford of packages that have no option for it. */
const PATCHES: Patch[] = [
  // the drawing library takes its module compiled, where it would fetch and compile it on the page's thread
  {
    file: /canvaskit-wasm.bin.full.canvaskit\.js$/,
    from: /var (\w+)=fetch\(\w+,\{credentials:"same-origin"\}\);return await WebAssembly\.instantiateStreaming\(\1,(\w+)\)/,
    to: 'return{instance:await WebAssembly.instantiate(moduleArg.compiled,$2)}',
  },
  // the table of line breaks is unpacked for the first text that needs it; most don't
  {
    file: /linebreak.src.linebreaker\.js$/,
    from: /const classTrie = new UnicodeTrie\(data\);/,
    to: 'let classTrie = { get: (codePoint) => (classTrie = new UnicodeTrie(data)).get(codePoint) };',
  },
]

/** A package that no longer has the patched text fails the build. */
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
