/**
 * Names of the AI features. Users can choose a provider for each feature. The names are also recorded with each use and
 * its cost in credits.
 */
export const AI_ACTION_LIST = [
  'rename-layers',
  'rewrite',
  'translate',
  'shorten',
  'replace-content',
  'add-interactions',
  'first-draft',
  'make-image',
  'edit-image',
  'remove-background',
  'boost-resolution',
  'expand-image',
  'erase-object',
  'isolate-object',
  'vectorize',
  'visual-search',
  'search',
  'agent',
] as const
export type AiAction = (typeof AI_ACTION_LIST)[number]

/** The quantities from which the price of a run in credits is calculated. */
export interface AiMeasures {
  /** Number of tokens in the prompt. */
  input?: number
  /** Number of tokens in the response. */
  output?: number
  megapixels?: number
  colors?: number
  model?: string
}

const FREE: readonly string[] = ['rename-layers', 'visual-search', 'search']
const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/**
 * Returns how many credits a run costs. All processes use this function, so the user pays exactly the announced price.
 */
export function creditsFor(action: string, measures: AiMeasures = {}): number {
  const { input = 0, output = 0, colors = 2, model = '' } = measures
  const megapixels = Math.ceil(Math.max(0, measures.megapixels ?? 0))
  if (FREE.includes(action)) return 0
  switch (action) {
    case 'add-interactions':
      return 20
    case 'remove-background':
      return clamp(megapixels, 1, 5)
    case 'vectorize':
      return clamp(1 + Math.ceil(colors / 4), 2, 5)
    case 'boost-resolution':
    case 'erase-object':
    case 'isolate-object':
    case 'expand-image':
      return clamp(4 + megapixels, 5, 10)
    case 'make-image':
    case 'edit-image':
      if (model.startsWith('gpt-image')) return 2
      return /pro|gemini-3/.test(model) ? 16 : 8
    default:
      return Math.max(1, Math.ceil(input / 4000 + output / 1000))
  }
}

/** Whether an action costs credits, so that it can be refused when they are used up. */
export const costsCredits = (action: string): boolean =>
  creditsFor(action, { input: 1, output: 1, megapixels: 1, colors: 2 }) > 0

/** Record of a single AI run. */
export interface AiUsageEntry {
  action: AiAction
  providerId: string
  model?: string
  input: number
  output: number
  images: number
  credits: number
  fileKey?: string | null
  orgId?: string | null
  /** Whether a model on this device was used. */
  local: boolean
  ok: boolean
}

export interface AiBalance {
  /** The month, such as "2027-01". */
  month: string
  used: number
  allowance: number
  remaining: number
  /** When the credits are renewed, in ms since 1970. */
  resetsAt: number
  byAction: Partial<Record<AiAction, number>>
}
