/**
 * `npx tsx scripts/models/serve.ts`: serves models locally, to try the AI tools by hand without the public repository.
 */
import { fillingGraph } from './graphs.ts'
import { isnetGraph } from './isnet.ts'
import { openRepository } from './repository.ts'
import { searchModelFiles } from './search.ts'

const isnet = await isnetGraph()
const { catalogue } = await openRepository({
  lama: { 'inpainting_lama_2025jan.onnx': fillingGraph() },
  ...searchModelFiles(),
  ...(isnet && { isnet: { 'onnx/model_fp16.onnx': isnet } }),
})
console.log(`Start the application with MIRELO_MODELS=${catalogue}`)
