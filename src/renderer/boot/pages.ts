import type { ComponentType } from 'react'

/** A page is a folder beside this one whose `index.tsx` exports its component as `default`. */
type Page = { default: ComponentType }

const found = import.meta.glob<Page>(['../*/index.tsx', '!../design/index.tsx'])

/** The address's flags, the first that is present deciding, and the folder that answers each. */
const FLAGS: readonly (readonly [flag: string, folder: string])[] = [
  ['tabpreview', 'tabs'],
  ['tabbar', 'tabs'],
  ['welcome', 'welcome'],
  ['gallery', 'gallery'],
  ['playground', 'playground'],
  ['admin', 'admin'],
  ['preview', 'preview'],
  ['present', 'present'],
  ['editor', 'editor'],
  ['newtab', 'tabs'],
  ['files', 'home'],
]

/** The page that a query asks for; without a flag the file browser. */
export function pageFor(search: string): () => Promise<Page> {
  const query = new URLSearchParams(search)
  const [flag, folder] = FLAGS.find(([name]) => query.has(name)) ?? ['files', 'home']
  const load = found[`../${flag}/index.tsx`] ?? found[`../${folder}/index.tsx`]
  if (!load) throw new Error(`This build has no page for "${flag}"`)
  return load
}
