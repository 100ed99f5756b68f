import { t } from '../../../../shared/i18n/index.ts'
import {
  CHECK_TITLE,
  type CheckKind,
  type PostProblem,
  PROBLEM_TEXTS,
  type ProblemText,
  parseProblemId,
} from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { planFix } from './fix-problem.ts'

export const problemTitle = ({ kind }: PostProblem): string =>
  Object.hasOwn(CHECK_TITLE, kind) ? t(CHECK_TITLE[kind as CheckKind]) : t('Problem')

/**
 * Returns the description of a problem. Problems found by the checks are translated, those reported by people or agents
 * aren't.
 */
export function problemText({ detail, params }: PostProblem): string {
  const { say = '', format, ...values } = params ?? {}
  if (!Object.hasOwn(PROBLEM_TEXTS, say)) return detail
  return t(PROBLEM_TEXTS[say as ProblemText], { ...values, ...(format && { format: t(format) }) })
}

/**
 * Whether the user can have a problem fixed automatically. This is always possible for contrast, where calculating the
 * new colour would take too long here. All other fixes are planned to find out.
 */
export const canFixProblem = (ed: EditorController, post: string, problemId: string): boolean =>
  parseProblemId(problemId)?.kind === 'contrast' || planFix(ed, post, problemId) !== null

/** Returns the layer that a problem is about, or null if it concerns the whole post. */
export function layerOfProblem(ed: EditorController, problemId: string): string | null {
  const { about = '' } = parseProblemId(problemId) ?? {}
  return about.includes(':') && ed.store.readNode(about) ? about : null
}
