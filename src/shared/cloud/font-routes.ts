import { Type } from 'typebox'
import type { GoogleFamily, SharedFontFace } from '../fonts/face.ts'
import { SIZES } from './limits.ts'
import { Count, OneOf, Text } from './records.ts'
import type { Route } from './route.ts'

const Face = Type.Unsafe<SharedFontFace>(
  Type.Object({
    id: Type.String(),
    family: Type.String(),
    style: Type.String(),
    sha1: Type.String(),
    format: OneOf('ttf', 'otf'),
  }),
)
const Faces = Type.Object({ faces: Type.Array(Face) })
const Family = Text(300, 1)

/** Result of a font upload: the new font and the fonts that it replaced. */
const Uploaded = Type.Object({
  uploaded: Type.Array(Type.Object({ id: Type.String(), family: Type.String() })),
  replaced: Type.Array(Type.Object({ id: Type.String(), family: Type.String() })),
})
const OfFamily = Type.Object({ family: Family })
const upload = {
  who: 'account',
  query: Type.Object({ onConflict: Type.Optional(OneOf('replace')) }),
  /**
   * A TrueType or OpenType font file. The request needs the header `x-font-licence: confirmed`, which
   * confirms that the font may be shared.
   */
  body: { bytes: SIZES.font },
  answer: Uploaded,
} as const

/**
 * Routes for fonts that an organisation or a team shares. All members can see the fonts. Admins of the organisation and
 * people who work in the team can change them. A font file has one id, even if it is a variable font with several
 * styles.
 */
export const fontRoutes = {
  /** Lists all shared fonts that the account may use. */
  'GET /me/fonts': {
    who: 'account',
    answer: Type.Object({ version: Type.String(), faces: Type.Array(Face) }),
  },
  'GET /fonts/:sha1': { who: 'account', answer: 'bytes', rate: 'blobs' },
  'POST /orgs/:org/fonts/check': {
    who: 'account',
    body: Type.Object({
      teamId: Type.Optional(Text(64, 1)),
      families: Type.Array(Family, { maxItems: 1000 }),
    }),
    answer: Type.Object({
      /** Requested families of which the organisation or team already has fonts, with the number of their styles. */
      conflicts: Type.Array(Type.Object({ family: Type.String(), existing: Count })),
    }),
  },
  'GET /orgs/:org/fonts': { who: 'account', answer: Faces },
  'PUT /orgs/:org/fonts': upload,
  'DELETE /orgs/:org/fonts': { who: 'account', query: OfFamily, answer: Faces },
  /**
   * Deletes a font of the organisation or of one of its teams. Returns the fonts that the organisation or
   * team still has.
   */
  'DELETE /orgs/:org/fonts/:font': { who: 'account', answer: Faces },
  'GET /orgs/:org/teams/:team/fonts': { who: 'account', answer: Faces },
  'PUT /orgs/:org/teams/:team/fonts': upload,
  'DELETE /orgs/:org/teams/:team/fonts': { who: 'account', query: OfFamily, answer: Faces },
  /** Returns the font catalogue to web pages, which can't request it from Google themselves. */
  'GET /google-fonts/catalog': {
    who: 'anybody',
    answer: Type.Object({
      families: Type.Array(Type.Unsafe<GoogleFamily>(Type.Object({ family: Type.String() }))),
    }),
  },
} satisfies Record<string, Route>
