/*
 * Runs sample layers through the classifying functions and compares the full list of those that
 * return true, so an unexpected extra match fails a test just as a missing one does.
 */
import { expect, test } from 'vitest'
import {
  hasCorners,
  hasNoOwnPaint,
  isDesign,
  isFrame,
  isGroup,
  isSizedByContent,
  type LayerKind,
} from './layer-kinds.ts'

/**
 * The order of the keys matters: matches are collected in it, so each row below must name its
 * answers in the same order.
 */
const asked = { isGroup, isFrame, isDesign, isSizedByContent, isUnpainted: hasNoOwnPaint, hasCorners }

// `resizeToFit` makes a group only of a `FRAME`: the `SYMBOL` row sets it too and still counts as
// a frame.
test.each<[string, LayerKind, (keyof typeof asked)[]]>([
  ['a frame', { type: 'FRAME' }, ['isFrame', 'isDesign', 'hasCorners']],
  ['a group', { type: 'FRAME', resizeToFit: true }, ['isGroup', 'isSizedByContent', 'isUnpainted']],
  ['a group of an old document', { type: 'GROUP' }, ['isGroup', 'isSizedByContent', 'isUnpainted']],
  ['a component made of one', { type: 'SYMBOL', resizeToFit: true }, ['isFrame', 'isDesign', 'hasCorners']],
  ['a boolean group, which has fills', { type: 'BOOLEAN_OPERATION' }, ['isSizedByContent']],
  ['a repeat, which has none', { type: 'TRANSFORM' }, ['isSizedByContent', 'isUnpainted']],
  ['a section', { type: 'SECTION' }, ['isDesign', 'hasCorners']],
])('%s', (_, kind, answers) => {
  expect(Object.entries(asked).flatMap(([name, ask]) => (ask(kind) ? [name] : []))).toEqual(answers)
})
