import type { CommentAnchor, CommentsState, Mentionable, NewComment } from '../comments/records.ts'

/** The comments of a file. Every method that changes them returns all comments in their new state. */
export interface CommentsRepository {
  list(fileKey: string): Promise<CommentsState>
  add(fileKey: string, input: NewComment): Promise<CommentsState>
  edit(
    fileKey: string,
    id: string,
    message: string,
    mentions: string[],
    messageMeta?: NewComment['messageMeta'],
  ): Promise<CommentsState>
  remove(fileKey: string, id: string): Promise<CommentsState>
  setResolved(fileKey: string, id: string, resolved: boolean): Promise<CommentsState>
  setRead(fileKey: string, ids: string[], read: boolean): Promise<CommentsState>
  react(fileKey: string, id: string, emoji: string, on: boolean): Promise<CommentsState>
  move(fileKey: string, id: string, anchor: CommentAnchor): Promise<CommentsState>
  mentionable(fileKey: string): Promise<Mentionable[]>
}
/** Sent when a file's comments have changed. */
export interface CommentsEvent {
  fileKey: string
}
