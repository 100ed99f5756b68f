/*
 * Loads the index module of every feature folder at startup and registers the features they
 * export, in the order of FEATURE_ORDER.
 */
import { type Feature, registerFeature } from '../registry.ts'
import { FEATURE_ORDER } from './order.ts'

const featureModules = import.meta.glob<{ feature?: Feature }>('./*/index.{ts,tsx}', { eager: true })

const orderOf = (name: string) => {
  const at = FEATURE_ORDER.indexOf(name)
  // A folder missing from the list comes after all listed ones, sorted by name.
  return at < 0 ? FEATURE_ORDER.length : at
}

const named = Object.entries(featureModules).map(([path, module]) => ({
  name: path.split('/')[1] ?? path,
  module,
}))
named.sort((a, b) => orderOf(a.name) - orderOf(b.name) || (a.name < b.name ? -1 : 1))

for (const { name, module } of named) {
  if (module.feature) registerFeature(name, module.feature)
  else console.error(`editor: features/${name} exports no "feature"`)
}
