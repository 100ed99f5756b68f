// Compares the engine's text layout with the browser's own, with the same texts and the same font.
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { build } from 'esbuild'
import { chromium } from 'playwright-core'
import { root } from '../setup.mjs'

/**
 * Bundles a test page, serves it with its fonts and the HarfBuzz module from a local server, and
 * opens it in Chromium. Each run calls the page's `window.run`, which returns the layout
 * differences and the times of both sides. The differences are printed from the first run, the
 * times as medians over all runs. The browser and the server are closed even if a run fails.
 */
const RUNS = 5
const faces = join(root, 'engine/text/faces')
const files: Record<string, string> = {
  'harfbuzz.wasm': createRequire(import.meta.url).resolve('harfbuzzjs/dist/harfbuzz.wasm'),
  'InterVariable.ttf': join(faces, 'InterVariable.ttf'),
  'InterVariable-Italic.ttf': join(faces, 'InterVariable-Italic.ttf'),
}
const page = `<!doctype html><meta charset="utf-8"><style>@font-face{font-family:Inter;src:url(InterVariable.ttf);
font-weight:100 900}</style><body><script type="module" src="page.js"></script>`

const bundle = await build({
  entryPoints: [join(root, 'scripts/bench/_text-page.ts')],
  bundle: true,
  format: 'esm',
  write: false,
  minify: true,
  external: ['node:*'],
  target: 'es2023',
})

/**
 * A request is looked up by its path without the leading slash. A name that is not in the table,
 * such as the empty one for `/`, gets the HTML page.
 */
const server = createServer(async (request, response) => {
  const name = (request.url ?? '/').slice(1)
  if (name === 'page.js') {
    response.setHeader('content-type', 'text/javascript')
    response.end(bundle.outputFiles[0].text)
  } else if (files[name]) response.end(await readFile(files[name]))
  else {
    response.setHeader('content-type', 'text/html')
    response.end(page)
  }
})
// Port 0 lets the system choose a free port, so the real number can be read only after the server
// has started to listen.
await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
const { port } = server.address() as { port: number }
const browser = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })
try {
  // use a new page for each run, so that neither the engine nor the browser has seen the texts before
  const runs: Run[] = []
  for (let i = 0; i < RUNS; i++) {
    const tab = await browser.newPage()
    tab.on('pageerror', (error) => console.error(error))
    await tab.goto(`http://127.0.0.1:${port}/`)
    // Wait until the page's script has defined the function, because calling it earlier would
    // throw.
    await tab.waitForFunction('window.run')
    runs.push((await tab.evaluate('window.run()')) as Run)
    await tab.close()
  }
  const [{ compared }] = runs
  // `RUNS >> 1` is 2, the middle index of five sorted values. `map` creates a new array, so
  // sorting leaves the order of `runs` alone.
  const median = (of: (run: Run) => number) => runs.map(of).sort((a, b) => a - b)[RUNS >> 1]
  if (process.env.SHOW_DIFFERENCES) console.error(compared.off.join('\n'))
  const show = (name: string, value: number, unit: string) =>
    console.log(name, Number(value.toFixed(3)), unit)
  show('text.width_off', compared.width, 'px')
  show('text.height_off', compared.height, 'px')
  show('text.lines_off', compared.lines, `of ${compared.texts} texts`)
  for (const [name, count] of [
    ['labels', 20_000],
    ['paragraphs', 1000],
  ] as const) {
    show(
      `text.${name}`,
      median((run) => run[name].ours),
      `ms for ${count}`,
    )
    // The ratio is formed within each run before the median is taken, so both times come from the
    // same page. It can differ from the quotient of the two medians. A run with 30 ms for ours and
    // 40 ms for theirs counts as 0.75.
    show(
      `text.${name}_to_browser`,
      median((run) => run[name].ours / run[name].theirs),
      'ratio',
    )
  }
} finally {
  await browser.close()
  server.close()
}

interface Run {
  compared: { texts: number; width: number; height: number; lines: number; off: string[] }
  labels: Race
  paragraphs: Race
}

interface Race {
  ours: number
  theirs: number
}
