/*
 * Maps each request onto one method of the comments service. Ids become strings here, while
 * comment input, messages, mentions, anchors and lists of ids are handed on as they came, for the
 * service to deal with.
 */
import type { CommentsRepository } from '../../shared/store/index.ts'
import type { CommentsService } from './service.ts'

/**
 * Handles the requests of pages that concern comments. Pages may send anything, so the arguments are converted first.
 */
export const createCommentsApi = (comments: CommentsService) =>
  ({
    list: (fileKey: string) => comments.list(fileKey),
    add: (fileKey: string, input: unknown) => comments.add(fileKey, input),
    edit: (fileKey: string, id: unknown, message: unknown, mentions: unknown, messageMeta?: unknown) =>
      comments.edit(fileKey, String(id), message, mentions, messageMeta),
    remove: (fileKey: string, id: unknown) => comments.remove(fileKey, String(id)),
    // Only a real `true` resolves a thread; anything else, even the text "true", reopens it.
    setResolved: (fileKey: string, id: unknown, resolved: unknown) =>
      comments.setResolved(fileKey, String(id), resolved === true),
    // The default is the other way round here: a missing `read` counts as read.
    setRead: (fileKey: string, ids: unknown, read: unknown) => comments.setRead(fileKey, ids, read !== false),
    react: (fileKey: string, id: unknown, emoji: unknown, on: unknown) =>
      comments.setReaction(fileKey, String(id), String(emoji ?? ''), on === true),
    move: (fileKey: string, id: unknown, anchor: unknown) => comments.move(fileKey, String(id), anchor),
    mentionable: (fileKey: string) => comments.mentionableUsers(fileKey),
  }) satisfies CommentsRepository
