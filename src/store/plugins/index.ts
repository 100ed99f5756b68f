/*
 * Opens the personal plugins over their record storage, passes on their events and answers calls
 * through their repository.
 */
import { defineService } from '../service.ts'
import { PersonalPlugins } from './personal.ts'

export const plugins = defineService({
  name: 'plugins',
  open(storage, emitEvent) {
    const own = new PersonalPlugins(storage.recordStorage('plugins'))
    own.events.on(emitEvent)
    return own
  },
  calls: (own) => own.createRepository(),
})
