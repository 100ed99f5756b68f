/** Runs the image tools' models, one at a time: each holds its thread for seconds. */
import { modelAddress } from '../../shared/ai/models.ts'
import { answerLine } from '../models/line.ts'
import { type FloatTensor, onnxModels, type Tensor } from '../models/onnx.ts'

export interface ModelRequest {
  /** Of the catalogue, or of `BUILT_IN`. */
  model: string
  /** The graph, among the model's files. */
  file: string
  inputs: Tensor[]
}

/** Ships with the application, so that pictures can be boosted at once. */
const BUILT_IN: Readonly<Record<string, string>> = {
  'upscaler/x4.onnx': new URL('../editor/image-tools/upscaler/x4.onnx', import.meta.url).href,
}

const models = onnxModels({
  address(key) {
    const [id = '', ...path] = key.split('/')
    return BUILT_IN[key] ?? modelAddress(id, path.join('/'))
  },
  // kept off graphics cards: its graph isn't known to run there
  cpuOnly: (key) => key.startsWith('lama/'),
})

answerLine<ModelRequest, FloatTensor[]>(async ({ model, file, inputs }) => {
  const output = await models.run(`${model}/${file}`, inputs)
  return { output, transfer: output.map(({ data }) => data.buffer) }
})
