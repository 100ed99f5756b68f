// Checks which folders import each other. Imports must follow `MAY_IMPORT`, and files in different folders must not
// import each other in a circle.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, posix } from 'node:path'
import { circlesIn } from './import-cycles.mjs'
import { root } from './setup.mjs'

/**
 * The folders and files that the files of each folder may import, besides those of the folder itself. The longest
 * matching folder applies.
 */
const MAY_IMPORT = {
  schema: [],
  'src/shared': [],
  engine: ['src/shared'],
  'src/main/platform': ['src/shared'],
  'src/main': [
    'src/shared',
    'src/main/platform/types.ts',
    'src/main/platform/index.ts',
    'src/main/platform/launch.ts',
    'src/main/platform/memory-platform.ts',
  ],
  'src/store': ['src/shared'],
  // of the engine, pages may only import these files. `src/store/page` is the store that runs inside a page
  'src/renderer': [
    'src/shared',
    'engine/index.ts',
    'engine/document-index.ts',
    // for workers that only need this part of the engine
    'engine/vector/trace.ts',
    'engine/export/worker-painter.ts',
    'src/store/page',
  ],
  cloud: ['src/shared', 'cloud/testing'],
  'cloud/testing': ['cloud', 'src/shared', 'scripts/setup.mjs'],
}

/**
 * The editor and its features. Other parts of the editor may not import features, except for `all.ts`, which loads all
 * of them. A feature can therefore be deleted without changing anything else.
 */
const EDITOR = 'src/renderer/editor'
const FEATURES = `${EDITOR}/features`
const ALL_FEATURES = `${FEATURES}/all.ts`

/**
 * Files that load a large package for checking data, which only the cloud service needs. All others may import only
 * their types.
 */
const TYPES_ONLY = /^src\/shared\/cloud\/(records|routes?|\w+-routes)\.ts$/

/**
 * The levels of the engine's core, lowest first. Each file may import only from its own level and lower ones. The
 * lowest level defines how the parts of the engine call each other, so it may import types from the whole core.
 */
const ENGINE_CORE = [
  [
    'hooks.ts',
    'core-interfaces.ts',
    'layer.ts',
    'engine.ts',
    'work-counts.ts',
    'commands/command-ids.ts',
    'player/types.ts',
  ],
  ['doc', 'document-index.ts'],
  ['steps'],
  ['instance.ts'],
].map((floor) => floor.map((path) => `engine/${path}`))

/** Only files in these folders may import each other in a circle across folders. */
const CIRCLE = ENGINE_CORE.flat()

const inside = (path, folder) => path === folder || path.startsWith(`${folder}/`)
const owner = (path) =>
  Object.keys(MAY_IMPORT)
    .filter((folder) => inside(path, folder))
    .sort((a, b) => b.length - a.length)[0]

function floorOf(path) {
  const floor = ENGINE_CORE.findIndex((paths) => paths.some((each) => inside(path, each)))
  return floor < 0 ? ENGINE_CORE.length : floor
}

/**
 * Matches an import or export with a relative path. An import statement is matched from the start of its line, to tell
 * whether it imports only types.
 */
const IMPORT = /(?:^import\s[^'"]*?from|\bfrom|\bimport)\s*\(?\s*['"](\.[^'"?]+)(?:\?[^'"]*)?['"]/gm

const wrong = []
/** The files that each source file imports, including imports of types. */
const imports = new Map()
function visit(folder) {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`
    if (entry.name === 'node_modules') continue
    if (entry.isDirectory()) visit(path)
    // tests and their fixtures may import from anywhere
    else if (/\.tsx?$/.test(entry.name) && !/(\.test|^fixture)\.tsx?$/.test(entry.name))
      imports.set(path, importsOf(path))
  }
}

function importsOf(path) {
  const text = readFileSync(join(root, path), 'utf8')
  return [...text.matchAll(IMPORT)].map(([line, target]) => {
    const to = posix.join(dirname(path), target)
    const types = line.startsWith('import type')
    const most = types && floorOf(path) === 0 ? ENGINE_CORE.length - 1 : floorOf(path)
    if (inside(to, 'engine') && inside(path, 'engine') && floorOf(to) > most)
      wrong.push(`${path} may not import ${to}: the engine's core looks down only`)
    if (TYPES_ONLY.test(to) && !types && !/^(cloud|src\/shared\/cloud)\//.test(path))
      wrong.push(`${path} may import only types of ${to}`)
    return to
  })
}

for (const folder of ['schema', 'src', 'engine', 'cloud']) visit(folder)
for (const [path, targets] of imports) {
  const from = owner(path)
  for (const to of targets) {
    if (inside(to, FEATURES) && to !== ALL_FEATURES && inside(path, EDITOR) && !inside(path, FEATURES))
      wrong.push(`${path} may not import ${to}: features stand on the rest of the editor`)
    if (inside(to, from) && owner(to) === from) continue
    if (MAY_IMPORT[from].some((folder) => inside(to, folder))) continue
    wrong.push(`${path} may not import ${to}`)
  }
}
for (const circle of circlesIn(imports)) {
  const folders = new Set(circle.map((path) => dirname(path)))
  const known = circle.every((path) => CIRCLE.some((home) => inside(path, home)))
  if (folders.size > 1 && !known) wrong.push(`${circle.length} files import each other: ${circle.join(' ')}`)
}
for (const line of wrong) console.error(line)
if (wrong.length > 0) process.exit(1)
console.log('Imports point the right way.')
