/*
 * Checks the device names made from user agents, including ones that match several patterns.
 */
import { expect, test } from 'vitest'
import { deviceName } from './device-name.ts'

test('names sessions by browser and operating system', () => {
  // Contains both "Chrome/" and "Safari/", so the Edge and Chrome cases pass only if the patterns
  // are tried in the right order.
  const likeGecko = 'AppleWebKit/537.36 (KHTML, like Gecko) Chrome/143.0.0.0 Safari/537.36'
  const names = {
    'Mirelo/0.1.0': 'Mirelo 0.1.0',
    [`Mozilla/5.0 (Windows NT 10.0; Win64; x64) ${likeGecko} Edg/143.0.0.0`]: 'Edge, Windows',
    [`Mozilla/5.0 (Linux; Android 10; K) ${likeGecko}`]: 'Chrome, Android',
    'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Version/17.4 Safari/605.1.15': 'Safari, macOS',
    'curl/8.5.0': 'curl/8.5.0',
    '': 'Unknown device',
  }
  expect(Object.keys(names).map(deviceName)).toEqual(Object.values(names))
})
