/**
 * `npx tsx scripts/models/serve.ts`: serves models locally, to try the AI tools by hand without the public repository.
 */
import { holeFillingModel } from './graphs.ts'
import { downloadIsnet } from './isnet.ts'
import { startModelServer } from './repository.ts'
import { searchModelFiles } from './search.ts'

const isnet = await downloadIsnet()
const { catalogue } = await startModelServer({
  lama: { 'inpainting_lama_2025jan.onnx': holeFillingModel() },
  ...searchModelFiles(),
  ...(isnet && { isnet: { 'onnx/model_fp16.onnx': isnet } }),
})
console.log(`Start the application with MIRELO_MODELS=${catalogue}`)
