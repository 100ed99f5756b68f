import type { ComponentType } from 'react'

/**
 * The module of a page. Each page has a folder next to this one, whose `index.tsx` exports its component as `default`.
 */
type Page = { default: ComponentType }

const pageModules = import.meta.glob<Page>(['../*/index.tsx', '!../design/index.tsx'])

/**
 * Maps flags in the URL to the folder of the page that they open. If a URL has several flags, the first one in this
 * list applies.
 */
const PAGE_FLAGS: readonly (readonly [flag: string, folder: string])[] = [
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

/** Returns the function that loads the page for a URL's query string. Without a flag, this is the file browser. */
export function findPageLoader(search: string): () => Promise<Page> {
  const query = new URLSearchParams(search)
  const [flag, folder] = PAGE_FLAGS.find(([name]) => query.has(name)) ?? ['files', 'home']
  const load = pageModules[`../${flag}/index.tsx`] ?? pageModules[`../${folder}/index.tsx`]
  if (!load) throw new Error(`This build has no page for "${flag}"`)
  return load
}
