import type { ReviewProblem, ReviewReport } from '../../../../../shared/agents/chats.ts'
import { isObject } from '../../../../../shared/json.ts'
import { readText } from '../tools/arguments.ts'

/** The problems that the manager can report about posts, and how each kind is fixed. */

/**
 * How to fix a problem:
 * - `blur` is done immediately.
 * - `rewrite` and `retime` are done by the manager itself.
 * - The others become tasks.
 */
export type Fix = 'fix-label' | 'blur' | 'regenerate' | 'relayout' | 'rewrite' | 'retime'

const FIX_BY_KIND: Readonly<Record<string, Fix>> = {
  'sharp-text': 'fix-label',
  'soft-text': 'blur',
  shape: 'regenerate',
  extra: 'regenerate',
  missing: 'regenerate',
  layout: 'relayout',
  brand: 'relayout',
  'safe-area': 'relayout',
  contrast: 'relayout',
  logo: 'relayout',
  caption: 'rewrite',
  video: 'retime',
}
export const PROBLEM_KINDS: readonly string[] = Object.keys(FIX_BY_KIND)
export const fixOf = ({ kind }: Pick<ReviewProblem, 'kind'>): Fix => FIX_BY_KIND[kind]!

const MAX_ITEMS = 24
const MAX_PROBLEMS = 20
const MAX_DETAIL_LENGTH = 500

function parseBox(value: unknown): ReviewProblem['box'] {
  if (!isObject(value)) return undefined
  const { x, y, width, height } = value
  const numbers = [x, y, width, height].filter(Number.isFinite) as number[]
  if (numbers.length < 4 || Number(width) <= 0 || Number(height) <= 0) return undefined
  const [left, top, wide, high] = numbers as [number, number, number, number]
  return { x: left, y: top, width: wide, height: high }
}

/** Checks the manager's report and returns it in its proper form. Items that can't be used are left out. */
export function parseReviewReport(value: unknown, fallbackBriefId = ''): ReviewReport {
  const given = isObject(value) ? value : {}
  const used = new Set<string>()
  const own = (id: string) => {
    let free = id || `p-${crypto.randomUUID()}`
    while (used.has(free)) free += `-${crypto.randomUUID().slice(0, 3)}`
    used.add(free)
    return free
  }
  const items = (Array.isArray(given.items) ? given.items : []).slice(0, MAX_ITEMS).filter(isObject)
  return {
    briefId: readText(given.briefId) || fallbackBriefId,
    items: items.flatMap(({ nodeId, name, ok, problems }) => {
      const id = readText(nodeId)
      if (!id) return []
      const found = (Array.isArray(problems) ? problems : [])
        .slice(0, MAX_PROBLEMS)
        .filter(isObject)
        .flatMap((problem): ReviewProblem[] => {
          const kind = readText(problem.kind)
          if (!Object.hasOwn(FIX_BY_KIND, kind)) return []
          const box = parseBox(problem.box)
          const detail = readText(problem.detail).slice(0, MAX_DETAIL_LENGTH) || kind
          return [{ id: own(readText(problem.id)), kind, detail, ...(box && { box }) }]
        })
      return [{ nodeId: id, name: readText(name), ok: found.length === 0 && ok !== false, problems: found }]
    }),
  }
}
