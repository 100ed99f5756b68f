import { AiRunError } from '../../../../shared/ai/errors.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { type ImageTarget, imageNameOf } from '../image-target.ts'
import { isModelInstalled, runAndRecordUsage } from '../local-models.ts'
import type { Size } from '../pixels/image-in-layer.ts'
import type { ImageToolEnv, ToolRun } from '../tool-env.ts'
import { assertWritableWhenFree, changeImagesInTurn } from '../write-images.ts'

const MAX_SIDE = 2048
const MIN_SIDE = 16
/** The longest side of a boosted image, in px. Stored images can't be larger. */
const MAX_OUTPUT = 4096

/** The upscaling model that ships with the application. */
const BUILT_IN_MODEL = 'upscaler'
/** The upscaling model that replaces the built-in one if the user has downloaded it. */
const DOWNLOADABLE_MODEL = 'swin2sr-x4'

export class BoostAlreadyMaxError extends Error {
  constructor() {
    super(t('This image already has as much detail as its layer can show.'))
  }
}

/**
 * Returns the size of an image after boosting, which depends on the size of its layer. With `force`, the image's size
 * is doubled even if the layer can't show more detail.
 */
export function boostedSizeOf(
  { paint, node }: Pick<ImageTarget, 'paint' | 'node'>,
  { width: w, height: h }: Size,
  force = false,
): Size {
  if (Math.max(w, h) > MAX_SIDE)
    throw new AiRunError(
      'unsupported',
      t('This image is too large to boost. Its sides can be up to {n} px.', { n: MAX_SIDE }),
    )
  if (Math.min(w, h) < MIN_SIDE)
    throw new AiRunError(
      'unsupported',
      t('This image is too small to boost. Its sides need to be at least {n} px.', { n: MIN_SIDE }),
    )
  let scale = 2
  if (!force && paint.imageScaleMode !== 'TILE') {
    const turned = Math.abs(Math.round((paint.rotation ?? 0) / 90)) % 2 === 1
    const size = node.size ?? { x: w, y: h }
    const [W, H] = turned ? [size.y, size.x] : [size.x, size.y]
    if (w >= 4 * W && h >= 4 * H) throw new BoostAlreadyMaxError()
    const f = w < 2 * W || h < 2 * H ? 2 : 4
    scale = Math.max((f * W) / w, (f * H) / h)
  }
  const cut = Math.min(1, MAX_OUTPUT / (w * scale), MAX_OUTPUT / (h * scale))
  return {
    width: Math.max(1, Math.round(w * scale * cut)),
    height: Math.max(1, Math.round(h * scale * cut)),
  }
}

interface PlannedBoost {
  target: ImageTarget
  file: Awaited<ReturnType<ImageToolEnv['io']['read']>>
  to: Size
}

/**
 * Increases the resolution of images, and returns how many were changed. Images that can't be boosted are skipped. If
 * this applies to all of them, the first error is thrown.
 */
export async function boostResolution(
  env: ImageToolEnv,
  targets: readonly ImageTarget[],
  run: ToolRun & { anyway?: boolean },
): Promise<number> {
  const { hooks, io, pictures } = env
  if (!hooks.api) throw new AiRunError('unsupported', t('Local AI models run in the desktop app.'))
  const planned: PlannedBoost[] = []
  let refusal: unknown
  for (const target of targets) {
    await assertWritableWhenFree(env.ed, target)
    const file = await io.read(target.hash)
    try {
      const size = await pictures('measure', { file }, run)
      planned.push({ target, file, to: boostedSizeOf(target, size, run.anyway) })
    } catch (error) {
      run.signal.throwIfAborted()
      refusal ??= error
    }
  }
  if (planned.length === 0 && refusal) throw refusal
  const model = (await isModelInstalled(hooks, DOWNLOADABLE_MODEL)) ? DOWNLOADABLE_MODEL : BUILT_IN_MODEL
  // Show the progress at once, because the first step takes seconds.
  run.onProgress(0)
  return changeImagesInTurn(env, 'Boost resolution', run, planned, async ({ target, file, to }, i) => {
    await hooks.checkCredits('boost-resolution')
    const step = { action: 'boost-resolution', model, megapixels: (to.width * to.height) / 1e6 } as const
    const onProgress = (share: number) => run.onProgress((i + share) / planned.length)
    const picture = await runAndRecordUsage(hooks, step, () =>
      pictures('boost', { file, to, model }, { signal: run.signal, onProgress }),
    )
    return io.put(picture, imageNameOf(target))
  })
}
