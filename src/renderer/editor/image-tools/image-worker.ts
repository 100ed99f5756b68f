import { type RequestOptions, WorkerClient } from '../../models/worker-line.ts'
import type { ImageTasks, Task, TaskName } from './worker/task-types.ts'

const imageWorker = new WorkerClient<Task, unknown>(
  () =>
    new Worker(new URL('../../workers/pictures.ts', import.meta.url), { type: 'module', name: 'Pictures' }),
  { gone: "The pictures' worker failed." },
)

/** Runs one of the worker's image tasks and returns its result. */
export type RunImageTask = <Name extends TaskName>(
  name: Name,
  task: Parameters<ImageTasks[Name]>[0],
  options?: Omit<RequestOptions, 'transfer'>,
) => Promise<ReturnType<ImageTasks[Name]>>

export const runImageTask: RunImageTask = (name, task, options) =>
  imageWorker.ask({ name, task } as Task, options) as Promise<never>

/**
 * Restarts the worker after its current requests. Call this when models were downloaded or removed, so that the worker
 * loads them again.
 */
export const reloadModelsInWorker = (): void => imageWorker.restartAfterRequests()
