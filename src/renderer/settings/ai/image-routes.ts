import type { ImageRouteEntry } from '../../../shared/ai/images.ts'
import type { AiRoute } from '../../../shared/ai/settings.ts'
import { t } from '../../../shared/i18n/index.ts'

export interface ImageModelOption {
  /**
   * The ids of the provider and the model, as in "provider|model". The second id is empty if the provider chooses the
   * model itself.
   */
  id: string
  label: string
  detail?: string
}

/** Returns the menu options for choosing a model that generates images. */
export function imageModelOptions(routes: readonly ImageRouteEntry[]): {
  options: ImageModelOption[]
  /** Ids of the options whose provider isn't available. */
  disabled: string[]
} {
  const options = routes.flatMap(({ providerId, label, models, available, reason }) => {
    const listed = models.length > 0 ? models : [{ id: '', label: '', detail: undefined }]
    return listed.map((model): ImageModelOption => {
      const detail = available ? model.detail : (reason ?? t('Not available'))
      return {
        id: `${providerId}|${model.id}`,
        label: model.label ? `${label} › ${model.label}` : label,
        ...(detail && { detail: t(detail) }),
      }
    })
  })
  const lacking = new Set(routes.filter(({ available }) => !available).map(({ providerId }) => providerId))
  const disabled = options.filter(({ id }) => lacking.has(id.slice(0, id.indexOf('|')))).map(({ id }) => id)
  return { options, disabled }
}

export function parseOptionId(optionId: string): AiRoute {
  const [providerId = '', ...rest] = optionId.split('|')
  const model = rest.join('|')
  return { providerId, ...(model && { model }) }
}

export const optionIdOfRoute = ({ providerId, model = '' }: AiRoute): string => `${providerId}|${model}`
