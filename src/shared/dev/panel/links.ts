import { DEV_RESOURCE_LIMIT, DEV_RESOURCE_URL_LENGTH, type DevResourceRecord } from '../resource.ts'

/** Checks links that developers add to layers, and determines their name and icon. */

export type LinkSite = 'github' | 'jira' | 'storybook' | 'linear' | 'vuzir' | 'link'

const isAt = (host: string, domain: string) => host === domain || host.endsWith(`.${domain}`)

const SITES: readonly (readonly [site: LinkSite, is: (host: string) => boolean])[] = [
  ['github', (host) => isAt(host, 'github.com') || host.endsWith('.github.io')],
  ['jira', (host) => host.endsWith('.atlassian.net') || host.startsWith('jira.')],
  ['storybook', (host) => host.includes('storybook') || host.endsWith('.chromatic.com')],
  ['linear', (host) => isAt(host, 'linear.app')],
  ['vuzir', (host) => isAt(host, 'vuzir.com')],
]

/** Abbreviations for websites that have no icon. */
export const SITE_ABBREVIATIONS: Readonly<Partial<Record<LinkSite, string>>> = {
  github: 'GH',
  jira: 'JI',
  storybook: 'SB',
  linear: 'LN',
}

export function linkSiteOf(url: string): LinkSite {
  if (!URL.canParse(url)) return 'link'
  const host = new URL(url).hostname.toLowerCase()
  return SITES.find(([, is]) => is(host))?.[0] ?? 'link'
}

/**
 * Returns the URL that a user entered, or null if it isn't a valid web address. Links must also be checked before
 * opening them, because other users may have stored them.
 */
export function parseHttpLink(text: string): string | null {
  const link = text.trim()
  if (!/^https?:\/\//i.test(link) || /\s/.test(link) || !URL.canParse(link)) return null
  const { href } = new URL(link)
  return href.length <= DEV_RESOURCE_URL_LENGTH ? href : null
}

/** Returns a name for a link whose page has no title: the end of its path and the website, or only the website. */
export function linkNameFromUrl(url: string): string {
  const { hostname, pathname } = new URL(url)
  const last = pathname.split('/').filter(Boolean).at(-1)
  const site = hostname.replace(/^www\./, '')
  if (!last) return site
  try {
    return `${decodeURIComponent(last)} · ${site}`
  } catch {
    return `${last} · ${site}`
  }
}

/** Checks a new link for a layer. Returns either its URL, or a message that explains why it can't be added. */
export function validateNewLink(
  text: string,
  existingLinks: readonly Pick<DevResourceRecord, 'url'>[],
): { url: string } | { refused: string } {
  const url = parseHttpLink(text)
  if (!url) return { refused: 'Enter a link that starts with https://' }
  if (existingLinks.length >= DEV_RESOURCE_LIMIT) return { refused: 'You can add up to 10 links to a layer.' }
  if (existingLinks.some((each) => each.url === url)) return { refused: 'This link has already been added.' }
  return { url }
}

/**
 * Validates an edited link. Returns the changed fields as `patch`, which is null if nothing was changed, or a message
 * that explains why the link can't be saved.
 */
export function validateLinkEdit(
  record: Pick<DevResourceRecord, 'name' | 'url'>,
  fields: { name: string; link: string },
): { patch: { name?: string; url?: string } | null } | { refused: string } {
  const url = parseHttpLink(fields.link)
  if (!url) return { refused: 'Enter a link that starts with https://' }
  const name = fields.name.trim()
  const patch = { ...(name !== record.name && { name }), ...(url !== record.url && { url }) }
  return { patch: Object.keys(patch).length ? patch : null }
}
