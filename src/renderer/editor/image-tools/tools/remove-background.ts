/*
 * Works through the images one after another: each is read and measured, cut out by a model on
 * this device, stored, and handed back to `changeImagesInTurn`, which gets the new image for its
 * target.
 */
import { AiRunError } from '../../../../shared/ai/errors.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { type ImageTarget, imageNameOf } from '../image-target.ts'
import { runWithLocalModel } from '../local-models.ts'
import type { ImageToolEnv, ToolRun } from '../tool-env.ts'
import { assertWritableWhenFree, changeImagesInTurn } from '../write-images.ts'

/** Removes the background of images, and returns how many were changed. */
export async function removeBackground(
  env: ImageToolEnv,
  targets: readonly ImageTarget[],
  run: ToolRun,
): Promise<number> {
  const { hooks, io, pictures } = env
  // All targets are checked before the first is processed, so one that can't be written stops the
  // run while no image has changed.
  for (const target of targets) await assertWritableWhenFree(env.ed, target)
  const list = targets.map((target) => ({ target }))
  return changeImagesInTurn(env, 'Remove background', run, list, async ({ target }, i) => {
    const file = await io.read(target.hash)
    const { width, height } = await pictures('measure', { file }, run)
    // An image of 2000 × 1500 px counts as 3 megapixels.
    const step = { action: 'remove-background', model: 'isnet', megapixels: (width * height) / 1e6 } as const
    const picture = await runWithLocalModel(hooks, step, run.signal, async () => {
      const cut = await pictures('removeBackground', { file }, { signal: run.signal })
      if (!cut) throw new AiRunError('unsupported', t('No subject stands out in this image.'))
      return cut
    })
    const made = await io.put(picture, imageNameOf(target))
    // After the second of four images, this reports 0.5.
    run.onProgress((i + 1) / targets.length)
    return made
  })
}
