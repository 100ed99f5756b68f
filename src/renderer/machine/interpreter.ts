import variant from '@jitl/quickjs-wasmfile-release-sync'
import compiled from '@jitl/quickjs-wasmfile-release-sync/wasm?url&inline'
import { newQuickJSWASMModuleFromVariant, newVariant, type QuickJSWASMModule } from 'quickjs-emscripten-core'
import { base64ToBytes } from '../../shared/schema/base64.ts'
import { makeLoopsInterruptible, TABLE_EXPORT } from './interruptible.ts'

let compiledInterpreter: Promise<{ module: WebAssembly.Module; clock: string }> | null = null

/**
 * Compiles the script interpreter. This is done once per page. Each virtual machine then creates a separate instance of
 * the compiled module.
 */
async function compileInterpreter() {
  const { module, clock } = makeLoopsInterruptible(base64ToBytes(compiled.slice(compiled.indexOf(',') + 1)))
  return { module: await WebAssembly.compile(module), clock }
}

/**
 * Creates a new instance of the script interpreter, and returns it with its function table. While a script runs, the
 * interpreter calls `check` at very short intervals. If `check` throws an error, the interpreter is aborted.
 */
export async function createInterpreter(
  check: () => void,
): Promise<{ module: QuickJSWASMModule; table: WebAssembly.Table }> {
  compiledInterpreter ??= compileInterpreter()
  const { module: code, clock } = await compiledInterpreter
  let table: WebAssembly.Table
  const instantiateWasm = (given: WebAssembly.Imports, ready: (instance: WebAssembly.Instance) => void) => {
    const [[name, functions]] = Object.entries(given)
    const now = functions[clock] as () => number
    const watched = {
      ...functions,
      [clock]: () => {
        check()
        return now()
      },
    }
    void WebAssembly.instantiate(code, { [name]: watched }).then((instance) => {
      table = instance.exports[TABLE_EXPORT] as WebAssembly.Table
      ready(instance)
    })
    return {}
  }
  const module = await newQuickJSWASMModuleFromVariant(
    newVariant(variant, { emscriptenModule: { instantiateWasm } }),
  )
  return { module, table: table! }
}
