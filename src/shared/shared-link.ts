import { isFileKey } from './store/records.ts'

/** What a link to a shared file asks the editor to show, such as a layer or a comment. */
export interface OpenIntent {
  nodeId?: string
  mode?: 'dev' | 'proto'
  commentId?: string
  /** Id of an earlier version of the file. */
  versionId?: string
  devMode?: 'ready'
  /** Whether to show the review of a branch: its changes compared with the main file, and comments on them. */
  review?: boolean
}

/** The parts of an `OpenIntent` that can also be shown in a file that is already open. */
export type LinkedPosition = Pick<OpenIntent, 'nodeId' | 'commentId' | 'versionId'>

const KEY = /^[A-Za-z0-9_-]{6,64}$/

/**
 * Returns the file key in a link, or null. The key follows "/f/" or is the "key" or "file" parameter. A key alone is
 * accepted, too.
 */
export function fileKeyFromLink(linkOrKey: string): string | null {
  const text = linkOrKey.trim()
  const found =
    /\/f\/([A-Za-z0-9_-]+)/.exec(text)?.[1] ?? /[?&](?:key|file)=([A-Za-z0-9_-]+)/.exec(text)?.[1] ?? text
  return KEY.test(found) ? found : null
}

/** Returns the origin of the cloud service in a link to a shared file, or null. */
export function serverOriginFromLink(link: string): string | null {
  const text = link.trim()
  const address = /^https?:\/\//i.test(text) ? text : new URLSearchParams(text.split('?')[1]).get('server')
  if (!address || !URL.canParse(address)) return null
  const { protocol, origin } = new URL(address)
  return /^https?:$/.test(protocol) ? origin : null
}

/** Whether a link uses one of the application's own URL schemes. Links copied from Home start with "quorixv2:". */
export const isApplicationLink = (link: string): boolean => /^quorix(?:v2)?:/.test(link)

/**
 * Returns the id of the organisation in a link that starts its single sign-on, or null. Users follow such links on the
 * page of their identity provider.
 */
export const signOnTenantFromLink = (link: string): string | null =>
  /^quorix:\/\/sso\?tenant=([\w-]{1,64})$/.exec(link)?.[1] ?? null

/** Returns the file key in a link to a file on this device, or null. */
export function localFileKeyFromLink(link: string): string | null {
  const key = /^quorix(?:v2)?:\/\/file\/([^/?#]+)/.exec(link)?.[1]
  return isFileKey(key) ? key : null
}

/** Returns the folder id in a link to a folder on this device, or null. */
export const localFolderIdFromLink = (link: string): string | null =>
  /^quorix(?:v2)?:\/\/folder\/([0-9A-Za-z_-]{1,64})(?:[/?#]|$)/.exec(link)?.[1] ?? null

export function parseOpenIntent(link: string): OpenIntent {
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

/** Adds a layer, mode, comment or version to the link of a file. Its other parameters stay. */
export function addIntentToLink(link: string, { nodeId, mode, commentId, versionId }: OpenIntent): string {
  const address = new URL(link)
  if (nodeId) address.searchParams.set('node-id', nodeId.replace(':', '-'))
  if (mode) address.searchParams.set('m', mode)
  if (commentId) address.hash = `comment-${commentId}`
  if (versionId) address.hash = `version-${versionId}`
  return address.href
}

/** Formats an intent as URL parameters and fragment, to append to the address of an editor page. */
export function formatIntentUrlSuffix(intent: OpenIntent | undefined): string {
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
