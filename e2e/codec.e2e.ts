import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { build } from 'esbuild'
import { chromium } from 'playwright-core'
import { expect, it } from 'vitest'
import { generateMessageWithAllTypes } from '../scripts/every-record.ts'
import { findBrowser } from '../scripts/setup.mjs'
import { encodeMessage } from '../src/shared/schema/index.ts'

it('gives the same bytes in Node.js, a page and a worker, under a policy without eval', async () => {
  const written = encodeMessage(generateMessageWithAllTypes())
  const script = await build({
    entryPoints: ['e2e/codec-page.ts'],
    bundle: true,
    format: 'esm',
    write: false,
  })
  const files: Record<string, [type: string, body: string | Uint8Array]> = {
    '/': ['text/html', '<!doctype html><script type="module" src="page.js"></script>'],
    '/page.js': ['text/javascript', script.outputFiles[0].text],
    '/document': ['application/octet-stream', written],
  }
  const server = createServer((request, response) => {
    const [type, body] = files[request.url ?? ''] ?? ['text/plain', '']
    response.setHeader('content-type', type)
    response.setHeader('content-security-policy', "default-src 'self'")
    response.end(body)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  try {
    const page = await browser.newPage()
    await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
    await page.waitForFunction('window.roundTrips')
    const read = (await page.evaluate('window.roundTrips()')) as Record<string, number[]>
    expect(Buffer.compare(Buffer.from(read.page), written)).toBe(0)
    expect(Buffer.compare(Buffer.from(read.worker), written)).toBe(0)
  } finally {
    await browser.close()
    server.close()
  }
})
