/*
 * Describes the tools for comments, versions, export and sharing as data: what an agent reads
 * about each one, the schema of its arguments, and flags for its effects. The code that carries
 * them out isn't part of the table. `asks` gets a call's arguments and returns the question for
 * the user, or null if this call needs none, so one tool can ask for some calls and not for
 * others. Tools marked onlyReads have no `asks` and no group; the others name the group by which a
 * team member can be denied them.
 */
import { MAX_COMMENT_LENGTH } from '../../comments/text.ts'
import { IMAGE_FORMAT_NAMES, IMAGE_FORMATS } from '../../export/image-formats.ts'
import { isObject } from '../../json.ts'
import { filterStrings, joinNonEmpty, type ToolQuestion, truncateText } from '../questions.ts'
import { enumSchema, numberSchema, stringListSchema, stringSchema } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * Shared by many schemas, so it is never changed in place: where a property needs a description,
 * the object is spread into a new one.
 */
const FLAG = { type: 'boolean' }
const MENTIONS = { ...stringListSchema, description: 'Ids that get_comments lists as mentionable' }
/**
 * Spread into the properties of add_comment and reply_comment, which both use
 * createMentionConfirmation. The schema of edit_comment has its own message without mentions, and
 * that tool asks nothing.
 */
const MESSAGE = { message: stringSchema(), mentions: MENTIONS }
const POINT = { type: 'object', properties: { x: numberSchema(), y: numberSchema() } }

/**
 * Limits only the names shown in the question's target, not the mentions themselves.
 */
const MOST_MENTIONS = 20

/**
 * Asks only if at least one mention is a string: [3] gives null, so the comment needs no question.
 * With 25 ids the target names the first 20, while `about` carries all 25.
 */
function createMentionConfirmation({ mentions, message }: Record<string, unknown>): ToolQuestion | null {
  const people = filterStrings(mentions)
  if (people.length === 0) return null
  return {
    action: 'post a comment that notifies people',
    target: people.slice(0, MOST_MENTIONS).join(', '),
    // show the complete text, because users should be able to read everything that they allow
    preview: truncateText(message, MAX_COMMENT_LENGTH),
    about: { people },
  }
}

const createSharingConfirmation = ({ invite, linkAccess }: Record<string, unknown>): ToolQuestion => ({
  action: 'share this file',
  target: joinNonEmpty([
    isObject(invite)
      ? `invite ${truncateText(invite.email, 200)} as ${truncateText(invite.role, 20) || 'viewer'}`
      : '',
    linkAccess === undefined ? '' : `anyone with the link: ${truncateText(linkAccess, 20)}`,
  ]),
  about: { invite, linkAccess },
})

