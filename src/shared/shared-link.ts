import { isFileKey } from './store/records.ts'

/** Links to shared files: whose key they carry, and what the opened file is to show. */
export interface OpenIntent {
  nodeId?: string
  mode?: 'dev' | 'proto'
  commentId?: string
  /** An earlier state of the file. */
  versionId?: string
  devMode?: 'ready'
  /** What a branch would bring into its main file, and what people wrote of it. */
  review?: boolean
}

/** What of it leads to a place in the file. */
export type LinkedPlace = Pick<OpenIntent, 'nodeId' | 'commentId' | 'versionId'>

const KEY = /^[A-Za-z0-9_-]{6,64}$/

/** After "/f/", in "key=", in the address that a browser shows, or the whole text. */
export function keyFromLink(link: string): string | null {
  const text = link.trim()
  const found =
    /\/f\/([A-Za-z0-9_-]+)/.exec(text)?.[1] ?? /[?&](?:key|file)=([A-Za-z0-9_-]+)/.exec(text)?.[1] ?? text
  return KEY.test(found) ? found : null
}

/** The address of the service that a shared file's link names; null for one that names none. */
export function serverOfLink(link: string): string | null {
  const text = link.trim()
  const address = /^https?:\/\//i.test(text) ? text : new URLSearchParams(text.split('?')[1]).get('server')
  if (!address || !URL.canParse(address)) return null
  const { protocol, origin } = new URL(address)
  return /^https?:$/.test(protocol) ? origin : null
}

/** Whether a link is for this application to open. Home's copied links keep the name that its folder has. */
export const isOwnLink = (link: string): boolean => /^quorix(?:v2)?:/.test(link)

/** The organisation's single sign-on that a link wants to log in with: its identity provider's page led there. */
export const tenantOfLink = (link: string): string | null =>
  /^quorix:\/\/sso\?tenant=([\w-]{1,64})$/.exec(link)?.[1] ?? null

/** The key of a file in this workspace, from a link that was copied here. */
export function localFileOf(link: string): string | null {
  const key = /^quorix(?:v2)?:\/\/file\/([^/?#]+)/.exec(link)?.[1]
  return isFileKey(key) ? key : null
}

/** The id of a folder in this workspace, from a link that was copied here. */
export const localFolderOf = (link: string): string | null =>
  /^quorix(?:v2)?:\/\/folder\/([0-9A-Za-z_-]{1,64})(?:[/?#]|$)/.exec(link)?.[1] ?? null

export function intentFromLink(link: string): OpenIntent {
  const [address = ''] = link.split('#')
  const query = new URLSearchParams(address.slice(address.indexOf('?') + 1))
  const intent: OpenIntent = {}
  const node = /^(\d+)[-:](\d+)$/.exec(query.get('node-id') ?? '')
  if (node) intent.nodeId = `${node[1]}:${node[2]}`
  const mode = query.get('m')
  if (mode === 'dev' || mode === 'proto') intent.mode = mode
  const comment = /[?&#]comment[-=]([A-Za-z0-9_-]{6,64})(?![A-Za-z0-9_-])/.exec(link)
  if (comment) intent.commentId = comment[1]
  const version = /#version-([\w-]{1,64})$/.exec(link)
  if (version) intent.versionId = version[1]
  if (query.get('dev') === 'ready') intent.devMode = 'ready'
  if (query.get('review') === '1') intent.review = true
  return intent
}

/** A file's link that asks for something; what else it says stays. */
export function linkWith(link: string, { nodeId, mode, commentId, versionId }: OpenIntent): string {
  const address = new URL(link)
  if (nodeId) address.searchParams.set('node-id', nodeId.replace(':', '-'))
  if (mode) address.searchParams.set('m', mode)
  if (commentId) address.hash = `comment-${commentId}`
  if (versionId) address.hash = `version-${versionId}`
  return address.href
}

/** The query that carries an intent in an address of ours. */
export function intentQuery(intent: OpenIntent | undefined): string {
  const query = new URLSearchParams()
  if (intent?.nodeId) query.set('node-id', intent.nodeId.replace(':', '-'))
  if (intent?.mode) query.set('m', intent.mode)
  if (intent?.devMode) query.set('dev', intent.devMode)
  if (intent?.review) query.set('review', '1')
  const text = String(query)
  const place = intent?.commentId
    ? `#comment-${intent.commentId}`
    : intent?.versionId
      ? `#version-${intent.versionId}`
      : ''
  return (text ? `&${text}` : '') + place
}
