/*
 * Turns the stored agent settings into the form that pages get, and merges changes from pages into
 * the stored ones. Both directions pass through the same cleaning, so malformed values are dropped
 * rather than reported.
 */
import type { AgentSettings } from '../../shared/agents/calls.ts'
import { sanitizeManagerSettings } from '../../shared/agents/manager-settings.ts'
import { sanitizeTeam } from '../../shared/agents/team.ts'
import { isObject } from '../../shared/json.ts'
import type { PrivateFile } from './private-file.ts'

/**
 * Both limits are exclusive: a model of 299 characters is kept, one of 300 is dropped.
 */
const MOST_MODEL = 300
const MOST_PROVIDER = 100

type Stored = Record<string, unknown>

/** Returns the part of the stored settings that pages may see. The server's access token is left out. */
export function toAgentSettings({ providerId, models, custom, manager, team }: Stored): AgentSettings {
  return {
    providerId: typeof providerId === 'string' ? providerId : null,
    models: cleanModels(models),
    custom: (Array.isArray(custom) ? custom : []).filter(isModelServer),
    ...(isObject(manager) ? { manager: sanitizeManagerSettings(manager) } : {}),
    ...(isObject(team) ? { team: sanitizeTeam(team) } : {}),
  }
}

const isModelServer = (server: unknown): server is AgentSettings['custom'][number] =>
  isObject(server) && [server.id, server.label, server.baseUrl].every((value) => typeof value === 'string')

const cleanModels = (models: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(isObject(models) ? models : {}).filter(
      (entry): entry is [string, string] =>
        entry[0].length < MOST_PROVIDER && typeof entry[1] === 'string' && entry[1].length < MOST_MODEL,
    ),
  )

export async function changeAgentSettings(file: PrivateFile, patch: Stored): Promise<AgentSettings> {
  // Only these four keys are taken from the patch. Anything else in it, such as `custom`, is
  // ignored, and the stored value stays.
  const { providerId, models, manager, team } = patch
  // Models are merged per provider: stored {a: 'x'} with a patch of {b: 'y'} gives both. A patch
  // can replace a provider's model but can't remove the entry.
  const stored = await file.change((now) => ({
    ...now,
    ...(typeof providerId === 'string' || providerId === null ? { providerId } : {}),
    models: { ...cleanModels(now.models), ...cleanModels(models) },
    ...(isObject(manager) ? { manager: sanitizeManagerSettings(manager, toAgentSettings(now).manager) } : {}),
    ...(isObject(team) ? { team: sanitizeTeam(team) } : {}),
  }))
  return toAgentSettings(stored)
}
