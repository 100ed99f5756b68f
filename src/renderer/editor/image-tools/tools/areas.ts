/** Tools that change the part of an image within a lasso: Erase, Isolate and Blur. */

import { AiRunError, createCancelledError } from '../../../../shared/ai/errors.ts'
import type { AiRoute } from '../../../../shared/ai/settings.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { type ImageTarget, imageNameOf } from '../image-target.ts'
import {
  ensureModelDownloaded,
  isModelInstalled,
  runAndRecordUsage,
  runWithLocalModel,
} from '../local-models.ts'
import type { Point } from '../pixels/image-in-layer.ts'
import { chooseImageRoute, requestProviderImage } from '../provider-images.ts'
import { type ImageToolEnv, readImageAndPlacement, type ToolRun, writeInOneStep } from '../tool-env.ts'
import type { ChangedImage } from '../worker/task-types.ts'
import {
  assertWritableWhenFree,
  type ChangePaint,
  coverWithImage,
  insertImageAbove,
  isInInstance,
  replaceFill,
  replaceImage,
} from '../write-images.ts'

/** Stores a changed image in the file. Returns a function that replaces the image of a paint with it. */
async function storeImageAndCreatePaintChange(
  { io }: Pick<ImageToolEnv, 'io'>,
  target: ImageTarget,
  { picture, covers }: ChangedImage,
): Promise<ChangePaint> {
  const made = await io.put(picture, imageNameOf(target))
  return (paint) => (covers ? coverWithImage(paint, made) : replaceImage(paint, made))
}

const noAreaError = () => new AiRunError('unsupported', t('Select an area on the image first.'))

export async function eraseArea(
  env: ImageToolEnv,
  target: ImageTarget,
  area: Point[],
  run: ToolRun & { route?: AiRoute },
): Promise<void> {
  const { hooks, pictures, ed } = env
  const { signal } = run
  await assertWritableWhenFree(ed, target)
  const placed = await readImageAndPlacement(env, target)
  const covers = await pictures('covers', { ...placed, area }, { signal })
  if (!covers) throw noAreaError()
  await hooks.checkCredits('erase-object')

  const routes = (await hooks.api?.imageRoutes().catch(() => [])) ?? []
  const { route, ratios } = await chooseImageRoute(hooks, 'erase-object', run.route)
  const provider = routes.find(({ providerId, available }) => available && providerId === route.providerId)
  const who = await ensureModelDownloaded(hooks, 'lama', signal, provider?.label)
  if (who === 'declined') throw createCancelledError()
  let erased: ChangedImage | null
  if (who === 'ready') {
    const step = { action: 'erase-object', model: 'lama', megapixels: covers.megapixels } as const
    erased = await runAndRecordUsage(hooks, step, () => pictures('erase', { ...placed, area }, { signal }))
  } else {
    const asked = await pictures('askErase', { ...placed, area, ratios }, { signal })
    if (!asked) throw noAreaError()
    erased = await requestProviderImage(
      hooks,
      { action: 'erase-object', route, ...asked },
      signal,
      (answer) => pictures('takeErase', { ...placed, area, ratios, answer }, { signal }),
    )
  }
  if (!erased) throw noAreaError()
  const repaint = await storeImageAndCreatePaintChange(env, target, erased)
  await writeInOneStep(env, 'Erase', run, () => replaceFill(ed, target, repaint))
}

/**
 * Cuts out the subject within an area, and returns the id of its new layer. The gap in the original image is filled if
 * the model for erasing is on this device.
 */
export async function isolateArea(
  env: ImageToolEnv,
  target: ImageTarget,
  area: Point[],
  run: ToolRun,
): Promise<string> {
  const { hooks, io, pictures, ed } = env
  const { signal } = run
  if (isInInstance(target))
    throw new AiRunError('unsupported', t("Isolate doesn't work on instances. Detach the instance first."))
  const chosen = ed.selection.join()
  await assertWritableWhenFree(ed, target)
  const placed = await readImageAndPlacement(env, target)
  const covers = await pictures('covers', { ...placed, area }, { signal })
  if (!covers) throw noAreaError()
  const step = { action: 'isolate-object', model: 'isnet', megapixels: covers.megapixels } as const
  const found = await runWithLocalModel(hooks, step, signal, async () =>
    pictures('isolate', { ...placed, area, fill: await isModelInstalled(hooks, 'lama') }, { signal }),
  )
  if (!found) throw noAreaError()
  const name = imageNameOf(target)
  const background = found.background && (await storeImageAndCreatePaintChange(env, target, found.background))
  const subject = await io.put(found.subject, t('{name} (isolated)', { name }))
  const layer = await writeInOneStep(env, 'Isolate', run, () => {
    replaceFill(ed, target, background ?? ((paint) => paint), {
      name: t('Background'),
      proportionsConstrained: true,
      horizontalConstraint: 'SCALE',
      verticalConstraint: 'SCALE',
    })
    return insertImageAbove(ed, target.id, subject, found.rect)
  })
  // Select the new layer, unless the user has selected something else in the meantime. The next key press is then meant
  // for the user's selection.
  if (ed.selection.join() === chosen) ed.engine.setSelection([layer])
  return layer
}

/** Blurs areas of an image. This costs no credits, because it uses no AI. */
export async function blurAreas(
  env: Pick<ImageToolEnv, 'ed' | 'io' | 'pictures'>,
  target: ImageTarget,
  areas: Point[][],
  run: Pick<ToolRun, 'signal'>,
): Promise<void> {
  const { pictures, ed } = env
  await assertWritableWhenFree(ed, target)
  const blurred = await pictures(
    'blur',
    { ...(await readImageAndPlacement(env, target)), areas },
    { signal: run.signal },
  )
  if (!blurred) throw noAreaError()
  const repaint = await storeImageAndCreatePaintChange(env, target, blurred)
  await writeInOneStep(env, 'Blur', run, () => replaceFill(ed, target, repaint))
}
