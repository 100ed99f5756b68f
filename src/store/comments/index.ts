import { defineService } from '../service.ts'
import { createCommentsApi } from './api.ts'
import { CommentsService } from './service.ts'

export const comments = defineService({
  name: 'comments',
  open(place, tell) {
    const own = new CommentsService({ ...place.textsBeside('comments'), now: Date.now, random: Math.random })
    own.onChange((fileKey) => tell({ fileKey }))
    return own
  },
  calls: createCommentsApi,
  close: (own) => own.close(),
})
