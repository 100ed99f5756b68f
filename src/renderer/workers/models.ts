/**
 * Worker that runs the AI models of the image tools. Each run blocks its thread for seconds, so they run one at a time.
 */
import { modelFileUrl } from '../../shared/ai/models.ts'
import { createModelRunner, type FloatTensor, type Tensor } from '../models/onnx.ts'
import { handleWorkerRequests } from '../models/worker-line.ts'

export interface ModelRequest {
  /** Id of a downloaded model from `AI_MODELS`, or of a built-in one. */
  model: string
  /** Path of the neural network among the model's files, such as "x4.onnx". */
  file: string
  inputs: Tensor[]
}

/** URLs of models that ship with the application, so that images can be upscaled without a download first. */
const BUILT_IN: Readonly<Record<string, string>> = {
  'upscaler/x4.onnx': new URL('../editor/image-tools/upscaler/x4.onnx', import.meta.url).href,
}

const models = createModelRunner({
  address(key) {
    const [id = '', ...path] = key.split('/')
    return BUILT_IN[key] ?? modelFileUrl(id, path.join('/'))
  },
  // run this model on the processor, because it hasn't been shown to work on graphics cards
  cpuOnly: (key) => key.startsWith('lama/'),
})

handleWorkerRequests<ModelRequest, FloatTensor[]>(async ({ model, file, inputs }) => {
  const output = await models.run(`${model}/${file}`, inputs)
  return { output, transfer: output.map(({ data }) => data.buffer) }
})
