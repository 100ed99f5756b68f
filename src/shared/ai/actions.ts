/** What AI is asked to do: the names under which routes are chosen, credits counted and runs recorded. */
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

/** Whatever the cost of a run depends on. */
export interface AiMeasures {
  /** Tokens. */
  input?: number
  output?: number
  megapixels?: number
  colors?: number
  model?: string
}

const FREE: readonly string[] = ['rename-layers', 'visual-search', 'search']
const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/** Answers the same wherever it is asked: a run costs what was said before it began. */
export function creditsFor(action: string, measures: AiMeasures = {}): number {
  const { input = 0, output = 0, colors = 2, model = '' } = measures
  const megapixels = Math.ceil(Math.max(0, measures.megapixels ?? 0))
  if (FREE.includes(action)) return 0
  switch (action) {
    case 'add-interactions':
      return 20
    case 'remove-background':
      return within(megapixels, 1, 5)
    case 'vectorize':
      return within(1 + Math.ceil(colors / 4), 2, 5)
    case 'boost-resolution':
    case 'erase-object':
    case 'isolate-object':
    case 'expand-image':
      return within(4 + megapixels, 5, 10)
    case 'make-image':
    case 'edit-image':
      if (model.startsWith('gpt-image')) return 2
      return /pro|gemini-3/.test(model) ? 16 : 8
    default:
      return Math.max(1, Math.ceil(input / 4000 + output / 1000))
  }
}

/** Whether it can be refused for want of credits. */
export const isPriced = (action: string): boolean =>
  creditsFor(action, { input: 1, output: 1, megapixels: 1, colors: 2 }) > 0

/** One run as it is kept. */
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
  /** On this computer. */
  local: boolean
  ok: boolean
}

export interface AiBalance {
  /** "2027-01". */
  month: string
  used: number
  allowance: number
  remaining: number
  /** ms since 1970. */
  resetsAt: number
  byAction: Partial<Record<AiAction, number>>
}
