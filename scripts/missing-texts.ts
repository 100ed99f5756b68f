/**
 * Lists texts of the interface that have no Turkish translation yet, by folder. It finds texts in calls of `t`, `tp`
 * and `tx`, in error messages of the cloud service, and the names of the editor's commands. It doesn't find texts that
 * are stored in tables and translated later. Usage: `npx tsx scripts/missing-texts.ts [path ...]`.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { createServer } from 'vite'
import { TR } from '../src/shared/i18n/tr/index.ts'

const root = join(import.meta.dirname, '..')
/** For each function, the indexes of the arguments that are texts. */
const TEXT_ARGUMENTS: Record<string, readonly number[]> = {
  t: [0],
  tp: [1, 2],
  tx: [1],
  // error messages of the cloud service and of organisations' rules
  refuse: [1],
  Refusal: [1],
}

/**
 * Returns the strings among a call's arguments. `callStart` is the position of the call's opening parenthesis, and
 * `argumentIndexes` has the indexes of the arguments to read.
 */
function findStringArguments(
  source: string,
  callStart: number,
  argumentIndexes: readonly number[],
): string[] {
  const found: string[] = []
  let depth = 0
  let argument = 0
  for (let at = callStart; at < source.length; at++) {
    const character = source[at] as string
    if (character === "'" || character === '"' || character === '`') {
      let end = at + 1
      while (end < source.length && source[end] !== character) end += source[end] === '\\' ? 2 : 1
      const text = source.slice(at + 1, end)
      const compared = /[=!]==\s*$/.test(source.slice(callStart, at))
      if (depth === 1 && !compared && argumentIndexes.includes(argument) && character !== '`')
        found.push(
          text
            .replace(/\\u([0-9a-f]{4})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
            .replace(/\\(.)/g, '$1'),
        )
      at = end
    } else if ('([{'.includes(character)) depth++
    else if (')]}'.includes(character)) {
      if (--depth === 0) break
    } else if (character === ',' && depth === 1) argument++
  }
  return found
}

const missing = new Map<string, Set<string>>()
function noteIfMissing(text: string, folder: string): void {
  if (/\p{L}/u.test(text) && !Object.hasOwn(TR, text))
    missing.set(folder, (missing.get(folder) ?? new Set()).add(text))
}

function collectMissingTexts(path: string): void {
  if (statSync(join(root, path)).isDirectory()) {
    for (const name of readdirSync(join(root, path)))
      if (name !== 'node_modules') collectMissingTexts(`${path}/${name}`)
    return
  }
  if (!/\.tsx?$/.test(path) || /\.test\.tsx?$/.test(path) || path.includes('/i18n/')) return
  const source = readFileSync(join(root, path), 'utf8')
  for (const { 1: name = '', index } of source.matchAll(/(?<![\w.])(t|tp|tx|refuse|Refusal)\(/g))
    for (const text of findStringArguments(source, index + name.length, TEXT_ARGUMENTS[name] ?? []))
      noteIfMissing(text, path.split('/').slice(0, 4).join('/'))
}

/**
 * Finds names of editor commands without a translation. Commands are registered by the editor's features, which only
 * the bundler can find and load.
 */
async function collectMissingCommandNames(): Promise<void> {
  const bundler = await createServer({
    root,
    configFile: false,
    logLevel: 'error',
    appType: 'custom',
    server: { middlewareMode: true, watch: null },
    optimizeDeps: { noDiscovery: true },
  })
  try {
    await bundler.ssrLoadModule('/src/renderer/editor/features/all.ts')
    const { COMMANDS } = await bundler.ssrLoadModule('/src/renderer/editor/commands/registry.ts')
    for (const { label } of COMMANDS as { label: string }[]) noteIfMissing(label, 'commands of the editor')
  } finally {
    await bundler.close()
  }
}

const paths = process.argv.slice(2)
for (const path of paths.length > 0 ? paths : ['src']) collectMissingTexts(path)
if (paths.length === 0) await collectMissingCommandNames()
for (const [folder, texts] of missing)
  console.log([`\n${folder}`, ...[...texts].map((text) => `  ${JSON.stringify(text)}`)].join('\n'))
