/** Types for the parts of the spell checker's WebAssembly module that `hunspell.ts` uses. */
declare module 'hunspell-asm/dist/esm/lib/browser/hunspell.js' {
  export interface HunspellModule {
    then(ready: (module: HunspellModule) => void): void
    FS: {
      mkdir(path: string): void
      writeFile(path: string, bytes: Uint8Array): void
      unlink(path: string): void
    }
    cwrap(name: string, answer: 'number' | null, args: 'number'[]): (...args: number[]) => number
    allocateUTF8(text: string): number
    UTF8ToString(at: number): string
    getValue(at: number, type: '*'): number
    _malloc(bytes: number): number
    _free(at: number): void
  }
  const start: () => HunspellModule
  export default start
}
