/**
 * `npx tsx scripts/models/serve.ts`: serves models locally, to try the AI tools by hand without the public repository.
 */
import { createFakeInpaintingModel } from './graphs.ts'
import { loadOrDownloadIsnet } from './isnet.ts'
import { startModelServer } from './repository.ts'
import { createFakeSearchModelFiles } from './search.ts'

const isnet = await loadOrDownloadIsnet()
const { catalogue } = await startModelServer({
  lama: { 'inpainting_lama_2025jan.onnx': createFakeInpaintingModel() },
  ...createFakeSearchModelFiles(),
  ...(isnet && { isnet: { 'onnx/model_fp16.onnx': isnet } }),
})
console.log(`Start the application with MIRELO_MODELS=${catalogue}`)
