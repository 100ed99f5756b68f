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

/** What an upload did: a font for each file, and the families of those whose place it took. */
const Uploaded = Type.Object({
  uploaded: Type.Array(Type.Object({ id: Type.String(), family: Type.String() })),
  replaced: Type.Array(Type.Object({ id: Type.String(), family: Type.String() })),
})
const OfFamily = Type.Object({ family: Family })
const upload = {
  who: 'account',
  query: Type.Object({ onConflict: Type.Optional(OneOf('replace')) }),
  /** A TrueType or OpenType font. `x-font-licence: confirmed` says that it may be shared. */
  body: { bytes: SIZES.font },
  answer: Uploaded,
} as const

/**
 * Fonts that organisations and teams share. Members see them; an organisation's admins, and those who work in the team,
 * change them. A font's id stands for all its faces: the named instances of a variable font are one file.
 */
export const fontRoutes = {
  /** All that the account may use. */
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
      /** How many styles of the family are there already. */
      conflicts: Type.Array(Type.Object({ family: Type.String(), existing: Count })),
    }),
  },
  'GET /orgs/:org/fonts': { who: 'account', answer: Faces },
  'PUT /orgs/:org/fonts': upload,
  'DELETE /orgs/:org/fonts': { who: 'account', query: OfFamily, answer: Faces },
  /** One of the organisation or of a team; answers what is left there. */
  'DELETE /orgs/:org/fonts/:font': { who: 'account', answer: Faces },
  'GET /orgs/:org/teams/:team/fonts': { who: 'account', answer: Faces },
  'PUT /orgs/:org/teams/:team/fonts': upload,
  'DELETE /orgs/:org/teams/:team/fonts': { who: 'account', query: OfFamily, answer: Faces },
  /** For pages, which can't ask Google themselves. */
  'GET /google-fonts/catalog': {
    who: 'anybody',
    answer: Type.Object({
      families: Type.Array(Type.Unsafe<GoogleFamily>(Type.Object({ family: Type.String() }))),
    }),
  },
} satisfies Record<string, Route>
