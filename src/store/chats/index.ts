import { service } from '../service.ts'
import { chatsService } from './service.ts'

export const chats = service({
  name: 'chats',
  open: ({ chats: texts, ws, log }) =>
    chatsService({ texts, checkFile: (fileKey) => void ws.getMeta(fileKey), log }),
  calls: (own) => own,
})
