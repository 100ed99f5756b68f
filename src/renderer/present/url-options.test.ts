/*
 * Runs whole query strings through the parser and compares the resulting options.
 */
import { expect, test } from 'vitest'
import { parsePlayerUrlOptions } from './url-options.ts'

// `hide-ui=2` is neither 0 nor 1, and `x-1` becomes `x:1`, which fails the digits-only pattern, so
// both are dropped.
test.each([
  ['node-id=12-34&hide-ui=2&scaling=huge', { node: '12:34' }],
  [
    'starting-point-node-id=1:2&scaling=contain&web=0',
    { node: '1:2', scale: 'FILL', websiteBehaviours: false },
  ],
  ['scaling=contain&content-scaling=responsive&hide-ui=1', { scale: 'RESPONSIVE', hideUi: true }],
  ['scaling=toString&node-id=x-1&device-frame=0&hotspot-hints=0', { deviceFrame: false, hints: false }],
])('%s', (query, options) => {
  expect(parsePlayerUrlOptions(new URLSearchParams(query))).toEqual(options)
})
