import types from '../../shared/media-types.json' with { type: 'json' }

/** Content types by file extension, such as ".png". */
export const CONTENT_TYPES: Readonly<Record<string, string>> = types

/**
 * HTTP headers for all responses with file contents. They prevent browsers from guessing another content type, and
 * other websites from embedding the files.
 */
export const SAFE_HEADERS = {
  'X-Content-Type-Options': 'nosniff',
  'Cross-Origin-Resource-Policy': 'same-site',
}
