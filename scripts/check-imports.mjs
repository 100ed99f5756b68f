// Who may import whom. Arrows point one way; this says so when one turns round, and when they close a circle.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, posix } from 'node:path'
import { circlesIn } from './circles.mjs'
import { root } from './setup.mjs'

/** Longest matching folder wins. An entry may import itself and what it lists. */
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
    'src/main/platform/memory.ts',
  ],
  'src/store': ['src/shared'],
  // pages and their workers reach the engine through its doors only; the in-page store is the store's own code
  'src/renderer': [
    'src/shared',
    'engine/index.ts',
    'engine/ahead.ts',
    // for workers, which have no engine
    'engine/vector/trace.ts',
    'engine/out/painter.ts',
    'src/store/page',
  ],
  cloud: ['src/shared', 'cloud/testing'],
  'cloud/testing': ['cloud', 'src/shared', 'scripts/setup.mjs'],
}

/** A feature can be deleted: what lies below it in the editor asks for none, and its frame only for all of them. */
const EDITOR = 'src/renderer/editor'
const FEATURES = `${EDITOR}/features`
const ALL_FEATURES = `${FEATURES}/all.ts`

/** They load a whole package that only the service needs: everybody else takes their types. */
const TYPES_ONLY = /^src\/shared\/cloud\/(records|routes?|\w+-routes)\.ts$/

/**
 * The engine's core from the ground up; the other parts of the engine stand on it. The ground says what all of them ask
 * of each other, so it may name types of the whole core.
 */
const ENGINE_CORE = [
  ['hooks.ts', 'kernel.ts', 'layer.ts', 'engine.ts', 'counts.ts', 'commands/names.ts', 'player/types.ts'],
  ['doc', 'ahead.ts'],
  ['steps'],
  ['instance.ts'],
].map((floor) => floor.map((path) => `engine/${path}`))

/** Files may import each other across folders only within these. */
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

/** A whole statement where it begins a line; else an import as an expression, or an export. */
const IMPORT = /(?:^import\s[^'"]*?from|\bfrom|\bimport)\s*\(?\s*['"](\.[^'"?]+)(?:\?[^'"]*)?['"]/gm

const wrong = []
/** Each source file with those it imports, types included. */
const imports = new Map()
function visit(folder) {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`
    if (entry.name === 'node_modules') continue
    if (entry.isDirectory()) visit(path)
    // tests and their fixtures may reach across the house to set a scene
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
