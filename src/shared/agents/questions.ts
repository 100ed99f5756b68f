import { MAX_COMMENT_LENGTH } from '../comments/text.ts'
import { isObject } from '../json.ts'

/** What completes "{who} wants to {action}" on a card; the action is a text of the translations. */
export interface Confirmation {
  action: string
  target: string
  /** Shown under "Details". */
  preview?: string
}

export interface AppWindowChoice {
  id: string
  name: string
  thumb: string
}

/** What the owner is asked: about a connector's tool, a place outside the file, or a step that can't be taken back. */
export type ConsentQuestion =
  | { connectorId: string; connector: string; tool: string; args: unknown }
  | {
      tool: string
      args: unknown
      access: { capability: string; action: string; target: string; windows?: AppWindowChoice[] }
    }
  | { tool: string; confirm: Confirmation }

export type ConsentRequest = { reqId: number; chatId: string; turnId: string } & ConsentQuestion

export interface ConsentAnswer {
  allow: boolean
  remember?: boolean
  /** The picked window. */
  windowId?: string
}

/** How long a question waits for its owner before it counts as a "no". */
export const QUESTION_PATIENCE_MS = 5 * 60_000

/** Somebody's own agent has no chat in which its owner could be asked. */
export const OUTSIDE_CLIENT_REFUSED: ReadonlySet<string> = new Set(['share_file'])

const MOST_NAMED = 10
const MOST_MENTIONS = 20

const text = (value: unknown, most = 300): string => (typeof value === 'string' ? value.slice(0, most) : '')
const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []
const joined = (parts: readonly string[], between = ' · ') => parts.filter(Boolean).join(between)

/** The question to the owner before a call runs in a chat; null for a call that needs none. */
export function confirmationFor(name: string, args: Record<string, unknown>): Confirmation | null {
  switch (name) {
    case 'file_action':
      return args.action === 'trash'
        ? { action: 'move files to the trash', target: trashed(args) || '(nothing given)' }
        : null
    case 'restore_version':
      if (args.duplicate === true) return null
      return { action: 'restore this file to an earlier version', target: `version ${text(args.id, 80)}` }
    case 'publish_library':
      return {
        action: 'publish this file as a library',
        target: text(args.description, 500) || '(no description)',
      }
    case 'share_file':
      return isObject(args.invite) || 'linkAccess' in args
        ? { action: 'share this file', target: shared(args) }
        : null
    case 'delete_comment':
      return { action: 'delete a comment', target: text(args.commentId, 80) }
    case 'add_comment':
    case 'reply_comment': {
      const mentions = texts(args.mentions)
      if (mentions.length === 0) return null
      return {
        action: 'post a comment that notifies people',
        target: mentions.slice(0, MOST_MENTIONS).join(', '),
        // whole: nobody allows what they couldn't read
        preview: text(args.message, MAX_COMMENT_LENGTH),
      }
    }
    case 'run_plugin':
      return { action: 'run a plugin', target: joined([text(args.id, 120), text(args.command, 120)], ' › ') }
    default:
      return null
  }
}

function trashed({ fileKeys, fileKey, folderIds }: Record<string, unknown>): string {
  const counted = (list: string[], kind: string) =>
    list.length > 0 ? `${list.length} ${kind}(s): ${list.slice(0, MOST_NAMED).join(', ')}` : ''
  const files = [...texts(fileKeys), ...(text(fileKey) ? [text(fileKey)] : [])]
  return joined([counted(files, 'file'), counted(texts(folderIds), 'folder')])
}

function shared({ invite, linkAccess }: Record<string, unknown>): string {
  return joined([
    isObject(invite) ? `invite ${text(invite.email, 200)} as ${text(invite.role, 20) || 'viewer'}` : '',
    linkAccess === undefined ? '' : `anyone with the link: ${text(linkAccess, 20)}`,
  ])
}
