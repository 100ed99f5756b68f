import { defineService } from '../service.ts'
import { createChatsService } from './service.ts'

export const chats = defineService({
  name: 'chats',
  open: ({ chats: texts, ws, log }) =>
    createChatsService({ texts, checkFile: (fileKey) => void ws.getMeta(fileKey), log }),
  calls: (own) => own,
})
