import { AiRunError } from '../../../../shared/ai/errors.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { Run, ToolEnv } from '../env.ts'
import { isReady, recorded } from '../local.ts'
import type { Size } from '../pixels/placed.ts'
import { type ImageTarget, targetName } from '../target.ts'
import { mustTake, repaintEach } from '../writes.ts'

const MAX_SIDE = 2048
const MIN_SIDE = 16
/** What is stored has no more. */
const MAX_OUTPUT = 4096

/** Ships with the application; the model of the catalogue does it when it was downloaded. */
const BUILT_IN = 'upscaler'
const MODEL = 'swin2sr-x4'

export class BoostAlreadyMaxError extends Error {
  constructor() {
    super(t('This image already has as much detail as its layer can show.'))
  }
}

/** How large the picture becomes. `anyway`: doubled, also where the layer can't show more. */
export function boostSize(
  { paint, node }: Pick<ImageTarget, 'paint' | 'node'>,
  { width: w, height: h }: Size,
  anyway = false,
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
  if (!anyway && paint.imageScaleMode !== 'TILE') {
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

interface Planned {
  target: ImageTarget
  file: Awaited<ReturnType<ToolEnv['io']['read']>>
  to: Size
}

/** Answers how many pictures changed. Those that can't be boosted are passed over, unless none is left. */
export async function boostResolution(
  env: ToolEnv,
  targets: readonly ImageTarget[],
  run: Run & { anyway?: boolean },
): Promise<number> {
  const { hooks, io, pictures } = env
  if (!hooks.api) throw new AiRunError('unsupported', t('Local AI models run in the desktop app.'))
  const planned: Planned[] = []
  let refusal: unknown
  for (const target of targets) {
    await mustTake(env.ed, target)
    const file = await io.read(target.hash)
    try {
      const size = await pictures('measure', { file }, run)
      planned.push({ target, file, to: boostSize(target, size, run.anyway) })
    } catch (error) {
      run.signal.throwIfAborted()
      refusal ??= error
    }
  }
  if (planned.length === 0 && refusal) throw refusal
  const model = (await isReady(hooks, MODEL)) ? MODEL : BUILT_IN
  // the first step takes seconds
  run.onProgress(0)
  return repaintEach(env, 'Boost resolution', run, planned, async ({ target, file, to }, i) => {
    await hooks.checkCredits('boost-resolution')
    const step = { action: 'boost-resolution', model, megapixels: (to.width * to.height) / 1e6 } as const
    const onProgress = (share: number) => run.onProgress((i + share) / planned.length)
    const picture = await recorded(hooks, step, () =>
      pictures('boost', { file, to, model }, { signal: run.signal, onProgress }),
    )
    return io.put(picture, targetName(target))
  })
}
