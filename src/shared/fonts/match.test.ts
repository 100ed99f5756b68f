/*
 * Checks how style names become weights and slants, how a requested style finds a face, and how
 * faces from several sources merge into one list. The `face` helper fills in weight and slant with
 * `parseStyleName`, so the matching and merging cases also depend on the parsing that the first
 * table checks.
 */
import { describe, expect, test } from 'vitest'
import type { FontFaceEntry, GoogleFamily, SharedFontFace } from './face.ts'
import {
  closestStyleName,
  groupFacesByFamily,
  matchFace,
  mergeFaces,
  parseStyleName,
  sharedFacesForFile,
} from './match.ts'

/**
 * `more` is spread last, so a case can override the parsed weight and slant as well as the source.
 */
const face = (family: string, style: string, more: Partial<FontFaceEntry> = {}): FontFaceEntry => ({
  id: `${family}/${style}`,
  family,
  style,
  ...parseStyleName(style),
  source: 'system',
  collectionIndex: 0,
  ...more,
})
const google = (family: string): GoogleFamily => ({
  family,
  category: 'Sans Serif',
  popularity: 3,
  axes: [],
  styles: [{ style: 'Regular', weight: 400, italic: false, id: `g:400:${family}` }],
})
const INTER = [face('Inter', 'Regular', { source: 'bundled' }), face('Inter', 'Bold', { source: 'bundled' })]
/**
 * Groups have their own source labels: a face with the source `system` appears as `local`.
 */
const families = (faces: FontFaceEntry[]) =>
  groupFacesByFamily(faces).map((group) => `${group.family}:${group.source}`)

test.each([
  ['Extra Light', 200, false],
  ['Semi Bold Italic', 600, true],
  ['UltraBlack', 900, false],
  ['Light Oblique', 300, true],
  ['Book', 400, false],
  ['700 Italic', 700, true],
])('%s is %i', (style, weight, italic) => {
  expect(parseStyleName(style)).toEqual({ weight, italic })
})

describe('matching a face', () => {
  const faces = [
    face('Foo', 'Regular', { postscriptName: 'Foo-Roman' }),
    face('Foo', 'Italic'),
    face('Bar', 'Regular'),
    face('Bar', 'Bold Italic'),
    face('Baz', 'Semi Bold'),
  ]
  // Slant outweighs weight: Bar has an upright Regular, yet Italic gets Bold Italic.
  test.each([
    ['Foo', 'Bold', 'Regular'],
    ['foo', 'FooRoman', 'Regular'],
    ['Bar', 'Italic', 'Bold Italic'],
    ['BAZ', 'SemiBold', 'Semi Bold'],
    ['Nothing', 'Regular', undefined],
  ])('%s %s is drawn in %s', (family, style, found) => {
    expect(matchFace(faces, family, style)?.style).toBe(found)
  })
  test('the nearest style follows the same rule', () => {
    // Medium (500) and Bold (700) are equally far from 600, so this fixes which one wins the tie.
    expect(closestStyleName(['Regular', 'Medium', 'Bold'], 'Semi Bold')).toBe('Medium')
    expect(closestStyleName([], 'Semi Bold')).toBe('Semi Bold')
  })
})

test('a family comes from one source: installed, team, organisation, built in, Google', () => {
  // The id includes the team, which lets the check of House below tell the two copies apart.
  const shared = (family: string, teamId: string | null, orgId = 'o1') =>
    ({ id: `${family}-${teamId}`, family, style: 'Regular', weight: 400, orgId, teamId }) as SharedFontFace
  const list = [
    shared('House', null),
    shared('House', 'a'),
    shared('Foo', null),
    shared('Other', 'b'),
    shared('Far', null, 'o2'),
    shared('Wide', null),
  ]
  const scope = { orgId: 'o1', teamId: 'a' }
  const merged = mergeFaces(
    [face('FOO', 'Regular')],
    INTER,
    [google('Inter'), google('Wide'), google('Roboto')],
    sharedFacesForFile(list, scope),
  )
  expect(families(merged)).toEqual([
    'FOO:local',
    'House:shared',
    'Inter:bundled',
    'Roboto:google',
    'Wide:shared',
  ])
  // The team's copy wins although the organisation's comes first in the list.
  expect(merged.filter((f) => f.family === 'House').map((f) => f.id)).toEqual(['s:House-a'])
  expect(sharedFacesForFile(list, { orgId: 'o1', teamId: null }).map((f) => f.family)).toEqual([
    'House',
    'Foo',
    'Wide',
  ])
  expect(sharedFacesForFile(list, null)).toEqual([])
  // One installed face displaces both built-in ones, even though its family name differs in case.
  const own = mergeFaces([face('inter', 'Regular')], INTER, [google('Inter')])
  expect(families(own)).toEqual(['inter:local'])
})
