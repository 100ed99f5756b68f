import { firstProvider } from '../ai/automatic.ts'
import { type AiRoute, cleanRoute } from '../ai/settings.ts'
import { isObject } from '../json.ts'
import { oneLine } from './one-line.ts'
import type { GivenTool } from './turns.ts'

/** An agent that hands its work out to others. */
export interface ManagerSettings {
  /** Whether chats talk with it. */
  enabled: boolean
  name: string
  /** Runs the manager itself. */
  manager: AiRoute
  /** For tasks of no member, and of members whose own agent can't run. */
  general: AiRoute
  /** For a chat's pictures; null: it asks. */
  image: Omit<AiRoute, 'effort'> | null
  /** Who may be given work; nobody named means everybody. */
  allowed: string[]
  /** Tasks at once. */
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

interface Known {
  settings: { manager?: ManagerSettings }
  providers: readonly { id: string; available: boolean; models: readonly string[] }[]
}

/** As they were chosen; until then the work goes to an agent that this computer has. */
export function managerSettingsOf({ settings, providers }: Known): ManagerSettings {
  if (settings.manager) return settings.manager
  const found = firstProvider(providers)
  if (!found) return DEFAULT_MANAGER_SETTINGS
  const route = { providerId: found.id }
  return { ...DEFAULT_MANAGER_SETTINGS, manager: route, general: { ...route } }
}

const MOST_ALLOWED = 50
const MOST_PARALLEL = 4

const isText = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= most

/** Whatever is missing or wrong is taken from `base`. */
export function cleanManagerSettings(value: unknown, base = DEFAULT_MANAGER_SETTINGS): ManagerSettings {
  const given = isObject(value) ? value : {}
  const name = oneLine(given.name, MANAGER_NAME_MAX)
  const own = oneLine(base.name, MANAGER_NAME_MAX) || DEFAULT_MANAGER_NAME
  const parallel = Math.round(Number(given.parallel ?? Number.NaN))
  return {
    enabled: typeof given.enabled === 'boolean' ? given.enabled : base.enabled,
    name: name || own,
    manager: cleanRoute(given.manager) ?? { ...base.manager },
    general: cleanRoute(given.general) ?? { ...base.general },
    image: given.image === undefined ? base.image && { ...base.image } : imageRoute(given.image),
    allowed: Array.isArray(given.allowed)
      ? [...new Set(given.allowed.filter((id) => isText(id, 100)))].slice(0, MOST_ALLOWED)
      : [...base.allowed],
    parallel: Number.isFinite(parallel) ? Math.min(MOST_PARALLEL, Math.max(1, parallel)) : base.parallel,
  }
}

function imageRoute(value: unknown): ManagerSettings['image'] {
  const { effort: _, ...route } = cleanRoute(value) ?? { providerId: '' }
  return route.providerId ? route : null
}

const MOST_TOOLS = 40
const MOST_SCHEMA = 32_000
const TOOL_NAME_RE = /^[a-z][a-z0-9_]{0,63}$/

/** The tools that a page gives its manager. */
export function cleanManagerTools(list: unknown): GivenTool[] {
  const tools = new Map<string, GivenTool>()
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

export const managerName = ({ name }: Pick<ManagerSettings, 'name'>): string =>
  oneLine(name, MANAGER_NAME_MAX) || DEFAULT_MANAGER_NAME
