/*
 * Registers comments as a service: opening builds it over the store's text storage and forwards
 * its changes as events that carry the file's key.
 */
import { defineService } from '../service.ts'
import { createCommentsApi } from './api.ts'
import { CommentsService } from './service.ts'

export const comments = defineService({
  name: 'comments',
  open(storage, emitEvent) {
    const own = new CommentsService({
      ...storage.fileTextStorage('comments'),
      now: Date.now,
      random: Math.random,
    })
    own.onChange((fileKey) => emitEvent({ fileKey }))
    return own
  },
  calls: createCommentsApi,
  close: (own) => own.close(),
})
