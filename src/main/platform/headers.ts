import types from '../../shared/media-types.json' with { type: 'json' }

/** Content types by a file name's ending, ".png". */
export const TYPES: Readonly<Record<string, string>> = types

/** For every answer that holds somebody's bytes. */
export const SAFE = {
  'X-Content-Type-Options': 'nosniff',
  'Cross-Origin-Resource-Policy': 'same-site',
}
