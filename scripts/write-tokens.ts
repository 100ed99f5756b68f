/**
 * Generates the files that contain design tokens. Run it after changing the tokens: `npx tsx scripts/write-tokens.ts`.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { renderSurfaceColorsScript, renderTokensCss } from '../src/shared/design/render-tokens.ts'

const pages = join(import.meta.dirname, '../src/renderer')
const boot = join(pages, 'public/boot.js')

writeFileSync(join(pages, 'design/tokens.generated.css'), renderTokensCss())
writeFileSync(
  boot,
  readFileSync(boot, 'utf8').replace(
    /(\/\/ tokens:start\n)[^]*?(\n *\/\/ tokens:end)/,
    (_, start: string, end: string) => start + renderSurfaceColorsScript() + end,
  ),
)
