import type { AgentSettings } from '../../shared/agents/calls.ts'
import { isObject } from '../../shared/json.ts'
import type { PrivateFile } from './private-file.ts'

const MOST_MODEL = 300
const MOST_PROVIDER = 100

type Stored = Record<string, unknown>

/** The pages' copy: never the server's token. */
export function settingsOf({ providerId, models, custom, manager, team }: Stored): AgentSettings {
  return {
    providerId: typeof providerId === 'string' ? providerId : null,
    models: chosen(models),
    custom: Array.isArray(custom) ? custom : [],
    ...(isObject(manager) ? { manager } : {}),
    ...(isObject(team) ? { team } : {}),
  }
}

const chosen = (models: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(isObject(models) ? models : {}).filter(
      (entry): entry is [string, string] =>
        entry[0].length < MOST_PROVIDER && typeof entry[1] === 'string' && entry[1].length < MOST_MODEL,
    ),
  )

export async function changeSettings(file: PrivateFile, patch: Stored): Promise<AgentSettings> {
  const { providerId, models } = patch
  const stored = await file.change((now) => ({
    ...now,
    ...(typeof providerId === 'string' || providerId === null ? { providerId } : {}),
    models: { ...chosen(now.models), ...chosen(models) },
  }))
  return settingsOf(stored)
}
