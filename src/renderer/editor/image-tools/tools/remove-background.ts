import type { ImportedImage } from '../../images/import.ts'
import type { Run, ToolEnv } from '../env.ts'
import { writeStep } from '../env.ts'
import { local } from '../local.ts'
import { type ImageTarget, targetName } from '../target.ts'
import { appendFills, mustTake } from '../writes.ts'

/** Answers how many pictures changed. */
export async function removeBackground(
  env: ToolEnv,
  targets: readonly ImageTarget[],
  run: Run,
): Promise<number> {
  const { hooks, io, pictures } = env
  for (const target of targets) await mustTake(env.ed, target)
  const made: [ImageTarget, ImportedImage][] = []
  for (const [done, target] of targets.entries()) {
    const file = await io.read(target.hash)
    const { width, height } = await pictures('measure', { file }, run)
    const step = { action: 'remove-background', model: 'isnet', megapixels: (width * height) / 1e6 } as const
    const picture = await local(hooks, step, run.signal, () =>
      pictures('removeBackground', { file }, { signal: run.signal }),
    )
    made.push([target, await io.put(picture, targetName(target))])
    run.onProgress((done + 1) / targets.length)
  }
  if (made.length > 0) await writeStep(env, 'Remove background', run, () => appendFills(env.ed, made))
  return made.length
}
