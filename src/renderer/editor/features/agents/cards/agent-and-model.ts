/*
 * Builds the line that tells who does a task: the manager for a review, service and model for an
 * image, otherwise member, agent and model. Missing labels fall back to ids, and empty parts are
 * dropped so that no separator is left over.
 */
import type { StudioTask } from '../../../../../shared/agents/chats.ts'
import { translatedMemberName } from '../../../../../shared/agents/member-texts.ts'
import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import type { ImageRouteEntry } from '../../../../../shared/ai/images.ts'
import { shortModelName } from '../../../../../shared/ai/model-menu.ts'

/** A service that can generate images, with its models. */
export type ImageRouteInfo = Pick<ImageRouteEntry, 'providerId' | 'label' | 'models'>

/** Returns the name of the agent or service that does a task, followed by its model. */
export function agentAndModelText(
  { kind, route, member }: Pick<StudioTask, 'kind' | 'route' | 'member'>,
  providers: readonly ProviderInfo[],
  imageRoutes: readonly ImageRouteInfo[],
  managerName: string,
): string {
  const { providerId, model } = route
  if (kind === 'review') return managerName
  if (kind === 'image') {
    const found = imageRoutes.find((each) => each.providerId === providerId)
    // While no image routes are loaded, provider "a" with model "m" gives "a · m". The labels
    // replace the ids once the routes arrive.
    const label = model && (found?.models.find(({ id }) => id === model)?.label ?? model)
    return [found?.label ?? providerId, label].filter(Boolean).join(' · ')
  }
  const provider = providers.find(({ id }) => id === providerId)
  const named = model && shortModelName(provider?.modelLabels?.[model] ?? model)
  return [member && translatedMemberName({ name: member }), provider?.label ?? providerId, named]
    .filter(Boolean)
    .join(' · ')
}
