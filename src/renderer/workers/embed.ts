/** Turns pictures and texts into vectors for searching by likeness; each of its three graphs stays open. */
import { modelAddress } from '../../shared/ai/models.ts'
import { type EmbedRequest, embedder, IMAGE_TEXT_MODEL, SENTENCE_MODEL } from '../models/embedding.ts'
import { answerLine } from '../models/line.ts'
import { onnxModels } from '../models/onnx.ts'

/** The only way out of here. */
function address(model: string, file: string): string {
  if (model !== IMAGE_TEXT_MODEL && model !== SENTENCE_MODEL)
    throw new Error(`Visual search reads only its own models (${model}/${file})`)
  return modelAddress(model, file)
}

const graphs = new Map<string, ReturnType<typeof onnxModels>>()
/** The runtime takes one question at a time. */
let last: Promise<unknown> = Promise.resolve()

const embed = embedder({
  async settings(model, file) {
    const response = await fetch(address(model, file))
    if (!response.ok) throw new Error(`The model's file ${model}/${file} isn't on this computer.`)
    return response.json()
  },
  run(model, file, inputs) {
    let graph = graphs.get(file)
    if (!graph) graphs.set(file, (graph = onnxModels({ address: () => address(model, file) })))
    const answer = last.then(() => graph.run(`${model}/${file}`, inputs))
    last = answer.catch(() => {})
    return answer
  },
})

answerLine<EmbedRequest, Float32Array>(async (request) => {
  const vector = await embed(request)
  return { output: vector, transfer: [vector.buffer] }
})
