/**
 * Worker that converts images and texts to vectors for visual search. The neural networks stay loaded between requests.
 */
import { modelFileUrl } from '../../shared/ai/models.ts'
import { createEmbedder, type EmbedRequest, IMAGE_TEXT_MODEL, SENTENCE_MODEL } from '../models/embedding.ts'
import { createModelRunner } from '../models/onnx.ts'
import { handleWorkerRequests } from '../models/worker-line.ts'

/** Returns the URL of a model's file. Throws for anything else, because this worker must not load other URLs. */
function allowedModelFileUrl(model: string, file: string): string {
  if (model !== IMAGE_TEXT_MODEL && model !== SENTENCE_MODEL)
    throw new Error(`Visual search reads only its own models (${model}/${file})`)
  return modelFileUrl(model, file)
}

const graphs = new Map<string, ReturnType<typeof createModelRunner>>()
/** Settles when the last request is finished. The model runtime can handle only one request at a time. */
let lastRequest: Promise<unknown> = Promise.resolve()

const embed = createEmbedder({
  async settings(model, file) {
    const response = await fetch(allowedModelFileUrl(model, file))
    if (!response.ok) throw new Error(`The model's file ${model}/${file} isn't on this computer.`)
    return response.json()
  },
  run(model, file, inputs) {
    let graph = graphs.get(file)
    if (!graph)
      graphs.set(file, (graph = createModelRunner({ address: () => allowedModelFileUrl(model, file) })))
    const answer = lastRequest.then(() => graph.run(`${model}/${file}`, inputs))
    lastRequest = answer.catch(() => {})
    return answer
  },
})

handleWorkerRequests<EmbedRequest, Float32Array>(async (request) => {
  const vector = await embed(request)
  return { output: vector, transfer: [vector.buffer] }
})