/** Tools for comments, versions, exports and sharing. */
export const APP_TOOLS: readonly AgentTool[] = [
  {
    name: 'get_comments',
    title: 'Get comments',
    description: "The file's comments, where they are pinned, and who can be mentioned.",
    inputSchema: { type: 'object', properties: { pageId: stringSchema(), includeResolved: FLAG } },
    write: false,
    onlyReads: true,
  },
  {
    name: 'add_comment',
    title: 'Add comment',
    description: 'Pins a comment to a layer, or to a point of a page.',
    inputSchema: {
      type: 'object',
      properties: {
        ...MESSAGE,
        nodeId: stringSchema(),
        offset: { ...POINT, description: "From the layer's top left" },
        pageId: stringSchema(),
        x: numberSchema(),
        y: numberSchema(),
      },
      required: ['message'],
    },
    write: false,
    group: 'app',
    asks: createMentionConfirmation,
  },
  {
    name: 'reply_comment',
    title: 'Reply to comment',
    description: 'Answers a thread of comments.',
    inputSchema: {
      type: 'object',
      properties: { threadId: stringSchema(), ...MESSAGE },
      required: ['threadId', 'message'],
    },
    write: false,
    group: 'app',
    asks: createMentionConfirmation,
  },
  {
    name: 'edit_comment',
    title: 'Edit comment',
    description: 'Writes a comment anew.',
    inputSchema: {
      type: 'object',
      properties: { commentId: stringSchema(), message: stringSchema() },
      required: ['commentId', 'message'],
    },
    write: false,
    group: 'app',
  },
  {
    name: 'resolve_comment',
    title: 'Resolve comment',
    description: 'Resolves a thread or opens it again, or reacts to a comment.',
    inputSchema: {
      type: 'object',
      properties: {
        threadId: stringSchema(),
        resolved: FLAG,
        react: { type: 'object', properties: { commentId: stringSchema(), emoji: stringSchema(), on: FLAG } },
      },
    },
    write: false,
    group: 'app',
  },
  {
    name: 'delete_comment',
    title: 'Delete comment',
    description: "Deletes a comment; a thread's first one takes the thread along.",
    inputSchema: { type: 'object', properties: { commentId: stringSchema() }, required: ['commentId'] },
    write: false,
    destroys: true,
    group: 'app',
    // The id is cut to 80 characters for display only; `about` keeps the value as it was given.
    asks: ({ commentId }) => ({
      action: 'delete a comment',
      target: truncateText(commentId, 80),
      about: { comment: commentId },
    }),
  },
  {
    name: 'list_versions',
    title: 'List versions',
    description: 'The states that the file was in.',
    inputSchema: {
      type: 'object',
      properties: { limit: numberSchema(), named: { ...FLAG, description: 'Without autosaves' } },
    },
    write: false,
    onlyReads: true,
  },
  {
    name: 'save_version',
    title: 'Save version',
    description: 'Keeps the file as it is now in its version history.',
    inputSchema: {
      type: 'object',
      properties: {
        title: stringSchema(),
        description: stringSchema(),
        id: stringSchema('Renames this version instead'),
      },
    },
    write: false,
    group: 'app',
  },
  {
    name: 'restore_version',
    title: 'Restore version',
    description: 'Brings the file back to a version.',
    inputSchema: {
      type: 'object',
      properties: { id: stringSchema(), duplicate: { ...FLAG, description: 'As a new file instead' } },
      required: ['id'],
    },
    write: true,
    destroys: true,
    group: 'app',
    // Only the boolean true counts as a copy, which leaves the current file alone and needs no
    // question. The string “true” still asks, so a badly typed argument can't skip the
    // confirmation.
    asks: ({ id, duplicate }) =>
      duplicate === true
        ? null
        : {
            action: 'restore this file to an earlier version',
            target: `version ${truncateText(id, 80)}`,
            about: { version: id },
          },
  },
  {
    name: 'export_nodes',
    title: 'Export',
    description: 'Saves layers or pages as files for the user.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeIds: stringListSchema,
        format: enumSchema(IMAGE_FORMAT_NAMES.map((format) => IMAGE_FORMATS[format].label)),
        scale: stringSchema('"2x", "512w", "300h"'),
        suffix: stringSchema(),
        useNodeSettings: { ...FLAG, description: "Each layer's own export settings" },
      },
      required: ['nodeIds'],
    },
    write: false,
    group: 'layers',
  },
  {
    name: 'share_file',
    title: 'Share file',
    description: 'Who has the file. Invites somebody, or sets what its link allows.',
    inputSchema: {
      type: 'object',
      properties: {
        invite: {
          type: 'object',
          properties: { email: stringSchema(), role: enumSchema(['viewer', 'editor']) },
        },
        linkAccess: enumSchema(['none', 'viewer', 'editor']),
      },
    },
    write: false,
    group: 'app',
    // Without arguments the tool only tells who has the file, so there is nothing to ask. The key
    // linkAccess is enough to ask, even with the value null, whereas an invite has to be an
    // object.
    asks: (args) => (isObject(args.invite) || 'linkAccess' in args ? createSharingConfirmation(args) : null),
    asksAlways: true,
  },
]
