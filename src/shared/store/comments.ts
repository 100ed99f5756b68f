import type { CommentAnchor, CommentsState, Mentionable, NewComment } from '../comments/records.ts'

/** Comments of a file. Each change answers them all as they are then. */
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
/** The file's comments are others now. */
export interface CommentsEvent {
  fileKey: string
}
