import { base64ToBytes } from '../../../../../shared/schema/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { requestProviderImage } from '../../../image-tools/provider-images.ts'
import { imageToolsOf } from '../../../image-tools/tools.ts'
import type { StudioImage, StudioImageRequest } from '../manager-env.ts'

/** Generates or changes an image with an image model. Its cost is recorded like that of the editor's image tools. */
export function runStudioImage(
  ed: EditorController,
  { image, references, ...rest }: StudioImageRequest,
  signal: AbortSignal,
): Promise<StudioImage> {
  const question = {
    ...rest,
    action: image ? 'edit-image' : 'make-image',
    ...(image && { image: { data: image, ...rest.size } }),
    ...(references.length > 0 && { references }),
  } as const
  return requestProviderImage(
    imageToolsOf(ed).env.hooks,
    question,
    signal,
    async (data, { mime, width, height, credits }) => ({
      data: base64ToBytes(data),
      mime,
      width,
      height,
      credits,
    }),
  )
}
