import type { PostProblem, ProblemBox } from './records.ts'

/** What the checks say, in English; `params` fill the names in braces. */
export const PROBLEM_TEXT = {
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
export type ProblemText = keyof typeof PROBLEM_TEXT

/** The kinds, with what a list calls them and who mends them how. */
export const CHECK_TITLE = {
  caption: 'Caption',
  'safe-area': 'Safe area',
  logo: 'Logo',
  video: 'Video',
  contrast: 'Contrast',
} as const
export type CheckKind = keyof typeof CHECK_TITLE

const CHECK_FIX: Readonly<Record<CheckKind, string>> = {
  caption: 'rewrite',
  video: 'retime',
  'safe-area': 'relayout',
  contrast: 'relayout',
  logo: 'relayout',
}

export const fillIn = (template: string, params: Readonly<Record<string, string>>): string =>
  template.replace(/\{(\w+)\}/g, (all, name: string) => (Object.hasOwn(params, name) ? params[name]! : all))

export interface ProblemMessage {
  key: ProblemText
  params?: Readonly<Record<string, string>>
}

/** Its id stays the same while the same is wrong. */
export function problem(
  kind: CheckKind,
  about: string,
  { key, params = {} }: ProblemMessage,
  box?: ProblemBox,
): PostProblem {
  return {
    id: `check:${kind}:${about}`,
    kind,
    detail: fillIn(PROBLEM_TEXT[key], params),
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

/** What a problem's id says, for one that the checks made. */
export function problemAbout(id: string): { kind: CheckKind; about: string } | null {
  const [, kind = '', about = ''] = /^check:([a-z-]+):(.*)$/s.exec(id) ?? []
  return Object.hasOwn(CHECK_TITLE, kind) ? { kind: kind as CheckKind, about } : null
}
