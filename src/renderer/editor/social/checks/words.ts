import { t } from '../../../../shared/i18n/index.ts'
import {
  CHECK_TITLE,
  type CheckKind,
  type PostProblem,
  PROBLEM_TEXT,
  type ProblemText,
  problemAbout,
} from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { planFix } from './fix.ts'

export const problemTitle = ({ kind }: PostProblem): string =>
  Object.hasOwn(CHECK_TITLE, kind) ? t(CHECK_TITLE[kind as CheckKind]) : t('Problem')

/** What the checks found in the reader's language; what people or agents wrote, as they wrote it. */
export function problemText({ detail, params }: PostProblem): string {
  const { say = '', format, ...values } = params ?? {}
  if (!Object.hasOwn(PROBLEM_TEXT, say)) return detail
  return t(PROBLEM_TEXT[say as ProblemText], { ...values, ...(format && { format: t(format) }) })
}

/** Whether `fixProblem` is worth offering. A colour is always found; the rest is cheap to try. */
export const canFixProblem = (ed: EditorController, post: string, problemId: string): boolean =>
  problemAbout(problemId)?.kind === 'contrast' || planFix(ed, post, problemId) !== null

/** The layer that a problem is about. */
export function layerOf(ed: EditorController, problemId: string): string | null {
  const { about = '' } = problemAbout(problemId) ?? {}
  return about.includes(':') && ed.store.readNode(about) ? about : null
}
