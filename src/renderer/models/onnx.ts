/**
 * Runs machine learning models in the ONNX format. Only for workers, because the runtime blocks its thread while it
 * computes.
 */
import type { InferenceSession, Tensor as OrtTensor } from 'onnxruntime-web'
import { decodeHalfFloats, encodeHalfFloats } from '../../shared/half-precision.ts'
import { type Backend, SessionCache } from './session-cache.ts'

type Runtime = typeof import('onnxruntime-web')

export interface Tensor {
  data: Float32Array<ArrayBuffer> | BigInt64Array<ArrayBuffer>
  dims: readonly number[]
}
/** An output of a model. Half-precision values are converted to single precision. */
export interface FloatTensor extends Tensor {
  data: Float32Array<ArrayBuffer>
}

const MAX_THREADS = 4

const threadCount = () => Math.min(MAX_THREADS, Math.max(1, (navigator.hardwareConcurrency || 4) - 1))

const hasGpu = async () => {
  const { gpu } = navigator as { gpu?: { requestAdapter(): Promise<unknown> } }
  return Boolean(await gpu?.requestAdapter())
}

/**
 * Loads the ONNX runtime. The version for graphics cards is twice as large and takes longer to start, so devices
 * without one get the smaller version.
 */
async function loadOnnxRuntime(withGpu: boolean): Promise<Runtime> {
  const runtime = (
    withGpu ? await import('onnxruntime-web/webgpu') : await import('onnxruntime-web/wasm')
  ) as Runtime
  runtime.env.wasm.numThreads = threadCount()
  return runtime
}

export interface OnnxOptions {
  /** Returns the URL of a model's file. `key` is its path, such as "isnet/onnx/model.onnx". */
  address: (key: string) => string
  cpuOnly?: (key: string) => boolean
}

/**
 * Returns an object that runs models. A model is identified by the path of its file. Only one model is loaded at a
 * time.
 */
export function createModelRunner({ address: getModelUrl, cpuOnly }: OnnxOptions) {
  let runtime: Promise<Runtime> | null = null
  /**
   * The file of the last loaded model. It is kept while the model runs on the graphics card: if that fails, the model
   * is loaded again for the processor.
   */
  let kept: { key: string; bytes: Uint8Array } | null = null

  async function bytesOf(key: string): Promise<Uint8Array> {
    if (kept?.key === key) return kept.bytes
    kept = null
    const response = await fetch(getModelUrl(key))
    if (!response.ok) throw new Error(`The model's file ${key} isn't on this computer.`)
    kept = { key, bytes: new Uint8Array(await response.arrayBuffer()) }
    return kept.bytes
  }

  const backend: Backend<InferenceSession> = {
    hasGpu,
    async open(key, providers) {
      const bytes = await bytesOf(key)
      runtime ??= hasGpu().then(loadOnnxRuntime, () => loadOnnxRuntime(false))
      const session = await (await runtime).InferenceSession.create(bytes, {
        executionProviders: [...providers],
        graphOptimizationLevel: 'all',
        enableMemPattern: false,
      })
      if (providers.length === 1) kept = null
      return session
    },
    release: (session) => session.release(),
    log: (message) => console.info(`[ai models] ${message}`),
  }
  const cache = new SessionCache(backend, { cpuOnly })
  return {
    run: (key: string, inputs: readonly Tensor[]): Promise<FloatTensor[]> =>
      cache.run(key, async (session) => runSession(await runtime!, session, inputs)),
  }
}

async function runSession(
  { Tensor }: Runtime,
  session: InferenceSession,
  inputs: readonly Tensor[],
): Promise<FloatTensor[]> {
  const feeds: Record<string, OrtTensor> = {}
  try {
    for (const [at, name] of session.inputNames.entries()) {
      const given = inputs[at]
      if (!given) throw new Error(`The model wants an input "${name}"`)
      const about = session.inputMetadata[at]
      const half = about?.isTensor && about.type === 'float16'
      const { data, dims } = given
      feeds[name] =
        data instanceof BigInt64Array
          ? new Tensor('int64', data, dims)
          : half
            ? new Tensor('float16', encodeHalfFloats(data), dims)
            : new Tensor('float32', data, dims)
    }
    const outputs = await session.run(feeds)
    return session.outputNames.map((name) => {
      const tensor = outputs[name]!
      const { data, dims } = tensor
      // the data is in the runtime's own memory, so it has to be copied before it can leave the worker
      const values =
        tensor.type === 'float16'
          ? decodeHalfFloats(new Uint16Array(...rawArrayArguments(data as Uint16Array)))
          : Float32Array.from(data as ArrayLike<number>)
      tensor.dispose()
      return { data: values, dims: [...dims] }
    })
  } finally {
    for (const tensor of Object.values(feeds)) tensor.dispose()
  }
}

/**
 * Returns the arguments to create a `Uint16Array` of the raw bits of half-precision numbers. Newer browsers return such
 * numbers in a `Float16Array`. If the `Uint16Array` were created directly from it, the numbers would be rounded to
 * integers.
 */
const rawArrayArguments = ({
  buffer,
  byteOffset,
  length,
}: Uint16Array): [ArrayBufferLike, number, number] => [buffer, byteOffset, length]
