import { expect, test } from 'vitest'
import { placingBox } from './box.ts'

test('a picture keeps its proportions in the box that is drawn for it, towards any corner', () => {
  const wide = { width: 400, height: 200 }
  expect(placingBox({ x: 10, y: 10 }, { x: 110, y: 30 }, wide)).toEqual({
    x: 10,
    y: 10,
    width: 100,
    height: 50,
  })
  expect(placingBox({ x: 200, y: 200 }, { x: 190, y: 100 }, wide)).toEqual({
    x: 0,
    y: 100,
    width: 200,
    height: 100,
  })
})
