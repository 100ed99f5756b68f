import { defineService } from '../service.ts'
import { commentsApi } from './api.ts'
import { CommentsService } from './service.ts'

export const comments = defineService({
  name: 'comments',
  open(place, tell) {
    const own = new CommentsService({ ...place.textsBeside('comments'), now: Date.now, random: Math.random })
    own.onChange((fileKey) => tell({ fileKey }))
    return own
  },
  calls: commentsApi,
  close: (own) => own.close(),
})
