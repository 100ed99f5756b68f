import { Type } from 'typebox'
import { IMAGE_FORMAT_NAMES, IMAGE_FORMATS } from '../export/image-formats.ts'
import { SIZES } from './limits.ts'
import { Nothing, OneOf, Text } from './records.ts'
import type { Route } from './route.ts'

const Whole = Type.String({ pattern: '^\\d{1,15}$' })
/** Ids of layers, separated by commas. */
const Ids = Text(4000, 1)
const Flag = OneOf('true', 'false')
const Version = Type.Optional(Text(64, 1))
const Read = {
  version: Version,
  depth: Type.Optional(Whole),
  geometry: Type.Optional(OneOf('paths')),
  /**
   * Selects the plugin data in the response: ids of plugins, separated by commas, and "shared" for data that all
   * plugins can read.
   */
  plugin_data: Type.Optional(Text(1000, 1)),
}

/**
 * The REST API for external programs, which authenticate with an access token of the account. Editors that
 * have the file open compute the responses.
 */
export const restRoutes = {
  'GET /v1/files/:key': {
    who: 'viewer',
    atRoom: true,
    scope: 'files:read',
    query: Type.Object({ ...Read, ids: Type.Optional(Ids) }),
    answer: 'bytes',
  },
  'GET /v1/files/:key/nodes': {
    who: 'viewer',
    atRoom: true,
    scope: 'files:read',
    query: Type.Object({ ...Read, ids: Ids }),
    answer: 'bytes',
  },
  'GET /v1/files/:key/texts': {
    who: 'viewer',
    atRoom: true,
    scope: 'files:read',
    query: Type.Object({ version: Version }),
    answer: 'bytes',
  },
  /** Exports layers as images and returns their URLs, or null for a layer that can't be drawn. */
  'GET /v1/images/:key': {
    who: 'viewer',
    atRoom: true,
    scope: 'files:read',
    query: Type.Object({
      ids: Ids,
      version: Version,
      format: Type.Optional(
        OneOf(...IMAGE_FORMAT_NAMES.map((format) => IMAGE_FORMATS[format].extension.slice(1))),
      ),
      scale: Type.Optional(Type.String({ pattern: '^\\d(\\.\\d{1,4})?$' })),
      contents_only: Type.Optional(Flag),
      svg_outline_text: Type.Optional(Flag),
      svg_include_id: Type.Optional(Flag),
      svg_include_node_id: Type.Optional(Flag),
      svg_simplify_stroke: Type.Optional(Flag),
      use_absolute_bounds: Type.Optional(Flag),
    }),
    answer: Type.Object({
      err: Type.Null(),
      images: Type.Record(Type.String(), Type.Union([Type.String(), Type.Null()])),
    }),
  },
  /** Returns an exported image to any client that has its URL. The URL is valid for an hour. */
  'GET /v1/renders/:id': { who: 'anybody', answer: 'bytes' },
  'GET /v1/files/:key/variables/local': {
    who: 'viewer',
    atRoom: true,
    scope: 'variables:read',
    query: Type.Object({ version: Version }),
    answer: 'bytes',
  },
  'POST /v1/files/:key/variables': {
    who: 'editor',
    atRoom: true,
    scope: 'variables:write',
    body: Type.Record(Type.String(), Type.Unknown()),
    answer: 'bytes',
  },

  /**
   * Uploads a part of a response to an external program. Only for the editor that was chosen to compute the response.
   */
  'PUT /files/:key/rest-jobs/:id/parts/:name': {
    who: 'viewer',
    atRoom: true,
    rate: 'blobs',
    body: { bytes: SIZES.restPart },
    answer: Nothing,
  },
} satisfies Record<string, Route>
