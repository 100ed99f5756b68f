/** Worker that edits images. AI models run in a worker of their own. */
import { tracePixels } from '../../../engine/vector/trace.ts'
import { AI_MODELS } from '../../shared/ai/models.ts'
import type { RunModel } from '../editor/image-tools/runs/tensors.ts'
import { imageTasks } from '../editor/image-tools/worker/run.ts'
import type { Task } from '../editor/image-tools/worker/task-types.ts'
import type { FloatTensor } from '../models/onnx.ts'
import { handleWorkerRequests, type Work, WorkerClient } from '../models/worker-line.ts'
import type { ModelRequest } from './models.ts'

const models = new WorkerClient<ModelRequest, FloatTensor[]>(
  () => new Worker(new URL('./models.ts', import.meta.url), { type: 'module', name: 'AI models' }),
)

/** Returns the path of a model's neural network. Each model for editing images has only one. */
const networkPathOf = (model: string) =>
  AI_MODELS.find(({ id }) => id === model)?.files.find(({ path }) => path.endsWith('.onnx'))?.path ??
  'x4.onnx'

const run: RunModel = (model, inputs) =>
  models.ask(
    { model, file: networkPathOf(model), inputs },
    { transfer: inputs.map(({ data }) => data.buffer) },
  )

/** Returns all buffers in a result. They are moved to the page, because copying a large photo would block it. */
function collectBuffers(answer: unknown): ArrayBuffer[] {
  if (ArrayBuffer.isView(answer)) return [answer.buffer as ArrayBuffer]
  return answer && typeof answer === 'object' ? Object.values(answer).flatMap(collectBuffers) : []
}

handleWorkerRequests<Task, unknown>(async ({ name, task }, work) => {
  if (name === 'trace') {
    const { image, options } = task
    return { output: tracePixels({ ...image, pixels: image.data }, options) }
  }
  const does = imageTasks[name] as (task: unknown, work: Work & { run: RunModel }) => Promise<unknown>
  const output = await does(task, { ...work, run })
  return { output, transfer: collectBuffers(output) }
})
