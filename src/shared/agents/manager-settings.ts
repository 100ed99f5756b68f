import { selectDefaultProvider } from '../ai/default-provider.ts'
import { type AiRoute, sanitizeRoute } from '../ai/settings.ts'
import { isObject } from '../json.ts'
import { toOneLine } from './one-line.ts'
import type { ToolDescription } from './turns.ts'

/** Settings of the manager, an agent that gives tasks to other agents. */
export interface ManagerSettings {
  /** Whether users talk with the manager in chats, rather than with a single agent. */
  enabled: boolean
  name: string
  /** Provider and model that run the manager itself. */
  manager: AiRoute
  /** Provider and model for tasks without a team member, and for members whose own provider isn't available. */
  general: AiRoute
  /** Provider and model that generate images. Null means that the manager asks the user. */
  image: Omit<AiRoute, 'effort'> | null
  /** Ids of the providers that may receive tasks. An empty list allows all of them. */
  allowed: string[]
  /** Maximum number of tasks that run at the same time. */
  parallel: number
}

export const DEFAULT_MANAGER_NAME = 'Studio'
export const MANAGER_NAME_MAX = 40
export const DEFAULT_MANAGER_SETTINGS: ManagerSettings = {
  enabled: false,
  name: DEFAULT_MANAGER_NAME,
  manager: { providerId: 'claude-code' },
  general: { providerId: 'claude-code' },
  image: null,
  allowed: [],
  parallel: 2,
}

interface SettingsAndProviders {
  settings: { manager?: ManagerSettings }
  providers: readonly { id: string; available: boolean; models: readonly string[] }[]
}

/**
 * Returns the user's settings. If there are none yet, the manager uses the first provider that is available on this
 * device.
 */
export function managerSettingsOrDefault({ settings, providers }: SettingsAndProviders): ManagerSettings {
  if (settings.manager) return settings.manager
  const found = selectDefaultProvider(providers)
  if (!found) return DEFAULT_MANAGER_SETTINGS
  const route = { providerId: found.id }
  return { ...DEFAULT_MANAGER_SETTINGS, manager: route, general: { ...route } }
}

const MOST_ALLOWED = 50
const MOST_PARALLEL = 4

const isText = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= maxLength

/** Returns valid settings. Missing or invalid ones are taken from `fallback`. */
export function sanitizeManagerSettings(
  value: unknown,
  fallback = DEFAULT_MANAGER_SETTINGS,
): ManagerSettings {
  const given = isObject(value) ? value : {}
  const name = toOneLine(given.name, MANAGER_NAME_MAX)
  const own = toOneLine(fallback.name, MANAGER_NAME_MAX) || DEFAULT_MANAGER_NAME
  const parallel = Math.round(Number(given.parallel ?? Number.NaN))
  return {
    enabled: typeof given.enabled === 'boolean' ? given.enabled : fallback.enabled,
    name: name || own,
    manager: sanitizeRoute(given.manager) ?? { ...fallback.manager },
    general: sanitizeRoute(given.general) ?? { ...fallback.general },
    image:
      given.image === undefined ? fallback.image && { ...fallback.image } : sanitizeImageRoute(given.image),
    allowed: Array.isArray(given.allowed)
      ? [...new Set(given.allowed.filter((id) => isText(id, 100)))].slice(0, MOST_ALLOWED)
      : [...fallback.allowed],
    parallel: Number.isFinite(parallel) ? Math.min(MOST_PARALLEL, Math.max(1, parallel)) : fallback.parallel,
  }
}

function sanitizeImageRoute(value: unknown): ManagerSettings['image'] {
  const { effort: _, ...route } = sanitizeRoute(value) ?? { providerId: '' }
  return route.providerId ? route : null
}

const MOST_TOOLS = 40
const MOST_SCHEMA = 32_000
const TOOL_NAME_RE = /^[a-z][a-z0-9_]{0,63}$/

/** Validates the tools that a page offers to its manager agent. Invalid tools are left out. */
export function sanitizeManagerTools(list: unknown): ToolDescription[] {
  const tools = new Map<string, ToolDescription>()
  for (const given of Array.isArray(list) ? list.slice(0, MOST_TOOLS) : []) {
    if (!isObject(given)) continue
    const { name, title, description, inputSchema, takesLong } = given
    if (typeof name !== 'string' || !TOOL_NAME_RE.test(name) || tools.has(name)) continue
    if (!isObject(inputSchema) || JSON.stringify(inputSchema).length > MOST_SCHEMA) continue
    tools.set(name, {
      name,
      ...(isText(title, 100) && { title }),
      description: isText(description, 4000) ? description : name,
      inputSchema,
      ...(takesLong === true && { takesLong }),
    })
  }
  return [...tools.values()]
}

export const managerNameOf = ({ name }: Pick<ManagerSettings, 'name'>): string =>
  toOneLine(name, MANAGER_NAME_MAX) || DEFAULT_MANAGER_NAME
