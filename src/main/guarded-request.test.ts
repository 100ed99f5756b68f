import type { NetworkInterfaceInfo } from 'node:os'
import { expect, test, vi } from 'vitest'
import { checkDestination } from './agents/reach/check-destination.ts'
import { isInOwnNetwork } from './guarded-request.ts'
import { fetchLinkTitle } from './link-title/link-title.ts'
import { fetchForPlugin } from './plugins/plugin-fetch.ts'

const at = (address: string, family: 'IPv4' | 'IPv6', prefix: number) =>
  ({ address, family, cidr: `${address}/${prefix}` }) as NetworkInterfaceInfo
vi.mock('node:os', async (original) => ({
  ...(await original<typeof import('node:os')>()),
  networkInterfaces: () => ({
    eth0: [at('93.184.216.34', 'IPv4', 24), at('2606:4700:7:1::a', 'IPv6', 64)],
  }),
}))

test.each([
  ['93.184.216.34', true],
  ['64:ff9b::5db8:d822', true],
  // other addresses of this IPv4 network may belong to strangers
  ['93.184.216.35', false],
  ['[2606:4700:7:1::b]', true],
  ['2606:4700:7:2::b', false],
  ['example.com', false],
])('%s is on this device or its local network: %s', (host, is) => expect(isInOwnNetwork(host)).toBe(is))

test('requests services at this device’s own public address only if the user has allowed them', async () => {
  const resolver = async () => [{ address: '2606:4700:7:1::b', family: 6 }]
  const parts = { ownPorts: () => [], proxy: () => null, resolver }
  const place = (url: string, allowed: string[] = []) => checkDestination(new URL(url), allowed, parts)
  expect(await place('http://93.184.216.34:5173/')).toEqual({
    reason: expect.stringContaining('93.184.216.34:5173 is a local or private address (allow it in'),
  })
  expect(await place('http://tv.example/')).toEqual({
    reason: expect.stringContaining('resolves to a local'),
  })
  expect(await place('http://93.184.216.34:5173/', ['93.184.216.34:5173'])).toMatchObject({ byProxy: false })

  const fetcher = vi.fn()
  for (const url of ['https://93.184.216.34/', 'https://tv.example/'])
    expect(await fetchLinkTitle(url, { fetcher, resolver })).toEqual({ title: null })
  expect(fetcher).not.toHaveBeenCalled()
  const asked = fetchForPlugin(['*'], 'https://tv.example/', null, {
    ownPort: 1,
    resolver,
    proxy: () => null,
  })
  await expect(asked).rejects.toThrow('allowed domains')
})
