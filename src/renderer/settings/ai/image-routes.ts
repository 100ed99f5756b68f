import type { ImageRouteEntry } from '../../../shared/ai/images.ts'
import type { AiRoute } from '../../../shared/ai/settings.ts'
import { t } from '../../../shared/i18n/index.ts'

export interface ImageRouteOption {
  /** "provider|model"; nothing behind the line where the provider chooses. */
  id: string
  label: string
  detail?: string
}

/** Who can make pictures, as a menu offers it. */
export function imageRouteOptions(routes: readonly ImageRouteEntry[]): {
  options: ImageRouteOption[]
  /** Ids of those that aren't available. */
  disabled: string[]
} {
  const options = routes.flatMap(({ providerId, label, models, available, reason }) => {
    const listed = models.length > 0 ? models : [{ id: '', label: '', detail: undefined }]
    return listed.map((model): ImageRouteOption => {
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

export function routeOfOption(id: string): AiRoute {
  const [providerId = '', ...rest] = id.split('|')
  const model = rest.join('|')
  return { providerId, ...(model && { model }) }
}

export const optionOfRoute = ({ providerId, model = '' }: AiRoute): string => `${providerId}|${model}`
