import variant from '@jitl/quickjs-wasmfile-release-sync'
import compiled from '@jitl/quickjs-wasmfile-release-sync/wasm?url&inline'
import { newQuickJSWASMModuleFromVariant, newVariant, type QuickJSWASMModule } from 'quickjs-emscripten-core'
import { base64ToBytes } from '../../shared/schema/base64.ts'
import { interruptible } from './interruptible.ts'

let prepared: Promise<{ module: WebAssembly.Module; clock: string }> | null = null

/** Once for the page: each machine then takes an instance of it. */
async function prepare() {
  const { module, clock } = interruptible(base64ToBytes(compiled.slice(compiled.indexOf(',') + 1)))
  return { module: await WebAssembly.compile(module), clock }
}

/** An interpreter of its own. `check` is called all the time while it works, and ends it by throwing. */
export async function newInterpreter(check: () => void): Promise<QuickJSWASMModule> {
  prepared ??= prepare()
  const { module, clock } = await prepared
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
    void WebAssembly.instantiate(module, { [name]: watched }).then(ready)
    return {}
  }
  return newQuickJSWASMModuleFromVariant(newVariant(variant, { emscriptenModule: { instantiateWasm } }))
}
