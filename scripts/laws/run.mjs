// `npm run laws -- [name ...] [--seed N] [--for SECONDS]`: tests properties ("laws") that must hold for every document
// on random documents, each for a minute by default. Prints each fault with its seed and the smallest case that shows
// it.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { checkNode, installPackages, root } from '../setup.mjs'

const { positionals: names, values } = parseArgs({
  allowPositionals: true,
  options: { seed: { type: 'string', default: '1' }, for: { type: 'string', default: '60' } },
})
checkNode()
installPackages()
const { status } = spawnSync(
  process.execPath,
  [
    join(root, 'node_modules/vitest/vitest.mjs'),
    ...['run', 'scripts/laws/laws', '--project=unit', '--retry=0', '--disableConsoleIntercept=true'],
  ],
  {
    cwd: root,
    stdio: 'inherit',
    env: {
      ...process.env,
      MIRELO_LAWS: JSON.stringify({ names, seed: Number(values.seed), seconds: Number(values.for) }),
    },
  },
)
process.exit(status === 0 ? 0 : 1)
