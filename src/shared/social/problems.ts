import type { PostProblem, ProblemBox } from './post-data.ts'

/** Messages of the automatic checks of posts, in English. `params` contains the values for the names in braces. */
export const PROBLEM_TEXTS = {
  captionCount: 'The caption has {count} characters; {format} takes {max}',
  captionHashtags: 'There are {count} hashtags; {format} takes {max}',
  captionMentions: 'There are {count} mentions; {format} takes {max}',
  safePlatform: '“{name}” lies where the platform shows its own controls',
  safeGrid: '“{name}” is cut off in the profile’s grid',
  safeMargin: '“{name}” lies too close to the edge',
  logoMissing: 'The brand’s logo is missing',
  logoSeveral: 'There are {count} logos',
  videoLength: 'The video takes {sec} s; {format} takes {min} to {max} s',
  videoFps: 'The video has {fps} frames a second; {format} takes {min} to {max}',
  contrast: '“{name}” is hard to read: its contrast is {ratio}:1, and should be {min}:1',
} as const
export type ProblemText = keyof typeof PROBLEM_TEXTS

/** The kinds of automatic checks, with their titles in lists of problems. */
export const CHECK_TITLE = {
  caption: 'Caption',
  'safe-area': 'Safe area',
  logo: 'Logo',
  video: 'Video',
  contrast: 'Contrast',
} as const
export type CheckKind = keyof typeof CHECK_TITLE

/**
 * The way to fix the problems of each kind of check: rewriting the caption, changing the length of the video or moving
 * layers.
 */
const CHECK_FIX: Readonly<Record<CheckKind, string>> = {
  caption: 'rewrite',
  video: 'retime',
  'safe-area': 'relayout',
  contrast: 'relayout',
  logo: 'relayout',
}

export const fillTemplate = (template: string, params: Readonly<Record<string, string>>): string =>
  template.replace(/\{(\w+)\}/g, (all, name: string) => (Object.hasOwn(params, name) ? params[name]! : all))

export interface ProblemMessage {
  key: ProblemText
  params?: Readonly<Record<string, string>>
}

/** Creates a problem that an automatic check found. The problem keeps its id until it is solved. */
export function createProblem(
  kind: CheckKind,
  idSuffix: string,
  { key, params = {} }: ProblemMessage,
  box?: ProblemBox,
): PostProblem {
  return {
    id: `check:${kind}:${idSuffix}`,
    kind,
    detail: fillTemplate(PROBLEM_TEXTS[key], params),
    fix: CHECK_FIX[kind],
    source: 'check',
    ...(box && {
      box: {
        x: Math.round(box.x),
        y: Math.round(box.y),
        width: Math.round(box.width),
        height: Math.round(box.height),
      },
    }),
    params: { ...params, say: key },
  }
}

/**
 * Extracts the kind of check and the affected subject from a problem's id. Returns null for problems that weren't found
 * by an automatic check.
 */
export function parseProblemId(id: string): { kind: CheckKind; about: string } | null {
  const [, kind = '', about = ''] = /^check:([a-z-]+):(.*)$/s.exec(id) ?? []
  return Object.hasOwn(CHECK_TITLE, kind) ? { kind: kind as CheckKind, about } : null
}
