import { expect, test } from 'vitest'
import { withVisibleStyle } from './visible-styles.ts'

const bold = { family: 'Inter', style: 'Bold', postscript: '' }
const own = { type: 'TEXT', fontSize: 12, styleIdForText: { guid: '6:2' } } as const
const text = (characters: string, characterStyleIDs: number[], ...styles: object[]) => ({
  ...own,
  textData: {
    characters,
    characterStyleIDs,
    styleOverrideTable: styles.map((style, i) => ({ styleID: i + 1, ...style })),
  },
})

test('ignores a property of the layer that none of the text’s characters shows', () => {
  const all = withVisibleStyle(
    text('New\nhats', [1, 1, 1, 0, 2, 2, 2, 2], { fontSize: 48 }, { fontSize: 20, fontName: bold }),
  )
  expect(all).toMatchObject({ fontSize: 48, styleIdForText: undefined })
  // only some characters are bold, so the layer's own font is visible on the others
  expect(all).not.toHaveProperty('fontName')
  const some = text('New hats', [1, 1, 1, 0, 0, 0, 0, 0], { fontSize: 48 })
  expect(withVisibleStyle(some)).toBe(some)
})
