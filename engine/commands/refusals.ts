import type { Refusal } from '../engine.ts'

/**
 * The reasons for which commands and drags are refused, as sentences for the user. {name} and {n} are replaced by
 * values of the refusal.
 */
const REFUSAL_SENTENCES: Readonly<Record<string, string>> = {
  'nothing-selected': 'Nothing is selected',
  'nothing-to-apply': 'There is nothing here this applies to',
  locked: 'The layer is locked',
  'read-only': 'This file can only be viewed',
  'last-page': 'A file keeps at least one page',
  'inside-instance': "Layers inside an instance can't be moved or restructured",
  'cannot-hold-layers': "{name} can't hold layers",
  'wrong-arguments': 'The arguments are wrong: {name}',
  'not-found': "{name} doesn't exist",
  'wrong-type': '{name} has another type',
  'no-such-field': '{name} has no such field',
  circular: '{name} would contain itself',
  'not-a-component': "{name} isn't a component",
  'last-mode': 'A collection keeps at least one mode',
  'last-variant-property': 'A component set keeps at least one variant property',
  'only-variants': 'A component set holds nothing but its variants',
  'no-such-variant': 'No variant has these values',
  'name-taken': 'The name {name} is taken',
  'name-invalid': "{name} can't be a name",
  limit: 'More than {n} are not possible',
  inherited: '{name} is inherited and is changed where it comes from',
  'grid-slot': "A grid can't be a slot",
  'main-elsewhere': 'The main component lies in another file',
  'needs-path': 'This needs a path',
  'needs-two-shapes': 'This needs two shapes or more',
  'no-overlap': "The shapes don't overlap",
  'branching-path': 'This needs a path without branches',
  'too-deep': "Layers can't be nested more than {n} levels deep",
  'no-timeline': 'Only layers inside a frame on the page can be animated',
  'is-timeline': 'The frame is the timeline: its layers are animated, not itself',
  'not-animatable': "This can't be animated here",
  'has-audio': "A timeline with sound can't play backwards",
  'too-large': 'This is too large',
}

/**
 * Returns the reason for a refusal as a sentence without a full stop. {name} and {n} are still placeholders, so that
 * the sentence can be translated first.
 */
export const refusalSentence = ({ code }: Refusal): string => REFUSAL_SENTENCES[code] ?? code

export function formatErrorMessage(error: Refusal): string {
  const { name, n } = error
  return refusalSentence(error)
    .replace('{name}', name ?? 'This')
    .replace('{n}', String(n ?? ''))
}
